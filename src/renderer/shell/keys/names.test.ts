import { expect, it } from 'vitest';
import { keyNames } from './names.ts';

it.each([
  ['替换模式（Ctrl+H）· Ctrl+M', '替换模式（⌃H）· ⌃M'],
  ['样式选项（Ctrl+, 打开）\nCtrl+Alt+E 切换', '样式选项（⌘, 打开）\n⌥⌘E 切换'],
  ['Ctrl+Shift+] 全部展开', '⇧⌘] 全部展开'],
  ['Shift+Enter / Alt+← / F2', '⇧Enter / ⌥← / F2'],
])('names the keys of %j as macOS does', (text, onMac) => {
  expect([keyNames(text, 'darwin'), keyNames(text, 'linux')]).toEqual([onMac, text]);
});
