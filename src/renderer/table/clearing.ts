/** What it takes to clear the selected cells, and why some of them stay: clearing obeys what editing obeys. */

import { withoutReturns } from '../../core/text/line-ends.ts';
import { refusalOf, splitPieces } from '../../table/cells.ts';
import type { CellChange } from '../../table/edits.ts';
import type { ReadRow } from './selected-rows.ts';

export interface Clearing {
  readonly step: readonly CellChange[];
  /** For each cell that stays, why, as a sentence. */
  readonly refused: readonly string[];
}

/** `first`: the column of the rows' first cells. `whyNot` tells why a whole line can't be changed. */
export function clearingOf(
  rows: readonly (ReadRow & { readonly text: string })[],
  { first, delim, whyNot }: { first: number; delim: string; whyNot: (line: string) => string | null },
): Clearing {
  const step: CellChange[] = [];
  const refused: string[] = [];
  for (const { line, cells, text } of rows) {
    if (cells.every((cell) => cell === '')) continue;
    const pieces = splitPieces(withoutReturns(text), delim);
    for (const [at, before] of cells.entries()) {
      if (before === '') continue;
      const reason = whyNot(text) ?? refusalOf('', pieces[first + at]!, delim);
      if (reason === null) step.push({ row: line, col: first + at, before, after: '' });
      else refused.push(reason);
    }
  }
  return { step, refused };
}
