/** Compares the lines of two tables cell by cell, and keeps in mind what differs in them without being a change. */

import { haveOtherEnds, type PassedOver } from '../../core/diff/passed-over.ts';
import { type DiffRuns, RunWriter } from '../../core/diff/runs.ts';
import { withoutReturns } from '../../core/text/line-ends.ts';
import { commonForm, type DecimalMarks } from '../compare.ts';
import { quotedLinesOf } from '../quotes.ts';
import { cellsOfLine, compareRowCells, type DiffCompare, modeOf } from './cells.ts';
import type { ColumnAlignment, MatchedColumn } from './columns.ts';
import type { ColumnMarks } from './decimal-marks.ts';
import type { TablePair } from './header.ts';
import type { KeyedRows, PairedRows, RowTexts } from './key-column.ts';
import { type ComparedTable, dataRowCount, RecordsOverLines } from './table.ts';

/**
 * Both ways of comparing end in this same result.
 */
export interface ComparedRows {
  readonly runs: DiffRuns;
  /**
   * Counts cells of common columns only: a row that was added or removed adds nothing.
   */
  readonly changedCells: number;
  /**
   * Differences that were met but don't count as changes, each kind once.
   */
  readonly passedOver: readonly PassedOver[];
  /** How the columns that both tables have write decimals, in their order. */
  readonly marks: readonly DecimalMarks[];
}

/** Whether lines that read the same hold the same cells. */
function haveSameForm([a, b]: TablePair, { matched, order }: ColumnAlignment): boolean {
  // With a moved column, "1,2" would read the same on both sides and still put 1 under different
  // names. An added or removed column makes `order` longer than `matched`, and then lines can't
  // stand for their cells either.
  return (
    a.delim === b.delim && matched.length === order.length && matched.every(({ aCol, bCol }) => aCol === bCol)
  );
}

/** What two equal rows have in common, however their columns are placed. */
export function rowTextsOf(
  tables: TablePair,
  columns: ColumnAlignment,
  compare: DiffCompare,
  marks: ColumnMarks,
): RowTexts {
  const { matched } = columns;
  // Puts the cells of either side into the order of the matched columns. The side is told by
  // identity, so the table passed in must be one of the two objects in `tables`, not a copy.
  const cellsOf = (line: string, table: ComparedTable) => {
    const cells = cellsOfLine(line, table.delim);
    const shared = matched.map(({ aCol, bCol }) => cells[table === tables[0] ? aCol : bCol] ?? '');
    // Cells behind the named columns count, too. One that a row hasn't is an empty one.
    const all = [...shared, ...cells.slice(table.names.length)];
    // Empty cells at the end are cut off, so that "1,2,," and "1,2" give the same two cells. A row
    // of nothing but empty cells gives none.
    return all.slice(0, all.findLastIndex((cell) => cell !== '') + 1);
  };
  const mode = modeOf(compare);
  return {
    // No cell holds a line feed.
    whole: haveSameForm(tables, columns) ? (line) => line : (line, table) => cellsOf(line, table).join('\n'),
    // Stands in for the key of a row that has none, so equal values must give the same text even
    // where they are written differently.
    values(line, table) {
      const [side, col] = table === tables[0] ? ([0, 'aCol'] as const) : ([1, 'bCol'] as const);
      // Translates a place in `cellsOf` back to a column of the table. With 4 names and 3 matched
      // columns, place 3 is the first cell behind the names: 4 + 3 − 3 = 4. It is handed over as a
      // function because finding a mark reads the whole column.
      const markAt = (at: number) =>
        marks.of(side, matched[at]?.[col] ?? table.names.length + at - matched.length);
      return cellsOf(line, table)
        .map((cell, at) => commonForm(mode, cell, () => markAt(at)))
        .join('\n');
    },
  };
}

/**
 * `readLines` is taken off its table here, so it has to work without `this`.
 */
const hasNamesOverLines = ({ depth, delim, readLines }: ComparedTable) =>
  quotedLinesOf(readLines(0, depth).map(withoutReturns), delim).length > 0;

/**
 * Splitting gives one part more than there are quotes: two quotes make three parts.
 */
const quotesIn = (text: string) => text.split('"').length - 1;

/**
 * Serves one comparison: the writer, the count and the set of passed-over differences fill up
 * along the way and are never reset. Call either `inOrderOfB`, for rows paired by key, or
 * `byPlace`, and only once.
 */
export class RowComparison {
  readonly #tables: TablePair;
  readonly #matched: readonly MatchedColumn[];
  readonly #haveSameColumns: boolean;
  readonly #compare: DiffCompare;
  readonly #marks: ColumnMarks;
  readonly #write = new RunWriter();
  readonly #passedOver = new Set<PassedOver>();
  #changedCells = 0;

  constructor(
    tables: TablePair,
    { matched, order }: ColumnAlignment,
    compare: DiffCompare,
    marks: ColumnMarks,
  ) {
    this.#tables = tables;
    this.#matched = matched;
    this.#haveSameColumns = matched.length === order.length;
    this.#compare = compare;
    this.#marks = marks;
    // Matched columns whose places in A run 0, 2, 1 have moved: 1 is less than the 2 before it.
    if (matched.some(({ aCol }, at) => at > 0 && aCol < matched[at - 1]!.aCol)) this.#passedOver.add('order');
    if (tables[0].delim !== tables[1].delim) this.#passedOver.add('delimiter');
  }

