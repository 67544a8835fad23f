/** Which cells of two rows differ. */

import { withoutReturns } from '../../core/text/line-ends.ts';
import { splitRow } from '../cells.ts';
import { type CompareMode, type DecimalMarks, equalUnder } from '../compare.ts';
import type { MatchedColumn } from './columns.ts';

/** "semantic": 1.0 is 1. "exact": every character counts. */
export type DiffCompare = 'semantic' | 'exact';

/** How both sides of a column write decimals. */
export type MarksOf = (column: MatchedColumn, place: number) => DecimalMarks;

export const modeOf = (compare: DiffCompare): CompareMode => (compare === 'exact' ? 'exact' : 'numeric');

/** The places in `matched` of the cells that differ. A cell that a row hasn't is an empty one. */
export function compareRowCells(
  rowA: readonly string[],
  rowB: readonly string[],
  matched: readonly MatchedColumn[],
  compare: DiffCompare,
  marksOf: MarksOf,
): number[] {
  const mode = modeOf(compare);
  return matched.flatMap((column, place) => {
    const [a, b] = [rowA[column.aCol] ?? '', rowB[column.bCol] ?? ''];
    const areEqual = (marks?: DecimalMarks) => equalUnder(mode, a, b, null, marks);
    if (a === b || (!a.includes(',') && !b.includes(','))) return areEqual() ? [] : place;
    // What the commas mean only the whole columns tell, and few cells depend on it.
    return ALL_MARKS.some(areEqual) && areEqual(marksOf(column, place)) ? [] : place;
  });
}

const ALL_MARKS: readonly DecimalMarks[] = [
  ['.', '.'],
  [',', ','],
  ['.', ','],
  [',', '.'],
];

/** The cells of a line as the file has it. */
export function cellsOfLine(line: string, delim: string): string[] {
  return splitRow(withoutReturns(line), delim);
}
