/** The different values of a column with their numbers, and the rows that are left when only some values are kept. */

import type { DecimalMark } from './numbers.ts';
import { sortRows } from './sort.ts';

/** Stands for an empty cell. No cell is equal to it: a cell never holds a line feed. */
export const EMPTY_KEY = '\n<empty>\n';
/** Beyond so many values a person searches for one instead of looking it up in a list. */
const FACET_MAX_VALUES = 200;

export interface FacetValue {
  readonly value: string;
  readonly count: number;
}

export interface ColumnFacet {
  /** The most frequent first, equally frequent ones as a sorted column has them, the empty one last. */
  readonly values: readonly FacetValue[];
  readonly total: number;
  readonly empty: number;
  readonly tooMany: boolean;
}

/** The form in which cells are compared with the values to keep. */
export const facetKey = (cell: string) => cell.trim() || EMPTY_KEY;

export function buildFacet(keys: Iterable<string>, mark?: DecimalMark): ColumnFacet {
  const counts = new Map<string, number>();
  let total = 0;
  for (const key of keys) {
    const value = facetKey(key);
    counts.set(value, (counts.get(value) ?? 0) + 1);
    total++;
  }
  const empty = counts.get(EMPTY_KEY) ?? 0;
  counts.delete(EMPTY_KEY);
  const texts = [...counts.keys()];
  const order = sortRows(Uint32Array.from(texts.keys()), texts, 'asc', mark);
  const values = Array.from(order, (at) => ({ value: texts[at]!, count: counts.get(texts[at]!)! })).sort(
    (a, b) => b.count - a.count,
  );
  return {
    values: empty > 0 ? [...values, { value: EMPTY_KEY, count: empty }] : values,
    total,
    empty,
    tooMany: values.length > FACET_MAX_VALUES,
  };
}

/** The text of each row in one column, and the values of which one must stand there. */
export interface ColumnFilter {
  readonly keys: readonly string[];
  readonly keep: ReadonlySet<string>;
}

/** The positions of the rows that pass every filter, in their order. */
export function positionsKept(count: number, filters: readonly ColumnFilter[]): Uint32Array {
  const kept = new Uint32Array(count);
  let length = 0;
  for (let at = 0; at < count; at++) {
    if (filters.every(({ keys, keep }) => keep.has(facetKey(keys[at]!)))) kept[length++] = at;
  }
  return kept.subarray(0, length);
}

/** The filters in words; "" without filters. */
export function describeFilters(
  filters: readonly { readonly name: string; readonly keep: ReadonlySet<string> }[],
): string {
  return filters
    .map(({ name, keep }) =>
      keep.size > 2 ? `${name}（${keep.size} 个值）` : `${name}=${[...keep].map(wordOf).join('/')}`,
    )
    .join(' 且 ');
}

export const wordOf = (value: string) => (value === EMPTY_KEY ? '(空)' : value);

export function searchFacetValues(
  values: readonly FacetValue[],
  query: string,
  limit = 200,
): { readonly shown: readonly FacetValue[]; readonly matched: number } {
  const wanted = query.trim().toLowerCase();
  const matching = values.filter(({ value }) =>
    (value === EMPTY_KEY ? '空 empty' : value.toLowerCase()).includes(wanted),
  );
  return { shown: matching.slice(0, limit), matched: matching.length };
}
