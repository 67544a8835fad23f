/**
 * Sorting and filtering by columns. The main process does it and keeps it for the window; here it is asked for and told in
 * words. What is told is what the rows in force were made by, whichever question led to them; an answer that comes when the
 * window shows another table is dropped.
 */

import type { TableViewReply } from '../../bridge/families/table.ts';
import type { Rows, RowsName } from '../../core/app/reading.ts';
import { nextSortState } from '../../table/sort.ts';
import { element } from '../dom/element.ts';
import type { CurrentTable, TablePage } from './current-table.ts';
import { changedLines, type OpenTable } from './open-table.ts';
import { filterText, isReordered, sortText } from './rows-in-force.ts';

export interface TableOrder {
  toggleSort(col: number): Promise<void>;
  /** Null: every value of the column shows again. */
  applyColumnFilter(col: number, keep: readonly string[] | null): Promise<void>;
  /** The main process has let go of sort and filters already, as after a save: the page follows. */
  follow(rows: Rows | null | undefined): Promise<void>;
  /** The cells read otherwise: they are sorted and filtered anew, unless the values that were chosen are none any more. */
  readOtherwise(): Promise<void>;
}

/** Such texts are the same in every encoding. */
const IS_ASCII = /^[\x00-\x7f]*$/;

export function createTableOrder(page: TablePage, current: CurrentTable): TableOrder {
  const { showStatus } = page;
  const { textView } = page.text;
  const { table: channels } = page.koviReader;
  const clearAll = wireOrderBar(page, current);
  clearAll.addEventListener('click', () => void clear());

  const dataRows = ({ description }: OpenTable, total = 0) => Math.max(0, total - description.headerDepth);

  /** Only the answer to the last question speaks: of one that was overtaken nothing is left but the rows in force. */
  let questions = 0;

  /** Asks, shows the rows that have come of it, and answers only what still belongs to the table that the window shows. */
  async function ask(
    table: OpenTable,
    failure: string,
    question: (path: string, shown: RowsName | undefined) => Promise<TableViewReply>,
  ): Promise<TableViewReply | null> {
    const asked = ++questions;
    const reply = await question(table.file.path, textView.rowsName).catch(
      (error: Error): TableViewReply => ({ active: false, error: error.message }),
    );
    if (current.table !== table) return null;
    const { rows } = reply;
    if (rows && rows.id !== textView.rows?.id) {
      await textView.reloadAfterReorder(reply.matched ?? null, isReordered(rows), rows);
    }
    if (asked !== questions) return null;
    if (reply.error === undefined) return reply;
    showStatus(reply.error || failure);
    return null;
  }

  async function clear(): Promise<void> {
    const { table } = current;
    if (table && (await ask(table, '清除失败', channels.resetView))) showStatus('已清空筛选与排序');
  }

  page.onChange(['options'], () => {
    // As text the file shows all its lines.
    if (!current.shown && isReordered(textView.rows)) void clear();
  });
  current.onChange(() => {
    // The order was made for cells or headers as they were told apart before.
    if (current.table && isReordered(textView.rows)) void ask(current.table, '清除失败', channels.resetView);
  });

  return {
    async toggleSort(col) {
      const table = current.shown;
      if (!table) return;
      const { delim, headerDepth } = table.description;
      const sort = textView.rows?.sort;
      const dir = nextSortState(sort?.col === col ? sort.dir : 'none');
      const reply = await ask(table, '排序失败', (path, shown) =>
        channels.sort(path, col, dir, delim, headerDepth, shown, changedLines(table)),
      );
      if (!reply) return;
      const sorted = sortText(table, textView.rows);
      const rows = reply.matched ?? dataRows(table, reply.total);
      showStatus(
        sorted
          ? `按「${sorted.name}」${sorted.direction} · ${rows} 行数据`
          : `已回到原始行序 · ${rows} 行数据`,
      );
    },
    async applyColumnFilter(col, keep) {
      const table = current.shown;
      if (!table) return;
      const { delim, headerDepth } = table.description;
      const reply = await ask(table, '筛选失败', (path, shown) =>
        channels.filterColumn(path, col, keep, delim, headerDepth, shown, changedLines(table)),
      );
      if (!reply) return;
      const filters = filterText(table, textView.rows);
      const rows = dataRows(table, reply.total);
      const left = reply.matched ?? rows;
      const figures = ` · 显示 ${left} / ${rows} 行`;
      showStatus(
        filters
          ? shortened(filters, figures, page.elements['text-status']) + figures
          : `已清除筛选 · ${left} 行`,
      );
    },
    async follow(rows) {
      if (!rows) return;
      questions++;
      // A push may have told the rows before: what the screen shows is still the old order.
      if (textView.filterActive) await textView.reloadAfterReorder(null, false, rows);
      else if (rows.id !== textView.rows?.id) {
        textView.followRows(rows);
        await textView.reloadContent();
      }
    },
    async readOtherwise() {
      const { table } = current;
      const { rows } = textView;
      if (!table || !rows || !isReordered(rows)) return;
      const { sort, filters } = rows;
      const { delim, headerDepth } = table.description;
      if (filters.some(({ keep }) => keep.some((value) => !IS_ASCII.test(value)))) {
        await clear();
        showStatus('编码已换，原来的筛选不再适用，已清空');
        return;
      }
      await ask(table, '排序失败', (path, shown) =>
        channels.sort(path, sort?.col ?? 0, sort?.dir ?? 'none', delim, headerDepth, shown),
      );
    },
  };
}

/** Of a long text only as much as leaves room for what stands behind it in the line. The whole is told at the table's foot. */
function shortened(text: string, behind: string, line: HTMLElement): string {
  const context = document.createElement('canvas').getContext('2d')!;
  context.font = getComputedStyle(line).font;
  const fits = (part: string) => context.measureText(part + behind).width < line.clientWidth;
  const characters = [...text];
  if (fits(text)) return text;
  while (characters.length > 1 && !fits(`${characters.join('')}…`)) characters.pop();
  return `${characters.join('')}…`;
}

/** What is in force, at the foot of the table. Answers the button that ends it. */
function wireOrderBar(page: TablePage, current: CurrentTable): HTMLButtonElement {
  const text = element('span', { id: 'tvb-text' });
  const clear = element('button', {
    type: 'button',
    id: 'tvb-clear',
    textContent: '全部清除',
    title: '清空全部筛选与排序',
  });
  const bar = element('div', { id: 'table-view-bar', className: 'ui', role: 'status' }, text, clear);
  page.elements.stage.append(bar);

  function refresh(): void {
    const table = current.shown;
    const { rows } = page.text.textView;
    const filters = table ? filterText(table, rows) : '';
    const sort = table && sortText(table, rows);
    const parts = [
      ...(filters ? [`筛选：${filters}`] : []),
      ...(sort ? [`排序：${sort.name} ${sort.direction}`] : []),
    ];
    text.textContent = parts.join(' · ');
    bar.classList.toggle('on', parts.length > 0);
  }
  page.onChange(['options'], refresh);
  current.onChange(refresh);
  current.layer.onOtherRows(refresh);
  return clear;
}
