/** Titles and lines of settings above a table. They name no columns: the names are still to come below them. */

import { isBlankRow } from './cells.ts';
import type { HeaderRow } from './header-rows.ts';

type Row = readonly string[];

export const filledIn = (row: Row) => row.filter((cell) => cell.trim() !== '').length;

/** Titles say something in half of the columns at most, and in some more where they tell a unit. */
export const areTitles = (rows: readonly Row[], columns: number): boolean =>
  rows.every((row) => filledIn(row) <= columns / 2 || (tellsUnit(row) && filledIn(row) < columns));

/**
 * The row of a header that names the columns: the first one below the titles. Names of groups of columns say as little as a
 * title does, but are no titles. 「编制单位：某公司,,2023年,单位：元」 says as much as names do, which stand below it; where none do,
 * 「单位：亿元,2019年,2020年」 has them.
 */
export function nameRowOf(header: readonly HeaderRow[], typeRowIndex: number | null): HeaderRow | undefined {
  const named = header.map(({ line, cells }) => (line === typeRowIndex ? 0 : filledIn(cells)));
  const most = named.reduce((most, count) => Math.max(most, count), 0);
  const hasNamesBelow = (at: number) =>
    named.some((count, below) => below > at && count >= named[at]! && header[below]!.cells[0]!.trim() !== '');
  const found = named.findIndex(
    (count, at) => count > most / 2 && !(tellsUnit(header[at]!.cells) && hasNamesBelow(at)),
  );
  const above = header.slice(0, Math.max(0, found)).map(({ cells }) => cells);
  const nearest = above.slice(above.findLastIndex(isBlankRow) + 1);
  return header[nearest.every((row) => isTitle(row, most)) ? above.length : 0];
}

/** 「（单位：万元）」, 「编制单位：…」, "Unit: kg". No group of columns is called so. */
const UNIT = /^[（(【[]?\s*(?:\p{Script=Han}{0,4}单位|units?)\s*[:：]/iu;
export const tellsUnit = (row: Row) => row.some((cell) => UNIT.test(cell.trim()));

/**
 * Groups stand over their columns. A title stands in the first one, or in a line that ends long before the table does, and the
 * unit of all its numbers mostly in the last one: anywhere else it is known by its words.
 */
const isTitle = (row: Row, columns: number) =>
  filledIn(row.slice(1)) === 0 ||
  filledIn(row.slice(0, -1)) === 0 ||
  row.length <= columns / 2 ||
  tellsUnit(row);
