/*
 * Checks the menus that `visibleMenus` builds from a context: which items appear, in what order,
 * and whether they are enabled, checked or explained. `draw` turns an item into a short text so
 * that whole menus can be compared at once, while `item` fetches a single one by its action for
 * the fields a drawing leaves out. Each context holds only what its case needs.
 */
import { describe, expect, it } from 'vitest';
import { type MenuContext, type MenuItem, visibleMenus } from './menu-items.ts';
import { viewLensSegments } from './view-switch.ts';

const menu = (id: string, context: MenuContext) =>
  visibleMenus(context).find((entry) => entry.id === id)!.items;

/** An item as a person sees it: checked, greyed with its reason, or a line. */
function draw(item: MenuItem): string {
  if (!item.kind) return '—';
  const mark = item.active ? '✓' : '';
  // A disabled item without a reason still gets its empty brackets, so it can't pass for an
  // enabled one.
  return mark + item.label + (item.enabled ? '' : `（${item.reason ?? ''}）`);
}

const drawn = (id: string, context: MenuContext) => menu(id, context).map(draw);
/**
 * Searches all menus, so a test needn't know where an action lives. Separators have no kind and
 * are passed over.
 */
const item = (action: string, context: MenuContext) =>
  visibleMenus(context)
    .flatMap(({ items }) => items)
    .find((entry) => entry.kind && entry.action === action);

it('greets without a file', () => {
  const [noFile, noProject] = ['（请先打开一个文件）', '（请先打开一个文件夹作为项目）'];
  // Without any context the menus are complete: what needs a file or a project stays in its place,
  // greyed, with the reason that fits.
  expect(visibleMenus().map(({ label, items }) => [label, ...items.map(draw)])).toEqual([
    [
      '文件',
      '打开文件…',
      '打开文件夹为项目…',
      `与另一个文件对比…${noFile}`,
      '—',
      `从磁盘重新读取${noFile}`,
      `编辑模式${noFile}`,
      '—',
      `关闭当前文件（保留项目）${noFile}`,
      `关闭文件夹（回欢迎页）${noProject}`,
      '—',
      '新窗口',
    ],
    ['阅读', `朗读 / 停止朗读${noFile}`, `文件树（项目导航）${noProject}`, '—', `在文件中查找${noFile}`],
    ['视图', `此文件的排版与显示选项…${noFile}`, '—', '全屏', '—', '全局设置…'],
    ['数据', '导入批注 / 显示设置…', `导出批注…${noFile}`],
    ['帮助', '检查更新…', '关于澄页阅读器', '离线语音库管理'],
  ]);
});

describe('the reading menu', () => {
  const [NARRATE, TREE] = ['朗读 / 停止朗读', '文件树（项目导航）'];
  // An unknown domain gets the same menu as text. A table loses fog and search together with the
  // line above them, an image only the search. The outline entry is there for an epub as such, for
  // a pdf only with `hasOutline`.
  it.each([
    [{ domain: 'text' }, [NARRATE, TREE, '—', '迷雾', '在文件中查找']],
    [{ domain: 'nope' }, [NARRATE, TREE, '—', '迷雾', '在文件中查找']],
    [{ domain: 'table' }, [NARRATE, TREE]],
    [{ domain: 'epub' }, [NARRATE, TREE, '目录', '—', '迷雾', '在文件中查找']],
    [{ domain: 'pdf' }, [NARRATE, TREE, '—', '迷雾', '在文件中查找']],
    [{ domain: 'pdf', hasOutline: true }, [NARRATE, TREE, '目录', '—', '迷雾', '在文件中查找']],
    [{ domain: 'image' }, [NARRATE, TREE, '—', '迷雾']],
    [{ domain: 'image', canNarrate: false }, [`${NARRATE}（当前文件类型不支持朗读）`, TREE, '—', '迷雾']],
  ])('under %j', (context, items) => {
    expect(drawn('read', { hasFile: true, hasProject: true, ...context })).toEqual(items);
  });
});

it('checks only what is enabled', () => {
  const editing = { hasFile: true, editActive: true };
  expect(item('file.edit', { ...editing, domain: 'text' })).toMatchObject({ enabled: true, active: true });
  const edit = item('file.edit', { ...editing, domain: 'table' });
  expect(edit).toMatchObject({ reason: '表格请双击单元格编辑（改值）；原文/结构编辑暂不开放' });
  // The key must be absent: even `active: false` would fail here, although `editActive` is set.
  expect(edit).not.toHaveProperty('active');
  expect(item('read.toggle-tree', { treeOpen: true })).not.toHaveProperty('active');
  expect(item('read.toggle-tree', { treeOpen: true, hasProject: true })).toHaveProperty('active', true);
});

it('offers a conflict only while there is one', () => {
  // The separator belongs to the entry; both come last and together.
  expect(drawn('data', { hasFile: true, hasConflict: true }).slice(-2)).toEqual(['—', '处理批注冲突']);
});

it('lists the views of the open file first', () => {
  const text = viewLensSegments({ domain: 'text', viewMode: 'plain', preset: 'read' });
  expect(drawn('view', { hasFile: true, viewSegments: text }).slice(0, 3)).toEqual([
    '原文',
    '✓阅读',
    '此文件的排版与显示选项…',
  ]);
  // Greyed for want of a file, the view still carries its intent.
  expect(item('view.mode:read', { viewSegments: text })).toMatchObject({
    enabled: false,
    reason: '请先打开一个文件',
    intent: { viewMode: 'plain', preset: 'read' },
  });
  const table = item('view.mode:table', {
    hasFile: true,
    viewSegments: viewLensSegments({ domain: 'table' }),
  });
  // A static view is disabled without being out of reach, so there is no reason to give.
  expect(table).toMatchObject({ enabled: false, static: true });
  expect(table).not.toHaveProperty('reason');
});

it('names Ctrl+, beside what it opens', () => {
  const named = (context: MenuContext) =>
    menu('view', context).flatMap((entry) =>
      entry.kind === 'action' && entry.shortcut === 'Ctrl+,' ? entry.action : [],
    );
  // Comparing whole lists proves that one item at a time bears the shortcut: the global settings
  // without a file, the style of the file with one.
  expect([named({}), named({ hasFile: true })]).toEqual([['view.settings'], ['view.file-style']]);
});
