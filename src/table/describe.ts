/** One table as its window needs it: header, widths, and how the cells of each column are read. Never the cells themselves. */

import type { ColumnAnalysis, SpecCandidate, Verdict } from './cell-structures.ts';
import { analyseValues, isRight, MAX_SAMPLE_PER_COLUMN } from './column-type.ts';
import { fileSettings, isSettled, type TableFile } from './folder.ts';
import { type ColumnSpec, parseBy } from './grammar.ts';
import { type DecimalMark, decimalMarkOf, numbersOf } from './numbers.ts';
import type { CsvProfile } from './profile.ts';
import { detectKeyColumn } from './references.ts';
import { columnValues, shownNames, type TableSchema } from './schema.ts';
import { columnName, type SettledColumn, settledColumns } from './settled-columns.ts';
import { computeColumnWidths } from './widths.ts';

export interface ColumnDescription {
  readonly name: string;
  /** Under which the profile keeps what is settled about the column; absent where that is its name. */
  readonly key?: string;
  readonly declaredType: string;
  /** Null for a column without values, and for one that a person wants as it stands. */
  readonly spec: ColumnSpec | null;
  /** "confirmed": from the profile. */
  readonly verdict?: Verdict | 'confirmed';
  /** A person has settled the spec. */
  readonly confirmed?: boolean;
  /** The likeliest structures; none where the profile names one. */
  readonly candidates?: readonly Pick<SpecCandidate, 'name' | 'spec' | 'disc' | 'shape'>[];
}

export interface TableDescription
  extends Pick<TableFile, 'file' | 'encoding' | 'encodingConfidence'>,
    Pick<
      TableSchema,
      | 'delim'
      | 'headerDepth'
      | 'headerConfidence'
      | 'headerReason'
      | 'nameRowIndex'
      | 'typeRowIndex'
      | 'declaredTypes'
    > {
  /** As in the header; numbers for a table without one. */
  readonly names: readonly string[];
  /** In character cells, for as many columns as the widest line has. They hold wherever the table is scrolled. */
  readonly widths: readonly number[];
  /** The decimal marks of the columns of numbers, which stand flush right; null for all others. */
  readonly decimalMarks: readonly (DecimalMark | null)[];
  /** −1 when no column names the rows. */
  readonly keyColumn: number;
  /** Null: up to the key column. */
  readonly freezeCols: number | null;
  /**
   * What the frozen header shows, by the lines of the file: one that only goes on with the names above it, or tells about the
   * account of a bill, has no cells. Never empty, though the file may have no header line.
   */
  readonly headerRows: readonly (readonly string[])[];
  readonly columns: readonly ColumnDescription[];
  readonly hasProfile: boolean;
}

const MOST_CANDIDATES = 8;

export function describeTable(
  { file, encoding, encodingConfidence, schema }: TableFile,
  profile: CsvProfile,
  rel: string,
): TableDescription {
  const { delim, headerDepth, headerConfidence, headerReason, nameRowIndex, typeRowIndex } = schema;
  const { declaredTypes, header } = schema;
  const names = shownNames(schema);
  const allNames = namesOfAll(schema);
  const { keyColumn, freezeCols } = fileSettings(profile, rel);
  const widths = computeColumnWidths({ names: allNames, dataRows: schema.dataRows });
  const texts = textsByColumn(schema, widths.length);
  const headerRows: (readonly string[])[] = Array.from({ length: headerDepth }, () => []);
  for (const { line, cells } of headerDepth === 0 ? [{ line: 0, cells: names }] : header) {
    headerRows[line] = widths.map((_, col) => cells[col] ?? '');
  }
  return {
    file,
    encoding,
    encodingConfidence,
    delim,
    headerDepth,
    headerConfidence,
    headerReason,
    nameRowIndex,
    typeRowIndex,
    names,
    declaredTypes,
    widths,
    decimalMarks: texts.map((texts) => markOfNumbers(delim, texts)),
    keyColumn: detectKeyColumn({ names }, schema.dataRows, keyColumn),
    freezeCols: freezeCols ?? null,
    headerRows,
    columns: settledColumns(profile, rel, schema, allNames).map((settled, col) => {
      const name = columnName(allNames[col]!, col);
      const declaredType = declaredTypes[col] ?? '';
      const { key } = settled;
      return {
        ...{ name, declaredType, ...(key !== name && { key }) },
        ...shapeOfColumn(settled, texts[col]!, delim),
      };
    }),
    hasProfile: Object.keys(profile.columns).length + Object.keys(profile.files).length > 0,
  };
}

