/** A table whose file was read again is filtered and sorted as before, with the same row at the top. */

import type { Standing } from '../shell/text-mode/read-again.ts';
import type { CurrentTable, TablePage } from './current-table.ts';
import type { TableOrder } from './order.ts';
import { isReordered } from './rows-in-force.ts';

export function keepOrder({ text }: TablePage, current: CurrentTable, order: TableOrder): void {
  /** Until the table is described. */
  let waiting: Standing | null = null;

  async function takeUp(): Promise<void> {
    const table = current.shown;
    if (!waiting?.rows || !table) return;
    const { rows, row } = waiting;
    waiting = null;
    for (const { col, keep } of rows.filters) await order.applyColumnFilter(col, keep);
    // One press sorts up, the next one down.
    const presses = rows.sort ? { asc: 1, desc: 2 }[rows.sort.dir] : 0;
    for (let press = 0; press < presses; press++) await order.toggleSort(rows.sort!.col);
    if (current.table === table) text.textView.gotoLine(row);
  }

  text.readAgain.onBack((before) => {
    waiting = isReordered(before.rows) ? before : null;
    void takeUp();
  });
  current.onChange(() => void takeUp());
}
