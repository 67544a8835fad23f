/**
 * The rows of one result that the page has read. Rows on the way back are drawn from here in the same frame; however long
 * the result is, only some thousand are kept.
 */

import type { DiffPart, DiffRow, DiffRows, DiffSought } from '../../bridge/families/diff.ts';
import type { Failure } from '../../bridge/families/replies.ts';
import type { Stretch } from '../../core/diff/long-lines.ts';
import { isLong, longRow, partOfRow, type RowPart } from '../../core/diff/row-parts.ts';
import { withoutReturns } from '../../core/text/line-ends.ts';

/** A row with what is drawn of its lines; null where it has no line of that side. */
export interface ReadRow {
  readonly row: DiffRow;
  readonly a: Stretch | null;
  readonly b: Stretch | null;
  /** Null for a row that is drawn whole. */
  readonly part: Pick<RowPart, 'change' | 'changes'> | null;
}

export interface RowsContext {
  readRows(start: number, count: number): Promise<DiffRows>;
  readPart(row: number, sought: DiffSought): Promise<DiffPart | Failure>;
}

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
  part: null,
};

export class RowCache {
  readonly #ctx: RowsContext;
  /** The one read longest ago first. */
  readonly #kept = new Map<number, ReadRow>();

  constructor(ctx: RowsContext) {
    this.#ctx = ctx;
  }

  /** The rows, at once when all of them are at hand. */
  read(wanted: readonly number[]): readonly ReadRow[] | Promise<readonly ReadRow[]> {
    const known = new Map(wanted.map((at) => [at, this.#kept.get(at)]));
    const inOrder = () => wanted.map((at) => known.get(at) ?? NOT_READ);
    const missing = wanted.filter((at) => !known.get(at)).map((at) => Math.floor(at / BLOCK));
    if (missing.length === 0) return inOrder();
    const blocks = [...new Set(missing)].map(async (block) => {
      const { rows, error } = await this.#ctx.readRows(block * BLOCK, BLOCK);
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

  /** Lines that are too long are drawn in part, at first from the first change in them. Those of tables are drawn in cells. */
  async #prepare(at: number, row: DiffRow): Promise<ReadRow> {
    const isInCells = row.aCells !== null || row.bCells !== null;
    const [a, b] = [textOf(row.aText), textOf(row.bText)];
    if (isInCells || !(isLong(a, b) || row.aCut || row.bCut)) {
      return { row, a: whole(a), b: whole(b), part: null };
    }
    // Without its change a row is still worth reading.
    return this.#partOf(at, row, { change: 'first' }).catch(() => ({
      row,
      a: whole(a),
      b: whole(b),
      part: null,
    }));
  }

  async #partOf(at: number, row: DiffRow, sought: DiffSought): Promise<ReadRow> {
    const { status, aText, bText, aCut, bCut } = row;
    const isChanged = status === 'changed';
    const [a, b] = [textOf(aText), textOf(bText)];
    const isAtStart = !isChanged && 'change' in sought;
    if (isAtStart || !(aCut || bCut)) {
      const part = partOfRow(longRow(a, b, isChanged), sought);
      const orMore = (stretch: Stretch | null, isCut = false) =>
        stretch && { ...stretch, more: stretch.more || isCut };
      return { row, a: orMore(part.a, aCut), b: orMore(part.b, bCut), part };
    }
    const part = await this.#ctx.readPart(at, sought);
    if (part.error !== undefined) throw new Error(part.error);
    return { row, a: part.a, b: part.b, part };
  }

  /** Draws another part of a long row from now on. Null for a row that isn't at hand any more. */
  async showPart(at: number, sought: DiffSought): Promise<ReadRow | null> {
    const before = this.#kept.get(at);
    if (!before?.part) return null;
    const read = await this.#partOf(at, before.row, sought);
    this.#keep(at, read);
    return read;
  }
}

const textOf = (text: string | null) => (text == null ? null : withoutReturns(text));

const whole = (text: string | null): Stretch | null =>
  text === null ? null : { text, from: 0, more: false };
