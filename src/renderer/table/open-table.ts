/** The table that the window shows, as one record: what was found in the file, and what a person has changed in it. */

import type { ReferenceFound, ShownTable } from '../../bridge/families/table.ts';
import type { FileStamp } from '../../core/app/file-version.ts';
import { createEdits, type TableEdits } from '../../table/edits.ts';
import { columnName } from '../../table/settled-columns.ts';
import { visualWidth } from '../../table/text-width.ts';
import { COL_MAX_WIDTH, COL_MIN_WIDTH, type ColumnWindow } from '../../table/widths.ts';
import type { TextFile } from '../shell/open-file.ts';

/** Which columns the page holds; it depends on the view. */
export interface DrawnColumns {
  /** So many at the left stay in sight. */
  readonly frozen: number;
  /** The other columns that are drawn; null for all. */
  readonly window: ColumnWindow | null;
}

export interface OpenTable {
  readonly file: TextFile;
  description: ShownTable;
  /** The state of the file that was described, and after a save that of the file that was written. */
  stamp: FileStamp | null;
  /** In characters; a person may change them. */
  widths: number[];
  drawn: DrawnColumns;
  readonly edits: TableEdits;
  /** Columns that refer to another table, from the last scan of the folder. */
  references: ReadonlyMap<string, ReferenceFound>;
}

export function createOpenTable(
  file: TextFile,
  description: ShownTable,
  stamp: FileStamp | null,
  edits = createEdits(description.delim),
): OpenTable {
  return {
    file,
    description,
    stamp,
    widths: [...description.widths],
    drawn: { frozen: 0, window: null },
    edits,
    references: new Map(),
  };
}

/** As many columns as the widest line has, of which the header may name but a few. */
export const columnCount = ({ description }: OpenTable) => description.widths.length;

/** What a column is known by, in references and mostly in the profile. */
export const columnKey = ({ description }: OpenTable, col: number) =>
  columnName(description.names[col] ?? '', col);

/** Under which the profile keeps what a person settles about it. */
export const settledKey = (table: OpenTable, col: number) =>
  table.description.columns[col]?.key ?? columnKey(table, col);

/** What a person calls it. */
export const columnLabel = ({ description }: OpenTable, col: number) =>
  description.names[col] || `第 ${col + 1} 列`;

/** Commas are decimal ones only where the column's numbers have such. */
export const decimalMarkIn = ({ description }: OpenTable, col: number) =>
  description.decimalMarks[col] ?? '.';

export const specOf = ({ description }: OpenTable, col: number) => description.columns[col]?.spec ?? null;

/** The table's folder, with the separator at its end. */
export const folderOf = ({ file: { path } }: OpenTable) => path.slice(0, path.search(/[^/\\]*$/));

export const isHeaderLine = ({ description }: OpenTable, line: number | null) =>
  line !== null && line < description.headerDepth;

/** The columns that are to stay in sight: without a key column none, rather than a guess. */
export function freezeCount(table: OpenTable): number {
  const { freezeCols, keyColumn } = table.description;
  return freezeCols === null ? keyColumn + 1 : Math.max(0, Math.min(freezeCols, columnCount(table)));
}

/** What questions about the table's rows take along: values count as they show. */
export const changedLines = ({ edits: { pending } }: OpenTable) =>
  pending.size > 0 ? [...pending].map(([row, line]) => ({ row, line })) : undefined;

export const widthOf = ({ widths }: OpenTable, col: number) => widths[col] ?? COL_MIN_WIDTH;

/** To the nearest whole character. A person's width has no upper limit. Answers whether it has changed. */
export function setColumnWidth(table: OpenTable, col: number, width: number): boolean {
  const wanted = Math.max(COL_MIN_WIDTH, Math.round(width));
  if (wanted === table.widths[col]) return false;
  table.widths[col] = wanted;
  return true;
}

/** Makes room for a new value, within the usual limit. */
export function growColumn(table: OpenTable, col: number, text: string): boolean {
  const wanted = Math.min(COL_MAX_WIDTH, visualWidth(text));
  return wanted > widthOf(table, col) && setColumnWidth(table, col, wanted);
}
