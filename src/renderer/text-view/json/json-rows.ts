/** The rows of formatted JSON, in the place of the lines that they were made from. */

import type { WindowAnchor } from '../../../core/json/window.ts';
import type { ScreenRow } from '../numberings.ts';
import type { ServedLines } from '../served-lines.ts';
import type { FormattedRows, ShownRows } from '../shown-rows.ts';

/** A line of the file, and lines into what it was expanded to: the same place in every mode. */
export type Place = WindowAnchor;

/** One JSON text, or many. Its folds and the parts of it that are known change, which gives its rows other numbers. */
export interface JsonLines extends FormattedRows, Pick<ShownRows, 'fetch' | 'lineOf' | 'rowOf'> {
  placeAt(row: ScreenRow): Place;
  rowAt(place: Place): ScreenRow;
  readonly total: number;
  /** Only where the nesting of the whole text is known. */
  readonly folds: JsonFolds | null;
}

/** Each returns whether anything has changed. */
export interface JsonFolds {
  toggle(row: ScreenRow): boolean;
  expandAll(): boolean;
  collapseToTopLevel(): boolean;
}

/** `lines` stay at hand for the way back: a single one may have taken seconds to read. */
export function jsonRows(lines: ServedLines, json: JsonLines): ShownRows {
  return {
    mode: 'json',
    lines,
    chosen: null,
    formatted: json,
    fetch: json.fetch,
    lineOf: json.lineOf,
    rowOf: json.rowOf,
    textOf: () => null,
  };
}
