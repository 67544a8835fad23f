/** A table of a Word document while it is read. Letters, forms and plays have some that are there for the layout alone. */

import { attrOf, type Tag } from '../markup.ts';
import { type RowTable, TableRow } from '../table-row.ts';
import { Borders, type Lines } from './borders.ts';
import type { DocxStyles } from './styles.ts';

/** So many texts side by side are no layout, though no line stands between them. */
const FEWEST_COLUMNS = 3;

export class DocxTable implements RowTable {
  readonly #borders = new Borders();
  #styleLines: Lines = {};
  /** A line was seen. Rows and cells take none away, so nothing more is asked then. */
  #hasLine = false;
  #firstRow: TableRow | null = null;
  /** The one that is read. */
  row: TableRow | null = null;

  /** `around` is the row of another table that has this one in a cell. */
  constructor(
    private readonly styles: DocxStyles,
    private readonly around: TableRow | null,
  ) {}

  take(tag: Tag): void {
    const { name, closing, attributes } = tag;
    if (!this.#hasLine) this.#borders.take(tag);
    if (name === 'w:tblstyle') {
      this.#styleLines = this.styles.get(attrOf(attributes, 'w:val') ?? '')?.lines ?? {};
    } else if (name === 'w:tr') {
      this.#hasLine ||= Object.values({ ...this.#styleLines, ...this.#borders.all }).includes(true);
      if (this.row?.texts) this.around?.takeTable();
      this.row = closing ? null : new TableRow(this);
      this.#firstRow ??= this.row;
    }
  }

  get hasDashes(): boolean {
    return this.#hasLine || (this.#firstRow?.texts ?? 0) >= FEWEST_COLUMNS;
  }
}
