/**
 * Sorting and filtering by columns. The main process does it and keeps it for the window; here it is asked for, marked in the
 * header, and told in words. An answer that comes when the window shows another table is dropped.
 */

import type { TableViewReply } from '../../bridge/families/table.ts';
import { nextSortState } from '../../table/sort.ts';
import { element } from '../dom/element.ts';
import { columnLabel, filterText, isReordered, type OpenTable } from './open-table.ts';
import type { TableContext } from './tables.ts';

export interface TableOrder {
  toggleSort(col: number): Promise<void>;
  /** Null: every value of the column shows again. */
  applyColumnFilter(col: number, keep: readonly string[] | null): Promise<void>;
  clearTableView(): Promise<void>;
  /** The main process has let go of sort and filters already: the page follows. */
  forget(table: OpenTable): Promise<void>;
  /** The bar that tells what is in force. */
  refreshViewBar(): void;
}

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

  /** The rows are others now: so are the cells that a selection would name. */
  async function showRows(matched: number | null, active: boolean): Promise<void> {
    ctx.selecting.select(null);
    refreshViewBar();
    layer.refresh();
    await textView.reloadAfterReorder(matched, active);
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

  /** Asks, and answers only what still belongs to the table that the window shows. */
  async function ask(
    table: OpenTable,
    failure: string,
    question: Promise<TableViewReply>,
  ): Promise<TableViewReply | null> {
    const reply = await question.catch(
      (error: Error): TableViewReply => ({ active: false, error: error.message }),
    );
    if (ctx.table() !== table) return null;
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
      const question = channels.sort(table.file.path, col, dir, delim, headerDepth);
      const reply = await ask(table, '排序失败', question);
      if (!reply) return;
      table.sort = dir === 'none' ? null : { col, dir };
      await showRows(reply.matched ?? null, reply.active);
      showStatus(
        dir === 'none'
          ? `已回到原始行序 · ${dataRows(table, reply.total)} 行数据`
          : `按「${columnLabel(table, col)}」${DIRECTIONS[dir]} · ${reply.matched} 行数据`,
      );
    },
    async applyColumnFilter(col, keep) {
      const table = shown();
      if (!table) return;
      const { delim, headerDepth } = table.description;
      const question = channels.filterColumn(table.file.path, col, keep, delim, headerDepth);
      const reply = await ask(table, '筛选失败', question);
      if (!reply) return;
      if (keep) table.filters.set(col, new Set(keep));
      else table.filters.delete(col);
      await showRows(reply.matched ?? null, reply.active);
      const filters = filterText(table);
      const rows = dataRows(table, reply.total);
      const left = reply.matched ?? rows;
      showStatus(filters ? `${filters} · 显示 ${left} / ${rows} 行` : `已清除筛选 · ${left} 行`);
    },
    async clearTableView() {
      const table = ctx.table();
      if (!table || !(await ask(table, '清除失败', channels.resetView(table.file.path)))) return;
      await order.forget(table);
      showStatus('已清空筛选与排序');
    },
    async forget(table) {
      if (!isReordered(table)) return;
      table.filters.clear();
      table.sort = null;
      await showRows(null, false);
    },
  };
  return order;
}
