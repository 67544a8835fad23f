/**
 * The result of every comparison: runs of rows with one status, whose lines follow each other on both sides. Two files of
 * millions of lines that differ in a few places are a few runs, and any row is found at once.
 */

import type { AlignedRow, AlignStatus, DiffStats } from './rows.ts';

/** One entry a run. */
export interface DiffRuns {
  /** Its first row; behind the last run the number of all rows. */
  readonly rows: Int32Array;
  /** Its place in `STATUSES`. */
  readonly status: Uint8Array;
  /** Its first line of each side, −1 for a side that the run hasn't. */
  readonly a: Int32Array;
  readonly b: Int32Array;
}

export interface DiffRun {
  readonly status: AlignStatus;
  readonly row: number;
  readonly count: number;
  readonly a: number;
  readonly b: number;
}

const FIRST_ROOM = 64;
const STATUSES: readonly AlignStatus[] = ['equal', 'added', 'removed', 'changed'];
const [EQUAL, ADDED, REMOVED, CHANGED] = [0, 1, 2, 3];

/** Takes rows in order. What goes on where the last run ends joins it. */
export class RunWriter {
  #rows = new Int32Array(FIRST_ROOM);
  #status = new Uint8Array(FIRST_ROOM);
  #a = new Int32Array(FIRST_ROOM);
  #b = new Int32Array(FIRST_ROOM);
  #runs = 0;
  #total = 0;

  equal(a: number, b: number, count = 1): void {
    this.#put(EQUAL, a, b, count);
  }
  changed(a: number, b: number, count = 1): void {
    this.#put(CHANGED, a, b, count);
  }
  removed(a: number, count = 1): void {
    this.#put(REMOVED, a, -1, count);
  }
  added(b: number, count = 1): void {
    this.#put(ADDED, -1, b, count);
  }

  /** The rows of a part, whose lines count from these ones. */
  append({ status, rows, a, b }: DiffRuns, fromA: number, fromB: number): void {
    for (let run = 0; run < status.length; run++) {
      const count = rows[run + 1]! - rows[run]!;
      this.#put(status[run]!, a[run]! < 0 ? -1 : a[run]! + fromA, b[run]! < 0 ? -1 : b[run]! + fromB, count);
    }
  }

  #put(status: number, a: number, b: number, count: number): void {
    if (count <= 0) return;
    const last = this.#runs - 1;
    const length = last < 0 ? 0 : this.#total - this.#rows[last]!;
    const goesOn =
      last >= 0 &&
      this.#status[last] === status &&
      (a < 0 || this.#a[last]! + length === a) &&
      (b < 0 || this.#b[last]! + length === b);
    if (!goesOn) {
      if (this.#runs + 1 === this.#rows.length) this.#grow();
      this.#rows[this.#runs] = this.#total;
      this.#status[this.#runs] = status;
      this.#a[this.#runs] = a;
      this.#b[this.#runs++] = b;
    }
    this.#total += count;
  }

  #grow(): void {
    const larger = (column: Int32Array) => {
      const grown = new Int32Array(2 * column.length);
      grown.set(column);
      return grown;
    };
    [this.#rows, this.#a, this.#b] = [larger(this.#rows), larger(this.#a), larger(this.#b)];
    const status = new Uint8Array(2 * this.#status.length);
    status.set(this.#status);
    this.#status = status;
  }

  finish(): DiffRuns {
    this.#rows[this.#runs] = this.#total;
    return {
      rows: this.#rows.slice(0, this.#runs + 1),
      status: this.#status.slice(0, this.#runs),
      a: this.#a.slice(0, this.#runs),
      b: this.#b.slice(0, this.#runs),
    };
  }
}

export const totalOf = ({ rows }: DiffRuns) => rows.at(-1)!;

/** The run that holds a row; behind the last row the number of runs. */
function runAt(rows: Int32Array, row: number): number {
  let low = 0;
  let high = rows.length - 1;
  while (low < high) {
    const middle = (low + high) >>> 1;
    if (rows[middle + 1]! <= row) low = middle + 1;
    else high = middle;
  }
  return low;
}

/** The runs from the one that holds a row on. */
export function* runsFrom(runs: DiffRuns, row = 0): Generator<DiffRun, void, void> {
  for (let at = runAt(runs.rows, row); at < runs.status.length; at++) {
    yield {
      status: STATUSES[runs.status[at]!]!,
      row: runs.rows[at]!,
      count: runs.rows[at + 1]! - runs.rows[at]!,
      a: runs.a[at]!,
      b: runs.b[at]!,
    };
  }
}

/** Rows from one on, at most so many. */
export function readRuns(runs: DiffRuns, start: number, count: number): AlignedRow[] {
  const rows: AlignedRow[] = [];
  const end = Math.min(totalOf(runs), start + count);
  if (!(start >= 0 && start < end)) return rows;
  for (const run of runsFrom(runs, start)) {
    if (run.row >= end) break;
    const last = Math.min(run.count, end - run.row);
    for (let at = Math.max(0, start - run.row); at < last; at++) {
      rows.push({
        status: run.status,
        a: run.a < 0 ? null : run.a + at,
        b: run.b < 0 ? null : run.b + at,
      });
    }
  }
  return rows;
}

export function statsOf({ status, rows }: DiffRuns, changedCells = 0): DiffStats {
  const counts = [0, 0, 0, 0];
  for (let run = 0; run < status.length; run++) counts[status[run]!]! += rows[run + 1]! - rows[run]!;
  return {
    equal: counts[EQUAL]!,
    added: counts[ADDED]!,
    removed: counts[REMOVED]!,
    changed: counts[CHANGED]!,
    changedCells,
  };
}

/** The first and last row of each stretch without an equal row: at most `most` of them, from a row on that none includes. */
export function hunksOf(
  { status, rows }: DiffRuns,
  from = 0,
  most = Number.POSITIVE_INFINITY,
): (readonly [number, number])[] {
  const hunks: (readonly [number, number])[] = [];
  let first = -1;
  for (let run = runAt(rows, from); run <= status.length && hunks.length < most; run++) {
    const isEqual = run === status.length || status[run] === EQUAL;
    if (!isEqual && first < 0) first = rows[run]!;
    if (isEqual && first >= 0) {
      hunks.push([first, rows[run]! - 1]);
      first = -1;
    }
  }
  return hunks;
}

export function statusesOf(runs: DiffRuns): AlignStatus[] {
  return [...runsFrom(runs)].flatMap(({ status, count }) => new Array<AlignStatus>(count).fill(status));
}
