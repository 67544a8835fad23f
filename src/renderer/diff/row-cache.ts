/**
 * The rows of one result that the page has read. Rows on the way back are drawn from here in the same frame; however long
 * the result is, only some thousand are kept.
 */

import type { DiffRow, DiffRows } from '../../bridge/families/diff.ts';
import { type Stretch, stretchesAtChange, stretchOf } from '../../core/diff/long-lines.ts';
import { withoutReturns } from '../../core/text/line-ends.ts';

/** A row with what is drawn of its lines; null where it has no line of that side. */
export interface ReadRow {
  readonly row: DiffRow;
  readonly a: Stretch | null;
  readonly b: Stretch | null;
}

export type ReadDiffRows = (start: number, count: number) => Promise<DiffRows>;

const MOST_KEPT = 4_000;
/** Rows are read ahead of the reader, so that few frames wait. */
const BLOCK = 64;

/** Stands where the main process has no rows at the moment, since it compares anew. */
const NOT_READ: ReadRow = {
  row: {
    status: 'equal',
    a: null,
    b: null,
    aLine: null,
    bLine: null,
    aText: null,
    bText: null,
    aKind: null,
    bKind: null,
    aCells: null,
    bCells: null,
    changedCols: [],
  },
  a: null,
  b: null,
};

export class RowCache {
  readonly #readRows: ReadDiffRows;
  /** The one read longest ago first. */
  readonly #kept = new Map<number, ReadRow>();

  constructor(readRows: ReadDiffRows) {
    this.#readRows = readRows;
  }

  /** At once when all of them are at hand. */
  read(wanted: readonly number[]): readonly ReadRow[] | Promise<readonly ReadRow[]> {
    const known = new Map(wanted.map((at) => [at, this.#kept.get(at)]));
    const inOrder = () => wanted.map((at) => known.get(at) ?? NOT_READ);
    const missing = wanted.filter((at) => !known.get(at)).map((at) => Math.floor(at / BLOCK));
    if (missing.length === 0) return inOrder();
    const blocks = [...new Set(missing)].map(async (block) => {
      const { rows, error } = await this.#readRows(block * BLOCK, BLOCK);
      if (error !== undefined) throw new Error(error);
      for (const [index, row] of rows.entries()) {
        const at = block * BLOCK + index;
        const read = await this.#prepare(at, row);
        this.#keep(at, read);
        // What is dropped to make room may be among the rows wanted now.
        if (known.has(at)) known.set(at, read);
      }
    });
    return Promise.all(blocks).then(inOrder);
  }

  /** A row that is at hand. */
  kept(at: number): ReadRow | undefined {
    return this.#kept.get(at);
  }

  #keep(at: number, row: ReadRow): void {
    this.#kept.delete(at);
    this.#kept.set(at, row);
    if (this.#kept.size > MOST_KEPT) this.#kept.delete(this.#kept.keys().next().value!);
  }

  /** Only the beginning of long lines has come. Where it doesn't tell what has changed, the row is read by itself. */
  async #prepare(at: number, row: DiffRow): Promise<ReadRow> {
    const { status, aText, bText, aCut, bCut } = row;
    const isUntold = status === 'changed' && (aCut || bCut) && isSameSoFar(aText!, bText!);
    const whole = isUntold ? ((await this.#readRows(at, 1)).rows[0] ?? row) : row;
    const [a, b] = [whole.aText, whole.bText].map((text) => text && withoutReturns(text));
    if (status === 'changed') {
      const [inA, inB] = stretchesAtChange(a ?? '', b ?? '');
      return { row: whole, a: orMore(inA, whole.aCut), b: orMore(inB, whole.bCut) };
    }
    return {
      row: whole,
      a: a == null ? null : orMore(stretchOf(a), whole.aCut),
      b: b == null ? null : orMore(stretchOf(b), whole.bCut),
    };
  }
}

const isSameSoFar = (a: string, b: string) => a.startsWith(b) || b.startsWith(a);

const orMore = (stretch: Stretch, isCut: true | undefined): Stretch =>
  isCut ? { ...stretch, more: true } : stretch;
