/**
 * Compares two tables by their columns' names and their rows' keys: neither another order of the columns nor one of the rows
 * is a difference. The rows come in the order of B, removed ones beside their old neighbours, and above them the lines of the
 * header where these or the columns differ.
 */

import type { PassedOver } from '../../core/diff/passed-over.ts';
import type { DiffStats } from '../../core/diff/rows.ts';
import { type DiffRuns, RunWriter, statsOf } from '../../core/diff/runs.ts';
import { visualWidth } from '../text-width.ts';
import { cellsOfLine, type DiffCompare } from './cells.ts';
import { alignColumns, type ColumnAlignment } from './columns.ts';
import { ColumnMarks } from './decimal-marks.ts';
import { type TablePair, underOneHeader, withColumnsBehind } from './header.ts';
import { chooseKey, chooseKeyByName, type KeyChoice, pairByKey } from './key-column.ts';
import { type ComparedRows, RowComparison, rowTextsOf } from './row-comparison.ts';
import { type ComparedTable, dataLines } from './table.ts';

/** The share of common columns among all: tables that have less in common are better compared as text. */
const MIN_COLUMN_OVERLAP = 0.5;
/** Header rows that one side has more than the other. */
const MAX_HEADER_DEPTH_GAP = 2;

export interface TableKey {
  /** −1 for none. */
  readonly aCol: number;
  readonly bCol: number;
  readonly name: string | null;
  /** The rows were put together by it. */
  readonly reliable: boolean;
}

export interface TableComparison {
  readonly columns: ColumnAlignment;
  readonly key: TableKey;
  /** Lines are counted from the beginning of the files; blank ones have no row. Null without a key that could be used. */
  readonly runs: DiffRuns | null;
  readonly stats: DiffStats;
  /** Lines above the data, on both sides. */
  readonly depth: number;
  readonly marks: ComparedRows['marks'];
  /** What the widest key of each side takes, in character cells. */
  readonly keyWidths: readonly [a: number, b: number];
  readonly passedOver: readonly PassedOver[];
  /** The tables have little in common, or no key. */
  readonly recommend: 'text' | null;
}

export interface TableOptions {
  readonly compare: DiffCompare;
  /** Named by a person. */
  readonly keyColumnName: string | null;
  /** Too large to look for a key in the rows. */
  readonly isLarge: boolean;
  /** Row by row where there is no key: right as long as no row was put between others. */
  readonly isForced?: boolean;
}

export function compareTables(
  givenA: ComparedTable,
  givenB: ComparedTable,
  { compare, keyColumnName, isLarge, isForced = false }: TableOptions,
): TableComparison {
  const tables = underOneHeader([givenA, givenB]);
  const choose = isLarge ? chooseKeyByName : chooseKey;
  const keyA = choose(tables[0], keyColumnName);
  const keyB = choose(tables[1], keyColumnName ?? keyA.name);
  const found = compareByKey(tables, [keyA, keyB], compare);
  const rows = found ?? (isForced && !isLarge ? compareByPlace(tables, [keyA, keyB], compare) : null);
  // That some records go on over several lines shows only as rows are read.
  if (!rows && !isLarge) for (const table of tables) measureRows(table, keyA.col);
  const columns = rows?.columns ?? columnsOf(tables);
  const structure = structureRecommendation(columns.overlap, givenA.depth - givenB.depth);
  return {
    columns,
    key: { aCol: keyA.col, bCol: keyB.col, name: keyA.name, reliable: found !== null },
    runs: rows?.runs ?? null,
    stats: statsOf(rows?.runs ?? new RunWriter().finish(), rows?.changedCells),
    depth: tables[0].depth,
    marks: rows?.marks ?? [],
    keyWidths: rows?.keyWidths ?? [0, 0],
    passedOver: rows?.passedOver ?? [],
    recommend: found ? structure : 'text',
  };
}

const columnsOf = ([a, b]: TablePair) => alignColumns(a.names, b.names);

function compareByKey(given: TablePair, [keyA, keyB]: readonly [KeyChoice, KeyChoice], compare: DiffCompare) {
  if (keyA.col < 0 || keyB.col < 0) return null;
  const marks = new ColumnMarks(given);
  const texts = rowTextsOf(given, columnsOf(given), compare, marks);
  const paired = pairByKey([given[0], keyA.col], [given[1], keyB.col], texts);
  if (!paired) return null;
  const { a, b } = paired;
  const tables = withColumnsBehind(given, a.widest, b.widest);
  const columns = columnsOf(tables);
  const rows = new RowComparison(tables, columns, compare, marks).inOrderOfB(paired);
  return { ...rows, columns, keyWidths: [a.keyWidth, b.keyWidth] as const };
}

function compareByPlace(
  given: TablePair,
  [keyA, keyB]: readonly [KeyChoice, KeyChoice],
  compare: DiffCompare,
) {
  const [a, b] = [measureRows(given[0], keyA.col), measureRows(given[1], keyB.col)];
  const tables = withColumnsBehind(given, a.widest, b.widest);
  const columns = columnsOf(tables);
  const keyWidths = [a.keyWidth, b.keyWidth] as const;
  return {
    ...new RowComparison(tables, columns, compare, new ColumnMarks(tables)).byPlace(),
    columns,
    keyWidths,
  };
}

/** The most cells of a row, and what the widest key takes: one that repeats is read all the same. */
function measureRows(table: ComparedTable, keyCol: number) {
  let [widest, keyWidth] = [0, 0];
  for (const { text } of dataLines(table)) {
    const cells = cellsOfLine(text, table.delim);
    widest = Math.max(widest, cells.length);
    keyWidth = Math.max(keyWidth, visualWidth(cells[keyCol]));
  }
  return { widest, keyWidth };
}

export function structureRecommendation(overlap: number, headerDepthGap: number): 'text' | null {
  return overlap < MIN_COLUMN_OVERLAP || Math.abs(headerDepthGap) > MAX_HEADER_DEPTH_GAP ? 'text' : null;
}
