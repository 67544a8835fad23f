/**
 * The way through a row whose lines are too long to be drawn whole. What is drawn of it is the part around one change or one
 * hit; the changes in it come before the next change of the result.
 */

import type { DiffHunk, DiffSearchHit, DiffSought } from '../../bridge/families/diff.ts';
import { mayFail } from '../../core/app/faults.ts';
import { hunkIndexAt } from '../../core/diff/fold.ts';
import type { Changes } from './changes.ts';
import type { Result } from './result.ts';
import type { ReadRow } from './row-cache.ts';

/** The view that shows the rows. */
export interface StepsContext {
  readonly result: Result | null;
  readonly changes: Changes;
  reveal(row: number, hit: DiffSearchHit): boolean;
  /** Goes to the next change, whether in this row or in another. */
  seekChange(dir: 1 | -1): boolean;
}

const isLongChange = (read: ReadRow | undefined) => read?.part != null && read.row.status === 'changed';

/** Rows of one change that are looked at for the next long line. */
const REACH = 256;
/** These may have to be read first. */
const REACH_BACK = 32;

export class LongLineSteps {
  readonly #ctx: StepsContext;
  /** The last part that was asked for; what arrives for an older one leads nowhere. */
  #turn = 0;
  #isOnTheWay = false;
  /** The rows of a change are being looked through for its last long line. */
  #isEntering = false;
  /** Steps asked for before it was known where the next one leads. */
  #owed = 0;

  constructor(ctx: StepsContext) {
    this.#ctx = ctx;
  }

  /** To the next change within the rows of the one at which the reader is. False when there is none. */
  seek(dir: 1 | -1): boolean {
    const { result, changes } = this.#ctx;
    const { row } = changes;
    if (this.#isEntering) {
      this.#owed += dir;
      return true;
    }
    const change = result?.changes?.[hunkIndexAt(result.changes, row)];
    if (!result || !change || row > change[1]) return false;
    const read = result.rows.kept(row);
    const part = read?.part;
    if (isLongChange(read) && (this.#isOnTheWay || part!.changes === 0)) {
      this.#owed += dir;
      if (!this.#isOnTheWay) this.#show(row, { change: 0 });
      return true;
    }
    const next = part ? part.change + dir : -1;
    if (part && next >= 0 && next < part.changes) {
      this.#show(row, { change: next });
      return true;
    }
    for (let other = row + dir; this.#isIn(change, other) && Math.abs(other - row) <= REACH; other += dir) {
      if (!isLongChange(result.rows.kept(other))) continue;
      this.#show(other, { change: dir > 0 ? 0 : -1 });
      return true;
    }
    return false;
  }

  #isIn([first, last]: DiffHunk, row: number): boolean {
    return row >= first && row <= last;
  }

  /** After the reader has come to a change from outside: at its beginning, or going back at the end of its last long line. */
  async enter([first, last]: DiffHunk, dir: 1 | -1): Promise<void> {
    const { result } = this.#ctx;
    const turn = ++this.#turn;
    this.#isOnTheWay = false;
    this.#isEntering = dir < 0 && last > first;
    const from = dir > 0 ? first : Math.max(first, last - REACH_BACK);
    const rows = Array.from({ length: dir > 0 ? 1 : last - from + 1 }, (_, at) => from + at);
    const read = await Promise.resolve(result?.rows.read(rows)).catch(mayFail);
    if (turn !== this.#turn) return;
    this.#isEntering = false;
    const at = read?.findLastIndex(isLongChange) ?? -1;
    if (at >= 0) this.#show(from + at, { change: dir > 0 ? 0 : -1 });
    else this.#stepOn();
  }

  /** Has the part of a long line drawn in which a hit lies. */
  async showHit(hit: DiffSearchHit): Promise<void> {
    const { row, side, start, len } = hit;
    const { result } = this.#ctx;
    this.forget();
    const turn = this.#turn;
    const read = (await result?.rows.read([row]))?.[0];
    const drawn = read?.[side];
    if (turn !== this.#turn || !read?.part || !drawn || hit.col !== null) return;
    const isDrawn = start >= drawn.from && start + len <= drawn.from + drawn.text.length;
    if (!isDrawn) this.#show(row, { side, start, end: start + len }, hit);
  }

  #show(row: number, sought: DiffSought, hit: DiffSearchHit | null = null): void {
    const { result } = this.#ctx;
    const turn = ++this.#turn;
    this.#isOnTheWay = true;
    result!.rows
      .showPart(row, sought)
      .catch(mayFail)
      .then((read) => {
        if (turn !== this.#turn) return;
        this.#isOnTheWay = false;
        if (!read || result !== this.#ctx.result) return this.forget();
        if (hit) this.#ctx.reveal(row, hit);
        else this.#ctx.changes.goOn(row);
        this.#stepOn();
      });
  }

  #stepOn(): void {
    const dir = Math.sign(this.#owed);
    this.#owed -= dir;
    if (dir !== 0) this.#ctx.seekChange(dir as 1 | -1);
  }

  /** Whatever was on the way: the reader has gone elsewhere. */
  forget(): void {
    this.#turn++;
    this.#isOnTheWay = false;
    this.#isEntering = false;
    this.#owed = 0;
  }
}
