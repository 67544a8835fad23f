/** The elements of the search tab and of the preview that lies over the window. What they do stands in the modules beside. */

import { element } from '../dom/element.ts';
import { withKeys } from '../shell/keys/names.ts';

type Child = Node | string;

/**
 * Made with an id alone: the ids are fixed, so each builder here is meant to run once per page.
 */
const div = (id: string, ...children: readonly Child[]) => element('div', { id }, ...children);

/**
 * The explicit type keeps a click from submitting a form. Title and class are empty unless given,
 * as for the plain stop button of the gate.
 */
const button = (id: string, text: string, title = '', className = '') =>
  element('button', { type: 'button', id, title, className }, text);

/**
 * Groups carry a class and no id, and most are not handed out: other modules reach the elements
 * inside them, not the wrappers.
 */
const group = (className: string, ...children: readonly Child[]) =>
  element('div', { className }, ...children);

/** A button whose sign says little to who only hears it. */
function sign(id: string, text: string, label: string, title = label): HTMLButtonElement {
  // The label is what gets announced; the title may say more, such as the keys. `mode-case` passes
  // no title, so both read the same, while `mode-regex` adds its shortcut to the title alone.
  return Object.assign(button(id, text, title), { ariaLabel: label });
}

/**
 * Derived from what the builder returns, so an element added to one of its groups is known to
 * every module that takes this type.
 */
export type TabElements = ReturnType<typeof createTabElements>;

/** Puts the tab around the field, which is there from the start of the page. */
export function createTabElements(body: HTMLElement, field: HTMLInputElement) {
  const chips = {
    regex: sign('mode-regex', '.*', '正则匹配', withKeys('正则匹配（Alt+R）')),
    case: sign('mode-case', 'Aa', '区分大小写'),
  };
  // The list is a listbox because its rows are drawn with the role `option`, and its tab index
  // lets it take the focus itself. `back` starts hidden and is shown only while the current hit is
  // away from its place.
  const hits = {
    count: element('span', { id: 'side-hits', role: 'status' }),
    previous: sign('text-prev', '▲', '上一个', withKeys('上一个（Shift+Enter / ↑）')),
    next: sign('text-next', '▼', '下一个', '下一个（Enter / ↓）'),
    back: element('button', { type: 'button', id: 'hit-return', hidden: true }),
    list: element('div', { id: 'hit-list', role: 'listbox', ariaLabel: '命中列表', tabIndex: 0 }),
    empty: div('hit-empty'),
  };
  const tools = {
    filter: button('text-filter', '过滤', '只显示含关键词的行'),
    extract: button('text-extract', '提取', withKeys('把匹配的行提取到新窗口（Ctrl+Shift+E）')),
    replace: button('toggle-replace', '替换…', withKeys('替换模式（Ctrl+H）')),
    marks: sign('toggle-marks', '★', '常用关键词', '收藏常用关键词'),
  };
  const progress = {
    row: div('scan-progress'),
    text: element('span', { id: 'scan-progress-text' }),
    stop: button('scan-stop', '停止', '停止补齐剩余命中（已取回的保留）'),
  };
  // Shown by the class `on`, as the progress row is, not by the `hidden` attribute; only the
  // extract button in it is hidden on its own.
  const gate = {
    strip: element('div', { id: 'scan-gate', className: 'search-strip', role: 'alert' }),
    message: element('p', { id: 'scan-gate-msg' }),
    continue: button('scan-gate-continue', '继续扫描', '', 'primary'),
    extract: button('scan-gate-extract', '改为提取到文件', '把全部匹配行写入文件，不受内存限制'),
    stop: button('scan-gate-stop', '停止'),
  };
  const replace = {
    drawer: div('replace-row'),
    input: element('input', {
      id: 'replace-input',
      type: 'text',
      placeholder: '替换内容（正则下可用分组引用）',
      ariaLabel: '替换为',
      autocomplete: 'off',
      spellcheck: false,
    }),
    preview: button('replace-preview', '预览', '先看清会改成什么样'),
    current: button('replace-current', '替换本条', '只替换当前这一处所在的行'),
    all: button('replace-all', '全部替换…', '全部替换并另存为新文件', 'primary'),
  };
  const marks = {
    drawer: div('marks-row'),
    list: div('marks-list'),
    add: button('mark-add', '＋ 收藏当前', '把当前查询存为常用关键词'),
  };
  const queryError = element('p', { id: 'query-error', role: 'alert', hidden: true });

  // The field must already stand in a parent, and that box in turn in the document: without the
  // first this throws on the next line, without the second `after` puts nothing in.
  const findBox = field.parentElement!;
  findBox.append(group('find-chips', chips.regex, chips.case));
  const toolRow = group('search-tools', tools.filter, tools.extract, tools.replace, tools.marks);
  // These become siblings right behind the field's box, in this order, and not children of it.
  findBox.after(
    queryError,
    toolRow,
    group('hit-steps', hits.previous, hits.next, hits.count, hits.back),
    progress.row,
  );
  // The row is already in place by now. It is the same node, so filling it afterwards works as
  // well.
  progress.row.append(progress.text, progress.stop);
  gate.strip.append(
    element('h2', {}, '内存吃紧'),
    gate.message,
    group('drawer-actions', gate.continue, gate.extract, gate.stop),
  );
  replace.drawer.append(
    element('h2', {}, '替换为'),
    replace.input,
    group('drawer-actions', replace.preview, replace.current, replace.all),
    element('p', {}, '替换结果写入新文件，原文件不改动'),
  );
  marks.drawer.append(element('h2', {}, '常用'), marks.list, group('drawer-actions', marks.add));
  // Assigning replaces the whole class, which loses nothing here because both drawers were made
  // with an id only.
  for (const drawer of [replace.drawer, marks.drawer]) drawer.className = 'search-strip search-drawer';
  // List and empty note share one box, since the note takes the list's place when there are no
  // hits.
  body.append(gate.strip, div('hit-list-box', hits.list, hits.empty), replace.drawer, marks.drawer);
  return { body, field, findBox, chips, queryError, hits, toolRow, tools, progress, gate, replace, marks };
}

