/**
 * What the text view knows: one plain record, written by the modules beside it and read by all of them. Four
 * numberings meet here, each with a type of its own, so that a number of one is not taken for one of another.
 */

import type { QuerySpec } from '../../core/text/query.ts';
import type { SwitchableMode } from '../../core/view/modes.ts';
import type { OptionSet } from '../../core/view/registry.ts';
import type { Matcher } from './matcher.ts';

declare const numbering: unique symbol;
type Numbered<Name extends string> = number & { readonly [numbering]?: Name };

/** A line of the file on disk. Whatever is stored or sent about a line carries this number. */
export type FileLine = Numbered<'file line'>;

/** A row of the lines that the main process serves: the matches under a filter, the sorted rows of a table. */
export type ViewRow = Numbered<'view row'>;

/** A line of formatted JSON, folded lines included. */
export type ExpandedLine = Numbered<'expanded line'>;

/** What the list scrolls and `data-line-no` carries: a view row, in JSON mode an expanded line less what is folded. */
export type ScreenRow = Numbered<'screen row'>;

/** The match that a search step stands on: one of its line's, counted from 0. */
export interface CurrentHit {
  readonly line: FileLine;
  readonly ordinal: number;
  /** Where a line has several rows, the one that the match is counted in. */
  readonly row?: ScreenRow;
}

/** A line that somebody went to, or the end of the text. It holds while the list's `moves` is the same number. */
export interface SoughtPlace {
  readonly line: FileLine | 'end';
  readonly moves: number;
}

export interface TextState {
  /** Of the file last opened; stays when the window shows something else. */
  path: string | null;
  /** Size of the file. */
  bytes: number;
  /** Lines of the file itself, also while a filter shows fewer; an estimate until `exactLines`. */
  sourceLines: number;
  exactLines: boolean;

  options: OptionSet;
  /** Base size in px; a serif face is drawn larger. Kept from file to file, as the theme is. */
  fontSize: number;
  themeId: string;
  lineHeight: number;

  viewMode: SwitchableMode;
  /** Null when nobody went to a certain line, or the rows are others since. */
  sought: SoughtPlace | null;
  /** A filter, or a table's sort or column filter: view rows are no file lines. */
  filterActive: boolean;
  /** A table's sort or column filter: its header lines are no rows. */
  reordered: boolean;

  highlight: QuerySpec | null;
  /** Marks the highlight on the rows; null without one, or with one that can't be understood. */
  matcher: Matcher | null;
  current: CurrentHit | null;

  /** Unsaved edits, as whole lines; laid over the text wherever it is shown or copied. */
  pending: Pick<ReadonlyMap<FileLine, string>, 'get'> | null;
  /** Edited, unsaved cells of a table: by line, whether a column is one. */
  dirty: ReadonlyMap<FileLine, { has(column: number): boolean }>;

  /** Raised by every open and change of content: an answer that waited across one is void. */
  generation: number;
  /** Raised whenever a line may show another text than before: whoever draws lines paints anew. */
  textVersion: number;
}

export function createTextState(options: OptionSet, lineHeight: number): TextState {
  return {
    path: null,
    bytes: 0,
    sourceLines: 0,
    exactLines: false,
    options,
    fontSize: 13,
    themeId: 'sepia',
    lineHeight,
    viewMode: 'plain',
    sought: null,
    filterActive: false,
    reordered: false,
    highlight: null,
    matcher: null,
    current: null,
    pending: null,
    dirty: new Map(),
    generation: 0,
    textVersion: 0,
  };
}
