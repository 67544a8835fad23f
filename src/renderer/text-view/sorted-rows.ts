/** The rows of a table in another order, or only those with some values: its header lines are none of them. */

import type { Rows } from '../../core/app/reading.ts';
import { chosenRows } from './chosen-rows.ts';
import type { ScreenRow } from './numberings.ts';
import type { TextSurface } from './seams.ts';
import { ServedLines } from './served-lines.ts';
import { showWhole } from './whole-rows.ts';

/**
 * After the main process has sorted a table or filtered its columns, or has let go of that. `matched`: how many rows there
 * are, where that is known; `row`: the one at the top.
 */
export async function showOrder(
  view: TextSurface,
  rows: Rows | null,
  sorted: boolean,
  matched: number | null,
  row: ScreenRow,
): Promise<void> {
  const lines = new ServedLines(view, rows);
  if (sorted) {
    const total = matched ?? (await lines.ask(view.api.lineCount))?.count ?? view.list.totalLines;
    if (!lines.areInForce) return;
    view.show(chosenRows(lines, 'sorted'), { total, row, headerLines: 0 });
  } else if (!(await showWhole(view, lines, 0))) return;
  await view.list.render(true);
}
