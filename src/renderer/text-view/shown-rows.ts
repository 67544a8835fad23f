/**
 * What the rows on the screen are, as one value: which lines they show, and how these are read. A filter, a table's order, a
 * mode or a fold makes another one, which takes the place of the last as a whole (`TextSurface.show`). Whoever has waited
 * asks one thing: are these still the rows? How many there are stands beside it, and may become known later.
 */

import type { SwitchableMode } from '../../core/view/modes.ts';
import type { ExpandedLine, FileLine, ScreenRow } from './numberings.ts';
import type { Lines, ServedLines } from './served-lines.ts';

export interface ShownRows {
  readonly mode: SwitchableMode;
  /** What they are made from. */
  readonly lines: ServedLines;
  /** What has chosen them: a text, or a table's order and the values of its columns; null for all lines as in the file. */
  readonly chosen: 'filtered' | 'sorted' | null;
  readonly formatted: FormattedRows | null;
  /** The one source of everything that draws lines. Never async: an answer at hand must show in this very frame. */
  fetch(start: ScreenRow, count: number): Lines;
  /** Null when it isn't known: a guess would save positions and edits to another line. */
  lineOf(row: ScreenRow): FileLine | null;
  /** The first row of the line; −1 when a filter hides it, or hasn't shown it yet. */
  rowOf(line: FileLine): ScreenRow;
  /** What the screen shows of the line of a row, unsaved edits included; null unless all of it is at hand. */
  textOf(row: ScreenRow): string | null;
}

/** Rows that say more than a line's text, and stand for other stretches of it. */
export interface FormattedRows {
  /** The row that shows a character of a file line, where that is known. */
  rowOfCharacter?(line: FileLine, offset: number): ScreenRow;
  /** The file has so many lines now. Without it, what was appended shows only in the next rows. */
  grow?(lines: number): void;
  /** What the line-number cell counts. */
  numberOf(row: ScreenRow): ExpandedLine;
  /** Fills the body and dresses the row; returns the cell that stands between line number and body. */
  draw(row: RowDraft): HTMLElement;
}

export interface RowDraft {
  readonly element: HTMLElement;
  readonly body: HTMLElement;
  readonly text: string;
  readonly row: ScreenRow;
  /** Appends the piece of the text that begins at `from`, with its search marks. */
  readonly append: (parent: Node, piece: string, from: number) => void;
}
