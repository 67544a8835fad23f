/**
 * A window of lines that were taken out of a file, under the numbers they have there. To the text view they are a filtered
 * file, so they look, scroll and are copied as in the window they come from. Whatever is opened takes their place.
 */

import type { WindowIntent } from '../../bridge/families/app.ts';
import type { FileOpenMeta } from '../../bridge/families/files.ts';
import { messageOf } from '../../core/app/faults.ts';
import { TEXT_SIZES } from '../../core/paper/typography.ts';
import { extractName } from '../../core/search/extract-name.ts';
import { fmtNum } from '../../core/text/format-numbers.ts';
import { describeQuery } from '../../core/text/query.ts';
import { copyText } from '../dom/clipboard.ts';
import { element, elementById } from '../dom/element.ts';
import type { FilePage } from '../shell/file-page.ts';
import { withKeys } from '../shell/keys/names.ts';
import { ctrl } from '../shell/keys/press.ts';
import type { LineApi } from '../text-view/seams.ts';
import { TextView } from '../text-view/text-view.ts';
import { lostNote, tellOutcome } from './written-files.ts';

type ExtractIntent = Extract<WindowIntent, { kind: 'extract' }>;

/**
 * The query may be null: the heading, the title and the file name then do without it, and the rows
 * are shown all the same.
 */
export interface ExtractedLines extends Omit<ExtractIntent, 'kind' | 'query'> {
  readonly query: ExtractIntent['query'] | null;
}

export interface ExtractView {
  readonly payload: ExtractedLines;
  readonly textView: TextView;
}

/**
 * Builds the section, gives a text view the rows through `apiOf` instead of a file, and registers
 * title, keys and clean-up with the page as one `over` entry. The returned text view lives until
 * that entry's `close` destroys it.
 */
export function showExtract(page: FilePage, payload: ExtractedLines): ExtractView {
  const { rows, query, source, truncated } = payload;
  const { koviReader, state } = page;
  const shown = fmtNum(rows.length);
  const { view, copy, save, lines, status } = drawView(payload);
  elementById('stage').append(view);

  const showStatus = (message: string) => {
    status.textContent = message;
  };
  const textView = new TextView(lines, apiOf(payload));
  const followLook = () => {
    textView.applyTheme(state.themeId);
    textView.setFontSize(TEXT_SIZES[state.textSize]!);
  };
  followLook();
  textView.open(EMPTY_FILE);
  showStatus(rows.length > 0 ? `共 ${shown} 条` : '没有匹配的行');
  // The filter has to be answered before the search, since it is what makes the text view treat
  // the rows as filtered lines. The position is followed only after both, so the total stays in
  // the status until then; without rows the "no match" message stays for good. `currentLine`
  // counts from 0 among the rows: 0 of 12 is told as 1 / 12.
  void textView.applyFilter(query).then(async () => {
    await textView.search(query);
    if (rows.length === 0) return;
    textView.onStatus(({ currentLine }) => showStatus(`第 ${fmtNum(currentLine + 1)} / ${shown} 条`));
  });

  // The button is disabled while a save runs, which also holds off Ctrl+S, because that key only
  // clicks the button and a disabled button ignores `click()`. A truncated result is written by a
  // new scan of the source; a whole one, or one without a source, from the rows in hand.
  async function saveLines(): Promise<void> {
    save.disabled = true;
    const { bigfile } = koviReader;
    const defaultName = extractName(source, query?.text ?? '');
    // The window holds only the first part of a long result: the file gets all of it.
    const saving =
      truncated && source
        ? bigfile.saveExtract(source, query ?? '', { defaultName })
        : bigfile.saveRows(rows, { defaultName });
    await tellOutcome({ showStatus, keepStatus: showStatus }, saving, {
      working: '保存中…',
      canceled: '已取消保存',
      failed: '保存失败',
      done: (reply) => `已保存 ${fmtNum(reply.written)} 行到 ${reply.path}${lostNote(reply)}`,
    });
    save.disabled = false;
  }

  // Copies the texts alone, without their line numbers, and only the rows this window holds, even
  // when the result was truncated.
  copy.addEventListener('click', () => {
    copyText(rows.map((row) => row.text).join('\n')).then(
      () => showStatus(`已复制 ${shown} 行`),
      (error) => showStatus(`复制失败：${messageOf(error)}`),
    );
  });
  save.addEventListener('click', () => void saveLines());

  page.opening.close();
  document.body.classList.add('extract-mode');
  page.change({
    over: {
      title: `提取 ${shown} 行 · ${query?.text ?? ''}`,
      keys: [
        { meant: ctrl('s'), act: () => save.click() },
        { meant: ctrl('a', 'A'), act: () => textView.selectAll() },
        { meant: ctrl('f', 'F'), act: () => showStatus('要在这些行里查找，请先保存为文件再打开它') },
      ],
      // Undoes what was set up above: the class on the body, the text view and the section.
      // Removing the section also quiets the look listener below, which asks whether it is still
      // connected.
      close() {
        document.body.classList.remove('extract-mode');
        textView.destroy();
        view.remove();
      },
    },
  });
  // The listener is not taken off when the view closes, so without this check a later change of
  // theme or text size would reach a destroyed text view.
  page.onChange(['themeId', 'textSize'], () => {
    if (view.isConnected) followLook();
  });
  lines.focus();
  return { payload, textView };
}

