/**
 * The way from change to change, and the marks of the one at which the reader is. A change is a run of rows that aren't
 * equal, however long. Everything here counts rows of the result, so folding moves nobody to another change.
 */

import { hunkIndexAt, seekHunkIndex } from '../../core/diff/fold.ts';
import type { VirtualList } from '../virtual-list/virtual-list.ts';
import type { Item, Result } from './result.ts';

/** The change at which the reader is, from 1; 0 of 0 when nothing differs. */
export interface ChangePosition {
  readonly index: number;
  readonly total: number;
}

/** The view that shows them. */
export interface ChangesContext {
  readonly list: VirtualList<Item>;
  readonly result: Result | null;
  /** Brings a row before the reader, who comes from above, or with −1 from below. */
  reveal(aligned: number, hit?: null, dir?: 1 | -1): boolean;
}

const PULSE_MS = 1_000;

export class Changes {
  /** The number of the change at which the reader is; −1 before the first. */
  active = -1;
  readonly #ctx: ChangesContext;
  /** The one that was jumped to a moment ago. */
  #pulsing = -1;
  #pulse: ReturnType<typeof setTimeout> | undefined;
  /** The first row of the one that was jumped to last. */
  #jumpedTo = -1;

  constructor(ctx: ChangesContext) {
    this.#ctx = ctx;
  }

  /** For other rows. */
  forget(): void {
    clearTimeout(this.#pulse);
    this.active = -1;
    this.#pulsing = -1;
    this.#jumpedTo = -1;
  }

  /** The row of the result at the top of the viewport. */
  get topRow(): number {
    const { result, list } = this.#ctx;
    const place = result?.shown.at(list.currentLine);
    return place?.aligned ?? place?.foldStart ?? 0;
  }

  /** The row that tells at which change the reader is: the one he jumped to, as long as he sees it, else the top one. */
  get row(): number {
    const { result, list } = this.#ctx;
    const jumped = this.#jumpedTo < 0 ? null : (result?.shown.find(this.#jumpedTo) ?? null);
    const top = list.currentLine;
    const isSeen = jumped !== null && jumped >= top && jumped <= top + list.linesPerPage + 1;
    return isSeen ? this.#jumpedTo : this.topRow;
  }

  /** Null while they are on their way. */
  get position(): ChangePosition | null {
    const changes = this.#ctx.result?.changes;
    if (!changes) return null;
    const index = changes.length > 0 ? Math.max(1, hunkIndexAt(changes, this.row) + 1) : 0;
    return { index, total: changes.length };
  }

  /** Goes to the next change, or with −1 to the one before, round and round. False when there is none. */
  seek(dir: 1 | -1): boolean {
    const changes = this.#ctx.result?.changes ?? [];
    const next = seekHunkIndex(changes, this.row, dir);
    return this.goTo(next >= 0 ? next : dir > 0 ? 0 : changes.length - 1, dir);
  }

  goTo(index: number, dir: 1 | -1 = 1): boolean {
    const change = this.#ctx.result?.changes?.[index];
    if (!change) return false;
    this.#jumpedTo = change[0];
    this.active = index;
    this.#pulsing = index;
    clearTimeout(this.#pulse);
    this.#pulse = setTimeout(() => {
      this.#pulsing = -1;
      this.#paint();
    }, PULSE_MS);
    return this.#ctx.reveal(change[0], null, dir);
  }

  /** Goes to another row of the change at which the reader is. */
  goOn(row: number): void {
    this.#jumpedTo = row;
    this.#ctx.reveal(row);
  }

  /** After the reader has moved. */
  follow(): void {
    const active = hunkIndexAt(this.#ctx.result?.changes ?? [], this.row);
    if (active === this.active) return;
    this.active = active;
    this.#paint();
  }

  #paint(): void {
    const { list, result } = this.#ctx;
    for (const row of list.win.querySelectorAll<HTMLElement>(':scope > [data-line-no]')) {
      this.mark(row, result?.shown.at(Number(row.dataset.lineNo))?.aligned ?? -1);
    }
  }

  /** Rows are drawn anew whenever the list moves, so each gets its marks from here. */
  mark(row: HTMLElement, aligned: number): void {
    const isIn = (index: number) => {
      const change = this.#ctx.result?.changes?.[index];
      return change !== undefined && aligned >= change[0] && aligned <= change[1];
    };
    if (isIn(this.active)) row.dataset.diffActive = '1';
    else delete row.dataset.diffActive;
    if (isIn(this.#pulsing)) row.dataset.diffFlash = '1';
    else delete row.dataset.diffFlash;
  }
}