/** The names may end before the table does: what stands behind them are columns as well. */
function namesOfAll(schema: TableSchema): readonly string[] {
  const names = shownNames(schema);
  const count = schema.rows.reduce((most, row) => Math.max(most, row.length), names.length);
  return Array.from({ length: count }, (_, col) => names[col] ?? '');
}

interface ColumnTexts {
  /** The first that are not blank. */
  readonly sample: readonly string[];
  /** All that are more than digits and so can tell how numbers are written. */
  readonly telling: readonly string[];
}

/** In one pass: a line may name thousands of columns that none of a million rows has. */
function textsByColumn({ dataRows }: TableSchema, count: number): readonly ColumnTexts[] {
  const columns = Array.from({ length: count }, () => ({ sample: [] as string[], telling: [] as string[] }));
  for (const cells of dataRows) {
    for (let col = 0; col < cells.length; col++) {
      const text = cells[col]!;
      const { sample, telling } = columns[col]!;
      if (sample.length < MAX_SAMPLE_PER_COLUMN && text.trim() !== '') sample.push(text);
      if (/[.,e]/i.test(text)) telling.push(text);
    }
  }
  return columns;
}

function markOfNumbers(delim: string, { sample, telling }: ColumnTexts): DecimalMark | null {
  const mark = decimalMarkOf(telling, delim);
  return numbersOf(sample, mark) && mark;
}

function shapeOfColumn(
  settled: SettledColumn,
  { sample, telling }: ColumnTexts,
  delim: string,
): Omit<ColumnDescription, 'name' | 'key' | 'declaredType'> {
  if (settled.negated || sample.length === 0) return { spec: null };
  const confirmed = isSettled(settled);
  if (settled.spec) return { spec: settled.spec, verdict: 'confirmed', confirmed, candidates: [] };
  const { defaultSpec: spec, verdict, recommended } = analyseValues(sample, telling, delim);
  const candidates = recommended
    .slice(0, MOST_CANDIDATES)
    .map(({ name, spec, disc, shape }) => ({ name, spec, disc, shape }));
  return { spec, verdict, confirmed, candidates };
}

// The menu of one column

export interface CandidatePreview {
  readonly raw: string;
  readonly ok: boolean;
  readonly out: unknown;
}

export interface CandidateItem
  extends Pick<SpecCandidate, 'name' | 'spec' | 'disc' | 'shape' | 'fit' | 'passed'> {
  readonly preview: readonly CandidatePreview[];
  /** How many cells with text the spec can't read: what it costs to choose it. */
  readonly failCount: number;
  readonly total: number;
}

export interface CandidateMenu extends Pick<ColumnAnalysis, 'verdict' | 'ambiguity'> {
  readonly column: string;
  readonly recommended: readonly CandidateItem[];
  readonly compatible: readonly CandidateItem[];
  readonly all: readonly CandidateItem[];
}

const MOST_COMPATIBLE = 40;
const MOST_OF_ALL = 60;
const PREVIEWS = 3;

/** Every choice that there is, whatever the profile says. Fails with a sentence. */
export function candidateMenu(schema: TableSchema, column: string): CandidateMenu {
  const col = namesOfAll(schema).findIndex((name, at) => columnName(name, at) === column);
  if (col < 0) throw new Error(`没有这一列：${column}`);
  const values = columnValues(schema, col).filter((text) => text.trim() !== '');
  if (values.length === 0) throw new Error('这一列没有数据，无从推断');
  const { recommended, compatible, all, verdict, ambiguity } = analyseValues(
    values.slice(0, MAX_SAMPLE_PER_COLUMN),
    values,
    schema.delim,
  );
  const items = new Map<string, CandidateItem>();
  const itemOf = ({ name, spec, disc, shape, fit, passed }: SpecCandidate): CandidateItem => {
    const known = items.get(name);
    if (known) return known;
    const item = {
      ...{ name, spec, disc, shape, fit, passed },
      preview: values.slice(0, PREVIEWS).map((raw) => {
        const parsed = parseBy(spec, raw);
        return { raw, ok: parsed.ok, out: parsed.ok ? parsed.v : null };
      }),
      failCount: values.filter((value) => !isRight(spec, value)).length,
      total: values.length,
    };
    items.set(name, item);
    return item;
  };
  return {
    column,
    recommended: recommended.map(itemOf),
    compatible: compatible.slice(0, MOST_COMPATIBLE).map(itemOf),
    all: all.slice(0, MOST_OF_ALL).map(itemOf),
    verdict,
    ambiguity,
  };
}
