import { expect, it } from 'vitest';
import { type PanelTabContext, panelTabAvailable, panelTabsFor } from './side-tabs.ts';

const NO_SEARCH = '该文件类型不支持内容查找';
const ALL_TOOLS = ['regex', 'case', 'replace', 'extract', 'marks'];

it.each<[PanelTabContext, string[] | string, string[], string[] | string, string]>([
  [{}, '', ['resetFog'], ALL_TOOLS, 'panel'],
  [{ domain: 'text' }, '', ['resetFog'], ALL_TOOLS, 'panel'],
  [{ domain: 'table' }, '', [], NO_SEARCH, 'none'],
  [{ domain: 'epub' }, ['chapters', 'annotations'], ['resetFog'], ['case'], 'panel'],
  [{ domain: 'word' }, ['chapters', 'annotations'], ['resetFog'], ['case'], 'panel'],
  [
    { domain: 'pdf' },
    '这份 PDF 没有内嵌书签大纲',
    ['zoom', 'resetFog'],
    'PDF 查找在顶栏搜索框（Ctrl+F）',
    'topbar',
  ],
  [
    { domain: 'pdf', hasOutline: true },
    ['outline'],
    ['zoom', 'resetFog'],
    'PDF 查找在顶栏搜索框（Ctrl+F）',
    'topbar',
  ],
  [{ domain: 'image' }, '', ['zoom', 'resetFog'], NO_SEARCH, 'none'],
  [{ domain: 'nope' }, '', ['resetFog'], ['case'], 'panel'],
])('under %j', (context, contents, extras, tools, surface) => {
  const [toc, style, search] = panelTabsFor(context);
  expect(toc.available ? toc.sections : toc.reason).toEqual(contents);
  expect(style).toMatchObject({ available: true, reason: '', extras });
  expect(search.available ? search.tools : search.reason).toEqual(tools);
  expect(search.surface).toBe(surface);
  const available = ['toc', 'style', 'search', 'nope'].map((id) => panelTabAvailable(context, id));
  expect(available).toEqual([toc.available, true, search.available, false]);
});
