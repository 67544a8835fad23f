/** What the rows in force say of a table's order. It is kept nowhere else: marks, bar and sentences are made of it. */

import type { Rows } from '../../core/app/reading.ts';
import { describeFilters } from '../../table/facet.ts';
import { columnLabel, type OpenTable } from './open-table.ts';

const DIRECTIONS = { asc: '升序', desc: '降序' } as const;

export const isReordered = (rows: Rows | null): rows is Rows =>
  rows !== null && (rows.sort !== null || rows.filters.length > 0);

export const keptValues = (rows: Rows | null, col: number) =>
  rows?.filters.find((filter) => filter.col === col)?.keep ?? null;

/** "" without a filter. */
export function filterText(table: OpenTable, rows: Rows | null): string {
  const filters = rows?.filters ?? [];
  return describeFilters(
    filters.map(({ col, keep }) => ({ name: columnLabel(table, col), keep: new Set(keep) })),
  );
}

/** The column and the direction; null for the order of the file. */
export function sortText(table: OpenTable, rows: Rows | null) {
  const sort = rows?.sort;
  return sort ? { name: columnLabel(table, sort.col), direction: DIRECTIONS[sort.dir] } : null;
}