/**
 * The truncation note and the empty note are always built and only hidden. `rows.length` is what
 * the window holds and `total` what was found: 500 rows of 1200 show both numbers, while an
 * untruncated result shows just the first.
 */
function drawView({ rows, query, source, total, truncated }: ExtractedLines) {
  const shown = fmtNum(rows.length);
  const text = (id: string, content: string, title = '') => element('span', { id, title }, content);
  const copy = element('button', { type: 'button', id: 'ex-copy', title: '复制全部行到剪贴板' }, '复制');
  const save = element(
    'button',
    { type: 'button', id: 'ex-save', className: 'primary', title: '把这些行保存为一个新文件' },
    '保存为文件',
  );
  const status = element('span', { id: 'ex-status', role: 'status' });
  // A `div` takes the focus only with a `tabIndex`; `lines.focus()` relies on it.
  const lines = element('div', { id: 'ex-rows', tabIndex: 0, ariaLabel: '提取的行' });
  const view = element(
    'section',
    { id: 'extract-view', ariaLabel: '提取结果' },
    element(
      'header',
      { className: 'ui' },
      element('h1', { id: 'ex-query' }, query ? describeQuery(query) : '提取结果'),
      text('ex-source', source, source),
      text('ex-count', truncated ? `显示 ${shown} / 共 ${fmtNum(total)} 行` : `${shown} 行`),
      copy,
      save,
    ),
    element(
      'p',
      { id: 'ex-truncated', className: 'ui', hidden: !truncated },
      `结果较多，窗口内只显示前 ${shown} 行（共 ${fmtNum(total)} 行）。「保存为文件」会重新完整扫描，导出全部匹配行，不受此限制。`,
    ),
    lines,
    element('p', { id: 'ex-empty', className: 'ui', hidden: rows.length > 0 }, '没有匹配的行'),
    element(
      'footer',
      { className: 'ui' },
      status,
      text('ex-hint', withKeys('行号为原文件中的行号 · Ctrl+S 保存')),
    ),
  );
  return { view, copy, save, lines, status };
}

/**
 * Only gives `open` something to begin with: the rows and their count come from `apiOf`. The cast
 * covers the fields of a real file that are left out here.
 */
const EMPTY_FILE = {
  path: '',
  bytes: 0,
  firstLines: [],
  firstLineCut: false,
  estimatedLines: 0,
} as unknown as FileOpenMeta;

/** The rows as the main process would serve them under a filter. */
function apiOf({ rows }: ExtractedLines): LineApi {
  const lastLine = rows.reduce((last, { line }) => Math.max(last, line), 0);
  return {
    // `start` is an index among the rows, not a line of the file. `slice` stops at the end: of 5
    // rows, a start of 3 with a count of 10 gives two. Both lists must keep the same order, as
    // they are matched by position.
    async readLines(_path, start, count) {
      const read = rows.slice(start, start + count);
      return { lines: read.map(({ text }) => text), originalLineNumbers: read.map(({ line }) => line) };
    },
    lineCount: async () => ({ count: rows.length, exact: true, filtered: true }),
    search: async () => ({ hits: [], truncated: false }),
    // The query is not looked at: the rows were already chosen by it, so the filter counts as
    // active even when the query is null or nothing matched.
    filter: async () => ({ active: true, matched: rows.length, total: lastLine + 1 }),
    toFilteredIndex: async () => ({ filteredIndex: 0 }),
  };
}
