/**
 * What the lines on a screen were read from. Both records are replaced as a whole and compared by their `id`, so "does this
 * still fit?" is one comparison wherever it is asked.
 */

import type { EncodingId } from '../text/encodings.ts';
import type { QueryLike } from '../text/query.ts';

/**
 * One file's lines, read in one encoding. The main process makes another when the lines at the path are others or are
 * read in another encoding, whoever notices it; neither growth nor a refresh that finds the same file makes one.
 */
export interface Reading {
  readonly id: number;
  readonly encoding: EncodingId;
  /** Names the lines alone: the same in every encoding. */
  readonly lines: number;
}

/** Which lines one window is served for a path, and in which order. Their number may become known later. */
export interface Rows {
  readonly id: number;
  readonly reading: Reading;
  /** Null: not filtered by a text. */
  readonly query: QueryLike | null;
  /** Null: as in the file. */
  readonly sort: { readonly col: number; readonly dir: 'asc' | 'desc' } | null;
  /** The columns of which only some values are kept, and these. */
  readonly filters: readonly { readonly col: number; readonly keep: readonly string[] }[];
}

/** Whether all lines are shown, as they stand in the file. */
export function areAllLines({ query, sort, filters }: Rows): boolean {
  return query === null && sort === null && filters.length === 0;
}

/** Whether each row of both is the same line, though its text may be read anew. */
export const areSameLines = (one: Rows, other: Rows): boolean =>
  one.reading.lines === other.reading.lines && areAllLines(one) && areAllLines(other);

/** What a question or a change names, so that nothing is answered from, or written over, other lines. */
export interface RowsName {
  readonly reading: number;
  readonly rows: number;
}

export function nameOf({ id, reading }: Rows): RowsName {
  return { reading: reading.id, rows: id };
}