/**
 * Builds the dialog without attaching it: the caller has to append `overlay` to the document
 * before it can be shown as a modal.
 */
export function createPreviewElements() {
  const overlay = element('dialog', { id: 'preview-overlay', className: 'ui' });
  overlay.dataset.wheelOwner = '';
  const title = element('h2', { id: 'pv-title' }, '替换预览');
  // Names the dialog by its heading, so the name follows when the heading is rewritten for each
  // preview.
  overlay.setAttribute('aria-labelledby', title.id);
  const parts = {
    overlay,
    title,
    close: sign('pv-close', '×', '关闭', '关闭（Esc）'),
    body: element('div', { id: 'pv-body', tabIndex: 0 }),
    gate: element('div', { id: 'pv-gate', role: 'alert', hidden: true }),
    gateMessage: element('p', { id: 'pv-gate-msg' }),
    gateContinue: button('pv-gate-continue', '继续载入'),
    gateExtract: button('pv-gate-extract', '改为提取到文件', '把全部匹配行写入文件，不受内存限制'),
    summary: element('span', { id: 'pv-summary', role: 'status' }),
    more: button('pv-more', '载入更多'),
    cancel: button('pv-cancel', '取消'),
    confirm: button('pv-confirm', '全部替换并另存为…', '', 'primary'),
  };
  parts.gate.append(parts.gateMessage, parts.gateContinue, parts.gateExtract);
  // One sheet holds all the content, so that a press whose target is the dialog itself can be told
  // from one on the content; the preview closes on the former.
  overlay.append(
    group(
      'pv-sheet',
      element('header', {}, title, parts.close),
      parts.body,
      parts.gate,
      element('footer', {}, parts.summary, parts.more, parts.cancel, parts.confirm),
    ),
  );
  return parts;
}
