/** What the search tab does to the whole text with its query: show only the matching lines, or take them out of the file. */

import { messageOf } from '../../core/app/faults.ts';
import { fileSize, fmtNum } from '../../core/text/format-numbers.ts';
import { describeQuery, type QuerySpec } from '../../core/text/query.ts';
import type { FindBox } from './find-box.ts';
import type { TabElements } from './markup.ts';
import type { TextPage } from './text-search.ts';
import { lostNote, tellOutcome } from './written-files.ts';

export interface Tools {
  saveAllMatchesToFile(): Promise<void>;
}

export function wireTools(page: TextPage, { tools, field }: TabElements, findBox: FindBox): Tools {
  const { state, koviReader, showStatus, keepStatus } = page;
  const { textView, viewModes, minimapFit, readAgain } = page.text;
  const pathOf = () => (state.file?.kind === 'text' ? state.file.path : null);

  function lightFilter(isOn: boolean): void {
    tools.filter.classList.toggle('on', isOn);
    tools.filter.ariaPressed = String(isOn);
    // What is on can be taken off, whatever the field says by now.
    findBox.keepEnabled(isOn ? tools.filter : null);
  }

  /** Lights the button while a filter is on, also when the file was read again and is filtered as before. */
  function followFilter(): void {
    const isOn = textView.filterActive && textView.rows?.query != null;
    if (isOn !== tools.filter.classList.contains('on')) lightFilter(isOn);
  }

  async function toggleFilter(): Promise<void> {
    const query = findBox.query();
    const { file } = state;
    const isOn = textView.filterActive;
    if (!isOn && query.text === '') {
      field.focus();
      return;
    }
    keepStatus(isOn ? '取消过滤…' : '过滤中…');
    readAgain.chosenByHand();
    // Formatted JSON has other lines than the file, which is what a filter chooses from.
    if (!isOn && textView.viewMode === 'json') await viewModes.switchViewMode('plain');
    try {
      const reply = await textView.applyFilter(isOn ? '' : query);
      if (file !== state.file) return;
      if (reply.error !== undefined) throw new Error(reply.error);
      minimapFit.syncMinimap();
      const { matched, total = 0, ms = 0 } = reply;
      showStatus(
        reply.active
          ? `过滤「${describeQuery(query)}」：${fmtNum(matched)} / ${fmtNum(total)} 行 · ${Math.round(ms)}ms`
          : `${fileSize(textView.bytes)} · 已取消过滤`,
      );
    } catch (error) {
      if (file === state.file) showStatus(`过滤失败：${messageOf(error)}`);
    }
  }

  /** Takes the lines to a window of its own, which keeps them whatever becomes of this one. */
  async function extract(): Promise<void> {
    const query = findBox.query();
    const path = pathOf();
    if (query.text === '') field.focus();
    if (path === null || findBox.refreshQueryValidity() !== 'ok') return;
    keepStatus('提取中…');
    const outcome = extractFrom(path, query).catch((error) => `提取失败：${messageOf(error)}`);
    await findBox.during(tools.extract, outcome.then(showStatus));
  }

  async function extractFrom(path: string, query: QuerySpec): Promise<string> {
    const {
      lines: rows,
      total,
      truncated,
      ms = 0,
      error,
    } = await koviReader.bigfile.extract(path, query, {}, textView.rowsName);
    if (error) throw new Error(error);
    if (total === 0) return `没有匹配「${describeQuery(query)}」的行`;
    const intent = { kind: 'extract', rows, query, source: path, total, truncated } as const;
    const opened = await koviReader.window.open(intent);
    if (opened.error !== undefined) throw new Error(opened.error);
    return `已提取 ${fmtNum(total)} 行 · ${Math.round(ms)}ms`;
  }

  async function saveAllMatchesToFile(): Promise<void> {
    const query = findBox.query();
    const path = pathOf();
    if (path === null || query.text === '') return;
    await tellOutcome(page, koviReader.bigfile.saveExtract(path, query, {}, textView.rowsName), {
      working: '正在写出全部匹配行…',
      canceled: '已取消写出',
      failed: '写出失败',
      done: (reply) => `已写出 ${fmtNum(reply.written)} 行到 ${reply.path}${lostNote(reply)}`,
    });
  }

  tools.filter.addEventListener('click', () => void toggleFilter());
  tools.extract.addEventListener('click', () => void extract());
  page.positions.onMoved(followFilter);
  page.onChange(['file'], followFilter);
  return { saveAllMatchesToFile };
}