  /**
   * Follows the rows of B and slips the removed rows of A in before the partner that comes after
   * them.
   */
  inOrderOfB({ a, b }: PairedRows): ComparedRows {
    const write = this.#write;
    this.#writeHeader();
    // The first row of A that hasn't been passed yet; everything before it is dealt with.
    let next = 0;
    // Rows with a partner are skipped here: they are written at their partner's place in B.
    const removeUpTo = (end: number) => {
      for (; next < end; next++) if (a.partner[next]! < 0) write.removed(a.lines[next]!);
    };
    for (const [row, partner] of b.partner.entries()) {
      const line = b.lines[row]!;
      if (partner < 0) {
        write.added(line);
        continue;
      }
      // With partners 2, 0, 3 the second row steps back behind `next`, which is 3 by then: the
      // rows were reordered.
      if (partner < next) this.#passedOver.add('order');
      removeUpTo(partner);
      // `next` must not go back. After partners 2 and 0 it would fall to 1, and an unpaired row 1
      // of A would be written as removed a second time.
      next = Math.max(next, partner + 1);
      // A digest is two numbers a row, and both have to agree before the cells are left unread.
      const readSame =
        a.digests[2 * partner] === b.digests[2 * row] &&
        a.digests[2 * partner + 1] === b.digests[2 * row + 1];
      this.#writeRow(a.lines[partner]!, line, readSame);
    }
    // What is left in A behind the last partner.
    removeUpTo(a.partner.length);
    this.#compareForm(a, b);
    return this.#finish();
  }

  /**
   * Sets row n against row n, for tables without paired keys. There are no digests here, so each
   * pair is compared by its cells. Of 5 rows against 3, the last 2 are removed and 0 are added.
   */
  byPlace(): ComparedRows {
    const [a, b] = this.#tables;
    this.#writeHeader();
    const [rowsA, rowsB] = [dataRowCount(a), dataRowCount(b)];
    const both = Math.min(rowsA, rowsB);
    for (let row = 0; row < both; row++) this.#writeRow(a.depth + row, b.depth + row, false);
    this.#write.removed(a.depth + both, rowsA - both);
    this.#write.added(b.depth + both, rowsB - both);
    return this.#finish();
  }

  /**
   * Asks for the marks with `found`, which reads nothing more, so it has to come after all rows
   * are compared.
   */
  #finish(): ComparedRows {
    return {
      runs: this.#write.finish(),
      changedCells: this.#changedCells,
      passedOver: [...this.#passedOver],
      marks: this.#matched.map((column) => this.#marks.found(column)),
    };
  }

  /** Only where it differs: otherwise the names over the rows say it all. */
  #writeHeader(): void {
    // Gives a number for each header line: 0 for equal, more for changed cells, −1 for a line that
    // differs only outside the common cells. The depth of the first table is used for both, so
    // they must have been put under one header before.
    const lines = Array.from({ length: this.#tables[0].depth }, (_, line) => {
      if (this.#lineOf(0, line) === this.#lineOf(1, line)) return 0;
      // With the same columns, a line that differs without a changed cell differs in form alone
      // and stays 0.
      return this.#countChanges(line, line) || (this.#haveSameColumns ? 0 : -1);
    });
    if (this.#haveSameColumns && lines.every((changes) => changes === 0)) return;
    // The cells of a name that goes on over several lines are no cells of these columns.
    if (this.#tables.some(hasNamesOverLines)) throw new RecordsOverLines();
    for (const [line, changes] of lines.entries()) {
      if (changes === 0) this.#write.equal(line, line);
      else this.#write.changed(line, line);
      // The −1 marks a line as changed, but is no count of cells.
      this.#changedCells += Math.max(0, changes);
    }
  }

  #writeRow(lineA: number, lineB: number, readSame: boolean): void {
    // A row that doesn't read the same may still have no changes, as with 1.0 and 1 in a semantic
    // comparison, and is then written as equal.
    const changes = readSame ? 0 : this.#countChanges(lineA, lineB);
    this.#changedCells += changes;
    if (changes > 0) this.#write.changed(lineA, lineB);
    else this.#write.equal(lineA, lineB);
  }

  #lineOf(side: 0 | 1, line: number): string {
    return withoutReturns(this.#tables[side].readLines(line, 1)[0] ?? '');
  }

  /**
   * Also notes why two lines differ when no cell counts as changed, which is why rows known to
   * read the same can skip it.
   */
  #countChanges(lineA: number, lineB: number): number {
    const [textA, textB] = [this.#lineOf(0, lineA), this.#lineOf(1, lineB)];
    const [inA, inB] = [cellsOfLine(textA, this.#tables[0].delim), cellsOfLine(textB, this.#tables[1].delim)];
    const changes = compareRowCells(inA, inB, this.#matched, this.#compare, this.#marks.ofBoth).length;
    // Differing common cells are noted as numbers, and only if there are none does the number of
    // quotes decide. A pair of lines therefore adds one of these at most.
    if (changes === 0 && textA !== textB) {
      if (this.#matched.some(({ aCol, bCol }) => (inA[aCol] ?? '') !== (inB[bCol] ?? ''))) {
        this.#passedOver.add('numbers');
      } else if (quotesIn(textA) !== quotesIn(textB)) this.#passedOver.add('quotes');
    }
    return changes;
  }

  /**
   * Needs what was gathered while reading the keys, so only `inOrderOfB` can call it. Blank rows
   * are compared by number, not by place.
   */
  #compareForm(a: KeyedRows, b: KeyedRows): void {
    if (haveOtherEnds(a.lineEnds, b.lineEnds)) this.#passedOver.add('line-ends');
    if (a.blankRows !== b.blankRows) this.#passedOver.add('blank-lines');
  }
}
