/**
 * Sorting and filtering by columns. The main process does it and keeps it for the window; here it is asked for and told in
 * words. What is told is what the rows in force were made by, whichever question led to them; an answer that comes when the
 * window shows another table is dropped.
 */

import type { TableViewReply } from '../../bridge/families/table.ts';
import { messageOf } from '../../core/app/faults.ts';
import type { Rows, RowsName } from '../../core/app/reading.ts';
import { nextSortState } from '../../table/sort.ts';
import type { Standing } from '../shell/text-mode/read-again.ts';
import type { CurrentTable, TablePage } from './current-table.ts';
import { changedLines, type OpenTable } from './open-table.ts';
import { wireOrderBar } from './order-bar.ts';
import { filterText, isReordered, sortText } from './rows-in-force.ts';

/** Such texts are the same in every encoding. */
const IS_ASCII = /^[\x00-\x7f]*$/;

const dataRows = ({ description }: OpenTable, total = 0) => Math.max(0, total - description.headerDepth);

export class TableOrder {
  readonly #page: TablePage;
  readonly #current: CurrentTable;
  /** Only the answer to the last question speaks: of one that was overtaken nothing is left but the rows in force. */
  #questions = 0;

  constructor(page: TablePage, current: CurrentTable) {
    this.#page = page;
    this.#current = current;
    const { textView } = page.text;
    wireOrderBar(page, current).addEventListener('click', () => void this.#clear());
    page.onChange(['options'], () => {
      // As text the file shows all its lines.
      if (!current.shown && isReordered(textView.rows)) void this.#clear();
    });
    current.onChange(() => {
      // The order was made for cells or headers as they were told apart before.
      if (current.table && isReordered(textView.rows)) void this.#reset(current.table);
    });
    page.text.readAgain.setOrder((before) => this.#orderAgain(before));
  }

  async toggleSort(col: number): Promise<void> {
    const table = this.#current.shown;
    if (!table) return;
    const { text, showStatus, koviReader } = this.#page;
    const sort = text.textView.rows?.sort;
    const dir = nextSortState(sort?.col === col ? sort.dir : 'none');
    const { delim, headerDepth } = table.description;
    const reply = await this.#ask(table, '排序失败', (path, shown) =>
      koviReader.table.sort(path, col, dir, delim, headerDepth, shown, changedLines(table)),
    );
    if (!reply) return;
    const sorted = sortText(table, text.textView.rows);
    const order = sorted ? `按「${sorted.name}」${sorted.direction}` : '已回到原始行序';
    showStatus(`${order} · ${reply.matched ?? dataRows(table, reply.total)} 行数据`);
  }

  /** Null: every value of the column shows again. */
  async applyColumnFilter(col: number, keep: readonly string[] | null): Promise<void> {
    const table = this.#current.shown;
    if (!table) return;
    const { text, showStatus, koviReader, elements } = this.#page;
    const { delim, headerDepth } = table.description;
    const reply = await this.#ask(table, '筛选失败', (path, shown) =>
      koviReader.table.filterColumn(path, col, keep, delim, headerDepth, shown, changedLines(table)),
    );
    if (!reply) return;
    const filters = filterText(table, text.textView.rows);
    const rows = dataRows(table, reply.total);
    const left = reply.matched ?? rows;
    const figures = ` · 显示 ${left} / ${rows} 行`;
    showStatus(
      filters ? shortened(filters, figures, elements['text-status']) + figures : `已清除筛选 · ${left} 行`,
    );
  }

  /** The main process has let go of sort and filters already, as after a save: the page follows. */
  async follow(rows: Rows | undefined): Promise<void> {
    if (!rows) return;
    this.#questions++;
    const { textView } = this.#page.text;
    // A push may have told the rows before: what the screen shows is still the old order.
    if (textView.filterActive) await textView.reloadAfterReorder(null, false, rows);
    else if (rows.id !== textView.rows?.id) {
      textView.followRows(rows);
      await textView.reloadContent();
    }
  }

  /** The lines are others, or are read otherwise. False where those of now have no order. */
  async #orderAgain({ rows, row }: Standing): Promise<boolean> {
    if (!isReordered(rows) || !(await this.#current.opened)) return false;
    const { text, showStatus, koviReader } = this.#page;
    const table = this.#current.shown;
    if (!table) return false;
    const isReadOtherwise = rows.reading.encoding !== text.textView.rows?.reading.encoding;
    if (isReadOtherwise && rows.filters.some(({ keep }) => keep.some((value) => !IS_ASCII.test(value)))) {
      await this.#reset(table);
      showStatus('编码已换，原来的筛选不再适用，已清空');
      return false;
    }
    const { delim, headerDepth } = table.description;
    await this.#ask(
      table,
      '排序失败',
      (path, shown) => koviReader.table.order(path, rows, delim, headerDepth, shown, changedLines(table)),
      row,
    );
    return isReordered(text.textView.rows);
  }

  async #clear(): Promise<void> {
    const { table } = this.#current;
    if (table && (await this.#reset(table))) this.#page.showStatus('已清空筛选与排序');
  }

  #reset(table: OpenTable): Promise<TableViewReply | null> {
    return this.#ask(table, '清除失败', this.#page.koviReader.table.resetView);
  }

  /** Asks, shows the rows that have come of it, and answers only what still belongs to the table that the window shows. */
  async #ask(
    table: OpenTable,
    failure: string,
    question: (path: string, shown: RowsName | undefined) => Promise<TableViewReply>,
    row = 0,
  ): Promise<TableViewReply | null> {
    const { textView } = this.#page.text;
    const asked = ++this.#questions;
    const reply = await question(table.file.path, textView.rowsName).catch(
      (error): TableViewReply => ({ active: false, error: messageOf(error) }),
    );
    if (this.#current.table !== table) return null;
    const { rows } = reply;
    if (rows && rows.id !== textView.rows?.id) {
      await textView.reloadAfterReorder(reply.matched ?? null, isReordered(rows), rows, row);
    }
    if (asked !== this.#questions) return null;
    if (reply.error === undefined) return reply;
    this.#page.showStatus(reply.error || failure);
    return null;
  }
}

/** Cuts a long text to leave room for what stands behind it in the line. The whole is told at the table's foot. */
function shortened(text: string, behind: string, line: HTMLElement): string {
  const context = document.createElement('canvas').getContext('2d')!;
  context.font = getComputedStyle(line).font;
  const fits = (part: string) => context.measureText(part + behind).width < line.clientWidth;
  const characters = [...text];
  if (fits(text)) return text;
  while (characters.length > 1 && !fits(`${characters.join('')}…`)) characters.pop();
  return `${characters.join('')}…`;
}
