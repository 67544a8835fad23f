/** A table of a Word document while it is read. Letters, forms and plays have some that are there for the layout alone. */

import { attrOf, type Tag } from '../markup.ts';
import { type RowTable, TableRow } from '../table-row.ts';
import { Borders, type Lines } from './borders.ts';
import type { DocxStyles } from './styles.ts';
import { TableHeader } from './table-header.ts';

/** So many texts side by side are no layout, though no line stands between them. */
const FEWEST_COLUMNS = 3;

/** Word has no wider tables. */
const MOST_COLUMNS = 63;

export class DocxTable implements RowTable {
  readonly #borders = new Borders();
  #styleLines: Lines = {};
  /** A line was seen. Rows and cells take none away, so nothing more is asked then. */
  #hasLine = false;
  #firstRow: TableRow | null = null;
  /** The one that is read. */
  row: TableRow | null = null;
  /** How many have begun. */
  #rows = 0;
  /** The columns in which the cell begins that is read, and the next one. */
  #from = 0;
  #to = 0;
  readonly #header = new TableHeader();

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
      if (closing && this.#rows === 1) this.#header.columns = this.#to;
      this.row = closing ? null : new TableRow(this);
      this.#firstRow ??= this.row;
      this.#rows += closing ? 0 : 1;
      this.#to = 0;
    } else if (name === 'w:gridbefore') this.#to = columnsOf(attributes);
    else if (name === 'w:gridspan') this.#to = this.#from + columnsOf(attributes);
    else if (name === 'w:tc' && !closing) {
      this.#from = this.#to;
      this.#to += 1;
    } else if (name === 'w:tc' && this.#header.names(this.#from, this.#to, this.#rows)) this.row?.missCell();
  }

  /** The first text of a cell. */
  takeText(text: string): void {
    if (this.#rows === 1) this.#header.take(text, this.#from, this.#to);
  }

  get hasDashes(): boolean {
    return this.#hasLine || (this.#firstRow?.texts ?? 0) >= FEWEST_COLUMNS;
  }
}

const columnsOf = (attributes: string): number =>
  Math.min(MOST_COLUMNS, Math.max(0, Number(attrOf(attributes, 'w:val')) || 0));
