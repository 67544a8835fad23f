/** All lines of the file, as they stand in it: row and line have the same number. */

import { mayFail } from '../../core/app/faults.ts';
import type { FileLine } from './numberings.ts';
import type { TextSurface } from './seams.ts';
import type { ServedLines } from './served-lines.ts';
import type { ShownRows } from './shown-rows.ts';

/** `mode`: "markdown" while a rendered document stands before them. */
export function wholeRows(lines: ServedLines, mode: ShownRows['mode'] = 'plain'): ShownRows {
  return {
    mode: mode === 'markdown' ? mode : 'plain',
    lines,
    chosen: null,
    formatted: null,
    fetch: (start, count) => lines.fetch(start as number, count),
    lineOf: (row) => row as number,
    rowOf: (line) => line as number,
    textOf: (row) => lines.textOf(row as number),
  };
}

/** After a filter or a table's order has ended, with a line at the top. False when others were in force by then. */
export async function showWhole(view: TextSurface, lines: ServedLines, line: FileLine): Promise<boolean> {
  const reply = await lines.ask(view.api.lineCount).catch(mayFail);
  if (!lines.areInForce) return false;
  // When counting fails, the number from before stays.
  if (reply && reply.error === undefined) view.count.correct(reply.count);
  const headerLines = view.parts.table?.headerDepth;
  view.show(wholeRows(lines, view.rows.mode), { total: view.count.lines, row: line as number, headerLines });
  return true;
}
