/** A row of a table while it is read: which texts begin its cells, and which cells without any stand before them. */

import type { EmptyCell } from '../core/book/document.ts';

/** What stands before the first text of a cell. */
export interface CellStart {
  /** Other cells of the row have text before it in the line. */
  readonly isFurther: boolean;
  readonly emptyCells: readonly Pick<EmptyCell, 'hasDash'>[];
}

export class TableRow {
  #hasText = false;
  #isInLine = false;
  /** Of the cell that is read: whether it would show a dash. Null once it has text, and outside of all cells. */
  #empty: Pick<EmptyCell, 'hasDash'> | null = null;
  /** Those since the last text. */
  #emptyCells: Pick<EmptyCell, 'hasDash'>[] = [];

  get hasText(): boolean {
    return this.#hasText;
  }

  beginCell(): void {
    if (this.#empty) this.#emptyCells.push(this.#empty);
    this.#empty = { hasDash: true };
  }

  /** The cell has something that isn't shown here: without text it is left blank. */
  fillCell(): void {
    if (this.#empty) this.#empty = { hasDash: false };
  }

  /** Null for a text that goes on in its cell. */
  beginText(): CellStart | null {
    const isFirst = this.#empty !== null;
    const start = { isFurther: this.#isInLine, emptyCells: this.#emptyCells };
    this.#hasText = true;
    this.#isInLine = true;
    this.#empty = null;
    if (isFirst) this.#emptyCells = [];
    return isFirst ? start : null;
  }

  /** The cell has a table with text, whose rows are lines: the next cell would look like one of the last row. */
  takeTable(): void {
    this.beginText();
    this.#isInLine = false;
  }
}
