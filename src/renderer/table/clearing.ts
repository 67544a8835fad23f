/** What it takes to clear the selected cells, and why some of them stay: clearing obeys what editing obeys. */

import { withoutReturns } from '../../core/text/line-ends.ts';
import { editableCells, refusalOf } from '../../table/cells.ts';
import type { CellChange } from '../../table/edits.ts';
import { beginsInQuotes, type QuotedLines } from '../../table/quotes.ts';
import type { ReadRow } from './selected-rows.ts';

export interface Clearing {
  readonly step: readonly CellChange[];
  /** For each cell that stays, why, as a sentence. */
  readonly refused: readonly string[];
}

interface ClearedTable {
  /** The column of the rows' first cells. */
  readonly first: number;
  readonly delim: string;
  readonly quotedLines: QuotedLines;
  /** Why a whole line can't be changed. */
  whyNot(line: string): string | null;
}

export function clearingOf(
  rows: readonly (ReadRow & { readonly text: string })[],
  { first, delim, quotedLines, whyNot }: ClearedTable,
): Clearing {
  const step: CellChange[] = [];
  const refused: string[] = [];
  for (const { line, cells, text } of rows) {
    if (cells.every((cell) => cell === '')) continue;
    const editable = editableCells(withoutReturns(text), delim, beginsInQuotes(quotedLines, line));
    for (const [at, before] of cells.entries()) {
      if (before === '') continue;
      const col = first + at;
      const reason = whyNot(text) ?? refusalOf('', editable[col]!);
      if (reason === null) step.push({ row: line, col, before, after: '' });
      else refused.push(reason);
    }
  }
  return { step, refused };
}
