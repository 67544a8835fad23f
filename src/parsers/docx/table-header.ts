/** The names that the first row of a Word document's table has for its columns, if that row is a header. */

import { textUnits } from '../../core/diff/long-lines.ts';

/** Letters, of which a Chinese character takes the room of two. A longer text tells something. */
const LONGEST_NAME = 80;

/** Below it a dash would read as the number 一. */
const ROW_NUMBER = /^序\s*号$/;

export class TableHeader {
  /** Of the cells with a name, by the column in which they begin: the one in which the next cell does. */
  readonly #names = new Map<number, number>();
  #texts = 0;
  #hasSentence = false;
  /** How many columns the row has. */
  columns = 0;

  /** The first text of a cell. */
  take(text: string, from: number, to: number): void {
    this.#texts += 1;
    const isLong = textUnits(text, LONGEST_NAME) > LONGEST_NAME;
    if (isLong || /[。！？，,；;]$/.test(text)) this.#hasSentence = true;
    // A label before what somebody fills in, a number or a mere sign names no column.
    if (/\p{L}/u.test(text) && !/[:：]$/.test(text) && !ROW_NUMBER.test(text)) this.#names.set(from, to);
  }

  /** Whether it has a name for a cell of another row, which is as wide. */
  names(from: number, to: number, row: number): boolean {
    // A title stands alone, and in plays and letters the first row has sentences.
    const isHeader = this.#texts > 1 && !this.#hasSentence;
    // Where some columns have no text of their own, the second row goes on with the header.
    const isOver = row > 2 || this.#texts === this.columns;
    return isHeader && isOver && this.#names.get(from) === to;
  }
}
