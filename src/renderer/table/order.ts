/**
 * Sorting and filtering by columns. The main process does it and keeps it for the window; here it is asked for, marked in the
 * header, and told in words. What is marked and told is what the rows in force were made by, whichever question led to them;
 * an answer that comes when the window shows another table is dropped.
 */

import type { TableViewReply } from '../../bridge/families/table.ts';
import type { Rows, RowsName } from '../../core/app/reading.ts';
import { nextSortState } from '../../table/sort.ts';
import { element } from '../dom/element.ts';
import { columnLabel, filterText, isReordered, type OpenTable } from './open-table.ts';
import type { TableContext } from './tables.ts';

export interface TableOrder {
  toggleSort(col: number): Promise<void>;
  /** Null: every value of the column shows again. */
  applyColumnFilter(col: number, keep: readonly string[] | null): Promise<void>;
  clearTableView(): Promise<void>;
  /** The main process has let go of sort and filters already, as after a save: the page follows. */
  follow(table: OpenTable, rows: Rows | null | undefined): Promise<void>;
  /** The cells read otherwise: they are sorted and filtered anew, unless the values that were chosen are none any more. */
  readOtherwise(table: OpenTable): Promise<void>;
  /** The bar that tells what is in force. */
  refreshViewBar(): void;
}

/** Such texts are the same in every encoding. */
const IS_ASCII = /^[\x00-\x7f]*$/;

const DIRECTIONS = { asc: '升序', desc: '降序' } as const;

export function createTableOrder(ctx: TableContext): TableOrder {
  const { shown, showStatus, textView, layer } = ctx;
  const { table: channels } = ctx.koviReader;
  const text = element('span', { id: 'tvb-text' });
  const clear = element('button', {
    type: 'button',
    id: 'tvb-clear',
    textContent: '全部清除',
    title: '清空全部筛选与排序',
  });
  const bar = element('div', { id: 'table-view-bar', className: 'ui', role: 'status' }, text, clear);
  ctx.elements.stage.append(bar);
  clear.addEventListener('click', () => void order.clearTableView());

  const dataRows = ({ description }: OpenTable, total = 0) => Math.max(0, total - description.headerDepth);

  /** By column, the values last asked for. They count once the main process has rows of them in force. */
  const wanted = new Map<number, ReadonlySet<string>>();

  /** The rows are others now: so are the cells that a selection would name. */
  async function showRows(table: OpenTable, rows: Rows, matched: number | null): Promise<void> {
    table.sort = rows.sort;
    table.filters.clear();
    for (const col of rows.filteredColumns) table.filters.set(col, wanted.get(col) ?? new Set());
    ctx.selecting.select(null);
    refreshViewBar();
    layer.refresh();
    await textView.reloadAfterReorder(matched, isReordered(table), rows);
  }

  function refreshViewBar(): void {
    const table = shown();
    const filters = table ? filterText(table) : '';
    const sort = table?.sort;
    const parts = [
      ...(filters ? [`筛选：${filters}`] : []),
      ...(table && sort ? [`排序：${columnLabel(table, sort.col)} ${DIRECTIONS[sort.dir]}`] : []),
    ];
    text.textContent = parts.join(' · ');
    bar.classList.toggle('on', parts.length > 0);
  }

  /** Asks, shows the rows that have come of it, and answers only what still belongs to the table that the window shows. */
  async function ask(
    table: OpenTable,
    failure: string,
    question: (path: string, shown: RowsName | undefined) => Promise<TableViewReply>,
  ): Promise<TableViewReply | null> {
    const reply = await question(table.file.path, textView.rowsName).catch(
      (error: Error): TableViewReply => ({ active: false, error: error.message }),
    );
    if (ctx.table() !== table) return null;
    const { rows } = reply;
    if (rows && rows.id !== textView.rows?.id) await showRows(table, rows, reply.matched ?? null);
    if (reply.error === undefined) return reply;
    showStatus(reply.error || failure);
    return null;
  }

  const order: TableOrder = {
    refreshViewBar,
    async toggleSort(col) {
      const table = shown();
      if (!table) return;
      const { delim, headerDepth } = table.description;
      const dir = nextSortState(table.sort?.col === col ? table.sort.dir : 'none');
      const reply = await ask(table, '排序失败', (path, shown) =>
        channels.sort(path, col, dir, delim, headerDepth, shown),
      );
      if (!reply) return;
      const { sort } = table;
      const rows = reply.matched ?? dataRows(table, reply.total);
      showStatus(
        sort
          ? `按「${columnLabel(table, sort.col)}」${DIRECTIONS[sort.dir]} · ${rows} 行数据`
          : `已回到原始行序 · ${rows} 行数据`,
      );
    },
    async applyColumnFilter(col, keep) {
      const table = shown();
      if (!table) return;
      const { delim, headerDepth } = table.description;
      if (keep) wanted.set(col, new Set(keep));
      const reply = await ask(table, '筛选失败', (path, shown) =>
        channels.filterColumn(path, col, keep, delim, headerDepth, shown),
      );
      if (!reply) {
        wanted.set(col, table.filters.get(col) ?? new Set());
        return;
      }
      const filters = filterText(table);
      const rows = dataRows(table, reply.total);
      const left = reply.matched ?? rows;
      showStatus(filters ? `${filters} · 显示 ${left} / ${rows} 行` : `已清除筛选 · ${left} 行`);
    },
    async clearTableView() {
      const table = ctx.table();
      if (table && (await ask(table, '清除失败', channels.resetView))) showStatus('已清空筛选与排序');
    },
    async follow(table, rows = textView.rows) {
      if (!rows) return;
      if (isReordered(table)) await showRows(table, rows, null);
      else if (rows.id !== textView.rows?.id) {
        textView.followRows(rows);
        await textView.reloadContent();
      }
    },
    async readOtherwise(table) {
      const { sort, filters, description } = table;
      const { delim, headerDepth } = description;
      if ([...filters.values()].some((keep) => [...keep].some((value) => !IS_ASCII.test(value)))) {
        await order.clearTableView();
        showStatus('编码已换，原来的筛选不再适用，已清空');
      } else if (isReordered(table)) {
        await ask(table, '排序失败', (path, shown) =>
          channels.sort(path, sort?.col ?? 0, sort?.dir ?? 'none', delim, headerDepth, shown),
        );
      }
    },
  };
  return order;
}
