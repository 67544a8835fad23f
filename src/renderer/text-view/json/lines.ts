/** What the rows of both kinds of formatted JSON offer beyond those of other structural modes. */

import type { WindowAnchor } from '../../../core/json/window.ts';
import type { StructuredLines } from '../seams.ts';
import type { ScreenRow } from '../state.ts';

/** A line of the file, and lines into what it was expanded to: the same place in every mode. */
export type Place = WindowAnchor;

export interface JsonLines extends StructuredLines {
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
