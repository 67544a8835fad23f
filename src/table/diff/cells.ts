/** Which cells of two rows differ. */

import { withoutReturns } from '../../core/text/line-ends.ts';
import { splitRow } from '../cells.ts';
import { equalUnder } from '../compare.ts';
import type { DiffCompare } from './budget.ts';
import type { MatchedColumn } from './columns.ts';

/** The places in `matched` of the cells that differ. A cell that a row hasn't is an empty one. */
export function compareRowCells(
  rowA: readonly string[],
  rowB: readonly string[],
  matched: readonly MatchedColumn[],
  compare: DiffCompare,
): number[] {
  const mode = compare === 'exact' ? 'exact' : 'numeric';
  return matched.flatMap(({ aCol, bCol }, place) =>
    equalUnder(mode, rowA[aCol] ?? '', rowB[bCol] ?? '') ? [] : place,
  );
}

/** The cells of a line as the file has it. */
export function cellsOfLine(line: string, delim: string): string[] {
  return splitRow(withoutReturns(line), delim);
}
