/** Some of the file's lines, or all in another order: only its reading tells which line a row is. */

import type { ServedLines } from './served-lines.ts';
import type { ShownRows } from './shown-rows.ts';

export function chosenRows(lines: ServedLines, chosen: NonNullable<ShownRows['chosen']>): ShownRows {
  return {
    mode: 'plain',
    lines,
    chosen,
    formatted: null,
    fetch: (start, count) => lines.fetch(start as number, count),
    lineOf: (row) => lines.lineOf(row as number),
    rowOf: (line) => lines.rowOf(line) as number,
    textOf: (row) => lines.textOf(row as number),
  };
}
