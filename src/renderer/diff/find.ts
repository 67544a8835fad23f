/**
 * The find in a comparison, as the page knows it. The main process looks through all rows and tells its hits while it goes
 * on; what comes late for an older find changes nothing.
 */

import type {
  DiffSearchBatchEvent,
  DiffSearchDoneEvent,
  DiffSearchHit,
  DiffSearchOptions,
  DiffSide,
} from '../../bridge/families/diff.ts';
import { messageOf } from '../../core/app/faults.ts';
import { type FindSide, type HitRange, matchKey, seekHitIndex } from '../../core/diff/find.ts';
import type { FindMarks } from './words.ts';

export interface DiffSearchState {
  readonly active: boolean;
  readonly query: string;
  readonly caseSensitive: boolean;
  readonly side: FindSide;
  /** Hits so far. */
  readonly count: number;
  /** −1 before the first. */
  readonly current: number;
  readonly done: boolean;
  readonly scanned: number;
  readonly rows: number;
  /** There were too many hits. */
  readonly truncated: boolean;
  /** Not all rows were looked at. */
  readonly partial: boolean;
  readonly limit: number;
  readonly error: string | null;
  readonly hit: DiffSearchHit | null;
}

const NO_FIND: DiffSearchState = {
  active: false,
  query: '',
  caseSensitive: false,
  side: 'both',
  count: 0,
  current: -1,
  done: true,
  scanned: 0,
  rows: 0,
  truncated: false,
  partial: false,
  limit: 0,
  error: null,
  hit: null,
};

export interface FindContext {
  search(
    options: DiffSearchOptions,
  ): Promise<{ readonly error?: string | undefined; readonly total?: number }>;
  stopSearch(): void;
  /** The row of the result at the top of the viewport. */
  topRow(): number;
  /** Brings a hit before the reader. False when its row isn't there. */
  reveal(hit: DiffSearchHit): boolean;
  redraw(): void;
  onChange(state: DiffSearchState): void;
}

export class Find implements FindMarks {
  state = NO_FIND;
  readonly #ctx: FindContext;
  #id = 0;
  #hits: DiffSearchHit[] = [];
  /** By the text that they are in. */
  #inText = new Map<string, HitRange[]>();

  constructor(ctx: FindContext) {
    this.#ctx = ctx;
  }

  // What rows are drawn with

  get current(): number {
    return this.state.current;
  }

  get ofBothSides(): boolean {
    return this.state.side === 'both';
  }

  of(aligned: number, side: DiffSide, col: number | null = null): readonly HitRange[] {
    return this.#inText.get(matchKey(aligned, side, col)) ?? [];
  }

  // Searching

  run(query: string, caseSensitive = false, side: FindSide = 'both'): void {
    this.#forget();
    this.state = { ...NO_FIND, active: true, query, caseSensitive, side, done: query === '' };
    const id = this.#id;
    if (query !== '') {
      this.#ctx.search({ query, caseSensitive, side, searchId: id }).then(
        ({ error, total }) => {
          if (id !== this.#id) return;
          if (error !== undefined) this.#change({ error, done: true });
          else if (total !== undefined) this.state = { ...this.state, rows: total };
        },
        (error) => id === this.#id && this.#change({ error: messageOf(error), done: true }),
      );
    }
    this.#ctx.redraw();
    this.#change({});
  }

  /** The rows are others now, and so are the hits. */
  again(): void {
    const { query, caseSensitive, side } = this.state;
    if (query !== '') this.run(query, caseSensitive, side);
  }

  clear(): void {
    if (!this.state.active) return;
    this.#forget();
    this.state = NO_FIND;
    this.#ctx.redraw();
    this.#change({});
  }

  #forget(): void {
    // A new find ends the old one by itself; an empty one doesn't.
    if (!this.state.done) this.#ctx.stopSearch();
    this.#id++;
    this.#hits = [];
    this.#inText.clear();
  }

  takeBatch({ searchId, matches, scanned, total }: DiffSearchBatchEvent): void {
    if (searchId !== this.#id) return;
    for (const hit of matches) {
      const key = matchKey(hit.row, hit.side, hit.col);
      const ranges = this.#inText.get(key) ?? [];
      this.#inText.set(key, ranges);
      ranges.push({ start: hit.start, len: hit.len, index: this.#hits.length });
      this.#hits.push(hit);
    }
    this.state = { ...this.state, count: this.#hits.length, scanned, rows: total };
    if (matches.length > 0 && this.current < 0) this.#goToNearest();
    else if (matches.length > 0) this.#ctx.redraw();
    this.#change({});
  }

  takeEnd(end: DiffSearchDoneEvent): void {
    if (end.searchId !== this.#id) return;
    const { scanned, total, truncated = false, partial = false, limit = 0, error = null } = end;
    this.#change({ done: true, scanned, rows: total, truncated, partial, limit, error });
  }

  // From hit to hit

  /** Round and round. False without hits. */
  seek(dir: number): boolean {
    return this.#goTo(seekHitIndex(this.#hits.length, this.current, dir));
  }

  #goToNearest(): void {
    const top = this.#ctx.topRow();
    this.#goTo(
      Math.max(
        0,
        this.#hits.findIndex(({ row }) => row >= top),
      ),
    );
  }

  #goTo(index: number): boolean {
    const hit = this.#hits[index];
    if (!hit) return false;
    // Before the view moves: what it tells then is already about this hit.
    this.state = { ...this.state, current: index, hit };
    const isShown = this.#ctx.reveal(hit);
    this.#change(isShown ? {} : { current: -1, hit: null });
    return isShown;
  }

  #change(patch: Partial<DiffSearchState>): void {
    this.state = { ...this.state, ...patch };
    this.#ctx.onChange(this.state);
  }
}
