/**
 * Aligned rows: each holds a line of A, a line of B, or one of each that belong together. They are kept as columns of
 * numbers, since half a million records would hold up the process that gets them.
 */

export const ALIGN_STATUS = Object.freeze({
  EQUAL: 'equal',
  ADDED: 'added',
  REMOVED: 'removed',
  CHANGED: 'changed',
});
export type AlignStatus = (typeof ALIGN_STATUS)[keyof typeof ALIGN_STATUS];

export interface AlignedRow {
  readonly status: AlignStatus;
  /** Null where the row has no line of that side. */
  readonly a: number | null;
  readonly b: number | null;
}

export interface DiffStats {
  readonly equal: number;
  readonly added: number;
  readonly removed: number;
  readonly changed: number;
  /** Only tables have any. */
  readonly changedCells: number;
}

/** By their code in `status`. */
const STATUSES: readonly AlignStatus[] = ['equal', 'added', 'removed', 'changed'];
const [EQUAL, ADDED, REMOVED, CHANGED] = [0, 1, 2, 3];
const NONE = -1;

export interface RowColumns {
  /** −1 where the row has no line of that side. */
  readonly a: Int32Array;
  readonly b: Int32Array;
  readonly status: Uint8Array;
}

export function rowAt({ a, b, status }: RowColumns, row: number): AlignedRow {
  return {
    status: STATUSES[status[row]!]!,
    a: a[row] === NONE ? null : a[row]!,
    b: b[row] === NONE ? null : b[row]!,
  };
}

/** Whether a row with lines of both sides says that they differ. */
export function isChanged({ status }: Pick<RowColumns, 'status'>, row: number): boolean {
  return status[row] === CHANGED;
}

export function statsOf({ status }: Pick<RowColumns, 'status'>): DiffStats {
  const counts = [0, 0, 0, 0];
  for (const code of status) counts[code]!++;
  return {
    equal: counts[EQUAL]!,
    added: counts[ADDED]!,
    removed: counts[REMOVED]!,
    changed: counts[CHANGED]!,
    changedCells: 0,
  };
}

/** Takes rows one after another; there is room for as many as both sides have lines. */
export class RowWriter {
  readonly #a: Int32Array;
  readonly #b: Int32Array;
  readonly #status: Uint8Array;
  #length = 0;

  constructor(room: number) {
    this.#a = new Int32Array(room);
    this.#b = new Int32Array(room);
    this.#status = new Uint8Array(room);
  }

  #put(status: number, a: number, b: number): void {
    this.#a[this.#length] = a;
    this.#b[this.#length] = b;
    this.#status[this.#length++] = status;
  }

  equal(a: number, b: number): void {
    this.#put(EQUAL, a, b);
  }
  changed(a: number, b: number): void {
    this.#put(CHANGED, a, b);
  }
  /** Lines of A from one on, up to another. */
  removed(from: number, to: number = from + 1): void {
    for (let line = from; line < to; line++) this.#put(REMOVED, line, NONE);
  }
  added(from: number, to: number = from + 1): void {
    for (let line = from; line < to; line++) this.#put(ADDED, NONE, line);
  }

  finish(): RowColumns {
    const all = this.#length;
    return { a: this.#a.slice(0, all), b: this.#b.slice(0, all), status: this.#status.slice(0, all) };
  }
}

/** Copies rows, with the run of removed lines and the run of added lines behind it handed over together. */
export function rewriteRuns(
  rows: RowColumns,
  write: RowWriter,
  rewrite: (removed: Int32Array, added: Int32Array) => void,
): RowColumns {
  const { a, b, status } = rows;
  const runEnd = (from: number, code: number) => {
    let end = from;
    while (end < status.length && status[end] === code) end++;
    return end;
  };
  for (let row = 0; row < status.length; ) {
    const removedEnd = runEnd(row, REMOVED);
    const addedEnd = runEnd(removedEnd, ADDED);
    if (removedEnd > row && addedEnd > removedEnd) {
      rewrite(a.subarray(row, removedEnd), b.subarray(removedEnd, addedEnd));
    } else if (addedEnd > row) {
      for (; row < removedEnd; row++) write.removed(a[row]!);
      for (; row < addedEnd; row++) write.added(b[row]!);
    } else {
      if (isChanged(rows, row)) write.changed(a[row]!, b[row]!);
      else write.equal(a[row]!, b[row]!);
      row++;
      continue;
    }
    row = addedEnd;
  }
  return write.finish();
}
