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
  /** It stands behind a text of its row, or below the name of its column. */
  isMissed: boolean;
  /** Word has a number there, which isn't shown here. */
  isCounted: boolean;
  /** It goes on from another one, or has something that isn't shown here. */
  isTaken: boolean;
}

/** To be asked once the table was read. */
export const emptyCellAt = (at: number, { table, isMissed, isCounted, isTaken }: BlankCell): EmptyCell => ({
  at,
  hasDash: isMissed && !isCounted && !isTaken && table.hasDashes,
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
    // Letters and plays begin their lines with such cells, and nobody misses anything there.
    this.#blank = { table: this.table, isMissed: this.#texts > 0, isCounted: false, isTaken: false };
  }

  fillCell(): void {
    if (this.#blank) this.#blank.isTaken = true;
  }

  countCell(): void {
    if (this.#blank) this.#blank.isCounted = true;
  }

  missCell(): void {
    if (this.#blank) this.#blank.isMissed = true;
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
