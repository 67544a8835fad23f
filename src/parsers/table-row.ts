/** A row of a table while it is read: which texts begin its cells, and which cells without any stand before them. */

import type { EmptyCell } from '../core/book/document.ts';

/** What stands before the first text of a cell. */
export interface CellStart {
  /** Other cells of the row have text before it in the line. */
  readonly isFurther: boolean;
  readonly emptyCells: readonly BlankCell[];
}

/** What a row asks of its table. */
export interface RowTable {
  /** An empty cell between others shows a dash. Only the end of a table may tell it. */
  readonly hasDashes: boolean;
}

/** A cell without text. */
export interface BlankCell {
  readonly table: RowTable;
  mayHaveDash: boolean;
  /** It goes on from another one, or has something that isn't shown here. */
  isTaken: boolean;
}

/** To be asked once the table was read. */
export const emptyCellAt = (at: number, { table, mayHaveDash, isTaken }: BlankCell): EmptyCell => ({
  at,
  hasDash: mayHaveDash && !isTaken && table.hasDashes,
  ...(isTaken && { isTaken }),
});

export class TableRow {
  #texts = 0;
  #isInLine = false;
  /** The cell that is read. Null once it has text, and outside of all cells. */
  #blank: BlankCell | null = null;
  /** Those since the last text. */
  #emptyCells: BlankCell[] = [];

  constructor(private readonly table: RowTable) {}

  /** How many of its cells have text. */
  get texts(): number {
    return this.#texts;
  }

  beginCell(): void {
    if (this.#blank) this.#emptyCells.push(this.#blank);
    // Nobody misses anything before the first text: letters and plays begin their lines with such cells.
    this.#blank = { table: this.table, mayHaveDash: this.#texts > 0, isTaken: false };
  }

  fillCell(): void {
    if (this.#blank) this.#blank.isTaken = true;
  }

  /** Word has a number there, which isn't shown here. */
  countCell(): void {
    if (this.#blank) this.#blank.mayHaveDash = false;
  }

  /** Null for a text that goes on in its cell. */
  beginText(): CellStart | null {
    const start = this.#blank && { isFurther: this.#isInLine, emptyCells: this.#emptyCells };
    this.#isInLine = true;
    if (!start) return null;
    this.#texts += 1;
    this.#blank = null;
    this.#emptyCells = [];
    return start;
  }

  /** The cell has a table with text, whose rows are lines: the next cell would look like one of the last row. */
  takeTable(): void {
    this.beginText();
    this.#isInLine = false;
  }
}
