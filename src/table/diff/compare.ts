/**
 * Compares two tables by their columns' names and their rows' keys: neither another order of the columns nor one of the rows
 * is a difference. The rows come in the order of B, removed ones beside their old neighbours.
 */

import type { DiffStats } from '../../core/diff/rows.ts';
import { type DiffRuns, RunWriter, statsOf } from '../../core/diff/runs.ts';
import { type DiffCompare, MAX_HEADER_DEPTH_GAP, MIN_COLUMN_OVERLAP } from './budget.ts';
import { cellsOfLine, compareRowCells } from './cells.ts';
import { alignColumns, type ColumnAlignment, type MatchedColumn } from './columns.ts';
import { chooseKey, chooseKeyByName, type PairedRows, pairByKey } from './keys.ts';
import { type ComparedTable, dataLines, dataRowCount } from './table.ts';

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
  /**
   * Lines are counted from the beginning of the files; those of the headers and blank ones have no row. Null without a key
   * that could be used.
   */
  readonly runs: DiffRuns | null;
  readonly stats: DiffStats;
  /** The tables have little in common, or no key. */
  readonly recommend: 'text' | null;
}

export interface TableOptions {
  readonly compare: DiffCompare;
  /** Named by a person. */
  readonly keyColumnName: string | null;
  /** Too large to look for a key in the rows. */
  readonly isLarge: boolean;
}

export function compareTables(
  a: ComparedTable,
  b: ComparedTable,
  { compare, keyColumnName, isLarge }: TableOptions,
): TableComparison {
  const columns = columnsOf(a, b);
  const choose = isLarge ? chooseKeyByName : chooseKey;
  const keyA = choose(a, keyColumnName);
  const keyB = choose(b, keyColumnName ?? keyA.name);
  const rows = new RowComparison(a, b, columns, compare);
  const paired = keyA.col < 0 || keyB.col < 0 ? null : pairByKey([a, keyA.col], [b, keyB.col], rows.textOf);
  const runs = paired && rows.haveSameKeyless(paired) ? rows.inOrderOfB(paired) : null;
  return {
    columns,
    key: { aCol: keyA.col, bCol: keyB.col, name: keyA.name, reliable: runs !== null },
    runs,
    stats: statsOf(runs ?? new RunWriter().finish(), rows.changedCells),
    recommend: runs === null ? 'text' : structureRecommendation(columns.overlap, a.depth - b.depth),
  };
}

/** Row by row, where there is no key: right as long as no row was put between others. */
export function compareByPlace(a: ComparedTable, b: ComparedTable, compare: DiffCompare) {
  const rows = new RowComparison(a, b, columnsOf(a, b), compare);
  const runs = rows.byPlace();
  return { runs, stats: statsOf(runs, rows.changedCells) };
}

function columnsOf(a: ComparedTable, b: ComparedTable): ColumnAlignment {
  const haveNames = a.names.length + b.names.length > 0;
  return haveNames ? alignColumns(a.names, b.names) : alignColumns([], [], columnCount(a), columnCount(b));
}

function columnCount(table: ComparedTable): number {
  let most = 0;
  for (const { text } of dataLines(table)) most = Math.max(most, cellsOfLine(text, table.delim).length);
  return most;
}

export function structureRecommendation(overlap: number, headerDepthGap: number): 'text' | null {
  return overlap < MIN_COLUMN_OVERLAP || Math.abs(headerDepthGap) > MAX_HEADER_DEPTH_GAP ? 'text' : null;
}

class RowComparison {
  changedCells = 0;
  readonly #a: ComparedTable;
  readonly #b: ComparedTable;
  readonly #matched: readonly MatchedColumn[];
  readonly #compare: DiffCompare;
  /** Lines that read the same hold the same cells. */
  readonly #haveSameForm: boolean;

  constructor(a: ComparedTable, b: ComparedTable, { matched, order }: ColumnAlignment, compare: DiffCompare) {
    this.#a = a;
    this.#b = b;
    this.#matched = matched;
    this.#compare = compare;
    this.#haveSameForm =
      a.delim === b.delim &&
      matched.length === order.length &&
      matched.every(({ aCol, bCol }) => aCol === bCol);
  }

  /** What two equal rows have in common, however their columns are placed. */
  readonly textOf = (line: string, table: ComparedTable): string => {
    if (this.#haveSameForm) return line;
    const cells = cellsOfLine(line, table.delim);
    // No cell holds a line feed.
    return this.#matched.map(({ aCol, bCol }) => cells[table === this.#a ? aCol : bCol] ?? '').join('\n');
  };

  inOrderOfB({ a, b }: PairedRows): DiffRuns {
    const write = new RunWriter();
    let next = 0;
    const removeUpTo = (end: number) => {
      for (; next < end; next++) if (a.partner[next]! < 0) write.removed(a.lines[next]!);
    };
    for (const [row, partner] of b.partner.entries()) {
      const line = b.lines[row]!;
      if (partner < 0) {
        write.added(line);
        continue;
      }
      removeUpTo(partner);
      next = Math.max(next, partner + 1);
      const readSame =
        a.digests[2 * partner] === b.digests[2 * row] &&
        a.digests[2 * partner + 1] === b.digests[2 * row + 1];
      this.#write(write, a.lines[partner]!, line, readSame);
    }
    removeUpTo(a.partner.length);
    return write.finish();
  }

  byPlace(): DiffRuns {
    const write = new RunWriter();
    const [rowsA, rowsB] = [dataRowCount(this.#a), dataRowCount(this.#b)];
    const both = Math.min(rowsA, rowsB);
    for (let row = 0; row < both; row++) this.#write(write, this.#a.depth + row, this.#b.depth + row, false);
    write.removed(this.#a.depth + both, rowsA - both);
    write.added(this.#b.depth + both, rowsB - both);
    return write.finish();
  }

  /** Rows without a key have no place in the result: any difference between them would be lost. */
  haveSameKeyless({ a, b }: PairedRows): boolean {
    return (
      a.keyless.length === b.keyless.length &&
      a.keyless.every((line, at) => this.#changedCells(line, b.keyless[at]!) === 0)
    );
  }

  #write(write: RunWriter, lineA: number, lineB: number, readSame: boolean): void {
    const changed = readSame ? 0 : this.#changedCells(lineA, lineB);
    this.changedCells += changed;
    if (changed > 0) write.changed(lineA, lineB);
    else write.equal(lineA, lineB);
  }

  #changedCells(lineA: number, lineB: number): number {
    const cellsOf = (table: ComparedTable, line: number) =>
      cellsOfLine(table.readLines(line, 1)[0] ?? '', table.delim);
    return compareRowCells(cellsOf(this.#a, lineA), cellsOf(this.#b, lineB), this.#matched, this.#compare)
      .length;
  }
}
