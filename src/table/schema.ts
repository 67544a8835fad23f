/** From the text of a delimited table to its delimiter, header and rows. A person's own setting always wins. */

import { isBlankRow, splitRow } from './cells.ts';
import { detectDelimiter } from './delimiter.ts';
import { type HeaderDepth, inferHeaderDepth, ROWS_LOOKED_AT } from './header-depth.ts';
import { type HeaderRow, headerRowsOf } from './header-rows.ts';
import { firstRecordsOf, type TableRecord } from './records.ts';
import { type NamesBelowTitle, namesBelowRuledTitle } from './ruled-title.ts';
import { nameRowOf } from './titles.ts';

/** The largest file that is read whole, and so shown as a table. */
export const MAX_TABLE_BYTES = 8 * 1024 * 1024;
/** As many as spreadsheets have. What has more is text with many commas. */
const MAX_TABLE_COLUMNS = 16_384;

/** What a person may set for one file. */
export interface SchemaOverride {
  readonly delim?: string | null;
  readonly headerRows?: number | null;
  /** Null: the file has no row of types. Absent: look for one. */
  readonly typeRow?: number | null;
}

export interface TableSchema {
  readonly delim: string;
  /** The first row of data. */
  readonly headerDepth: number;
  readonly headerConfidence: number;
  readonly headerReason: string;
  readonly header: readonly HeaderRow[];
  /** The line at which the names of the columns begin. Titles may stand above. */
  readonly nameRowIndex: number;
  readonly names: readonly string[];
  readonly declaredTypes: readonly string[];
  readonly typeRowIndex: number | null;
  /** Every line, blank ones included. */
  readonly rows: readonly (readonly string[])[];
  /** The rows of data, without blank ones. */
  readonly dataRows: readonly (readonly string[])[];
}

const TYPE_WORD =
  /^(int|string|float|bool|boolean|long|uint|byte|ushort|short|double|curve|uuid\d*|vector[23]|arr?ey|array<.*>|dic<.*>|\(.*\)\[\]|.*\[\d*\])$/i;

function isTypeRow(cells: readonly string[]): boolean {
  const filled = cells.map((cell) => cell.trim()).filter((cell) => cell !== '');
  return filled.filter((cell) => TYPE_WORD.test(cell)).length > filled.length / 2;
}

/** The lines are no table, and the message tells a person why. */
export class TooManyColumns extends Error {
  constructor() {
    super(`表格最多 ${MAX_TABLE_COLUMNS} 列，这个文件更多`);
  }
}

/** Lines come without their ends. */
export function schemaOfLines(lines: readonly string[], override: SchemaOverride = {}): TableSchema {
  const belowTitle = namesBelowRuledTitle(lines, override.delim);
  const delim = override.delim || (belowTitle?.delim ?? detectDelimiter(lines));
  const rows = lines.map((line) => splitRow(line, delim));
  if (rows.some(({ length }) => length > MAX_TABLE_COLUMNS)) throw new TooManyColumns();
  const { depth, confidence, reason, records } = findHeader(lines, delim, belowTitle, override.headerRows);
  const above = records.filter(({ line }) => line < depth);
  // Who counts rows instead of lines would cut a name in two, and make data of its second half.
  const headerDepth = Math.max(depth, above.at(-1)?.end ?? 0);
  const header = headerRowsOf(above, lines, delim);
  const found = header.find(({ cells }) => isTypeRow(cells));
  const typeRowIndex = override.typeRow === undefined ? (found?.line ?? null) : override.typeRow;

  const trimmed = (cells: readonly string[]) => cells.map((cell) => cell.trim());
  const nameRow = nameRowOf(header, typeRowIndex) ?? { line: 0, cells: rows[0] ?? [] };
  const names = trimmed(nameRow.cells);
  const types = typeRowIndex === null ? undefined : rows[typeRowIndex];
  return {
    delim,
    headerDepth,
    headerConfidence: confidence,
    headerReason: reason,
    header,
    nameRowIndex: nameRow.line,
    names,
    declaredTypes: types ? trimmed(types) : names.map(() => ''),
    typeRowIndex,
    rows,
    dataRows: rows.slice(headerDepth).filter((cells) => !isBlankRow(cells)),
  };
}

/** `records`: the first ones, from the line on at which the table begins. */
function findHeader(
  lines: readonly string[],
  delim: string,
  belowTitle: NamesBelowTitle | null,
  headerRows: number | null = null,
): HeaderDepth & { readonly records: readonly TableRecord[] } {
  const isBelowTitle = belowTitle !== null && (headerRows === null || headerRows > belowTitle.line);
  const from = isBelowTitle ? belowTitle.line : 0;
  const records = firstRecordsOf(lines, delim, Math.max(ROWS_LOOKED_AT, headerRows ?? 0), from);
  if (headerRows !== null) return { records, depth: headerRows, confidence: 1, reason: '档案指定' };
  if (!isBelowTitle) return { records, ...inferHeaderDepth(records) };
  return { records, depth: records[0]!.end, confidence: 1, reason: `第 ${from} 行是标题，列名在它下面` };
}

/** Names for the columns of a table without a header. */
export function syntheticColumnNames(count: number): string[] {
  return Array.from({ length: Math.max(0, Math.floor(count) || 0) }, (_, col) => `#${col + 1}`);
}

/** The names by which columns are shown and known: those of the header, or numbers where there is none. */
export function shownNames({
  headerDepth,
  names,
  rows,
}: Pick<TableSchema, 'headerDepth' | 'names' | 'rows'>): readonly string[] {
  if (headerDepth > 0) return names;
  return syntheticColumnNames(rows.reduce((most, row) => Math.max(most, row.length), 0));
}

/** The cells of the rows that reach that far, as they stand. */
export function columnValues({ dataRows }: Pick<TableSchema, 'dataRows'>, col: number): string[] {
  return dataRows.flatMap((cells) => cells[col] ?? []);
}
