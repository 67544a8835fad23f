/** The cells of a table that go on in the rows below, where the markup has nothing for them. */

import { attrOf } from '../markup.ts';

interface TallCell {
  readonly column: number;
  readonly columns: number;
  /** Below the one that is read. */
  rows: number;
}

/** No readable table has more side by side: the others take no room below. */
const MOST = 100;

export class RowSpans {
  #cells: TallCell[] = [];
  #column = 0;

  beginRow(): void {
    this.#column = 0;
    for (const cell of this.#cells) cell.rows -= 1;
    this.#cells = this.#cells.filter(({ rows }) => rows >= 0);
  }

  /** How many cells from above stand between the last one of the row and this one. */
  beginCell(attributes: string): number {
    const before = this.#cells.length;
    let passed = 0;
    for (let cell = this.#at(); cell; cell = this.#at()) {
      this.#column += cell.columns;
      passed += 1;
    }
    const columns = spanOf(attributes, 'colspan');
    const rows = spanOf(attributes, 'rowspan');
    if (rows > 1 && before < MOST) this.#cells.push({ column: this.#column, columns, rows: rows - 1 });
    this.#column += columns;
    return passed;
  }

  #at(): TallCell | undefined {
    return this.#cells.find(({ column }) => column === this.#column);
  }
}

function spanOf(attributes: string, name: string): number {
  const span = Number(attrOf(attributes, name));
  return Number.isInteger(span) && span > 0 ? span : 1;
}
