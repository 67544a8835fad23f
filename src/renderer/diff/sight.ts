/**
 * Brings into sight what the reader was led to: a hit, or the first change of a row, however wide the row is. It waits until
 * the row was drawn for it: what the page shows before that still has the marks of the last place.
 */

import type { DiffSearchHit } from '../../bridge/families/diff.ts';
import type { VirtualList } from '../virtual-list/virtual-list.ts';
import { changedColumnOf, columnOfHit, type DrawnColumns } from './cells.ts';
import { startsOf } from './columns.ts';
import { characterWidth } from './fit.ts';
import type { Item, Result } from './result.ts';
import type { ReadRow } from './row-cache.ts';

/** The view that shows the rows. */
export interface SightContext {
  readonly list: VirtualList<Item>;
  readonly result: Result | null;
  /** What moves the text sideways. */
  readonly scroller: HTMLElement;
  /** Null for anything but tables. */
  readonly drawnColumns: DrawnColumns | null;
}

interface Target {
  readonly row: number;
  /** Null: the first change. */
  readonly hit: DiffSearchHit | null;
}

const CHANGES = '.diff-inline-del, .diff-inline-ins';

export class Sight {
  /** The row to which the reader was led last; −1 for none. It is drawn as far as it goes. */
  row = -1;
  readonly #ctx: SightContext;
  #target: Target | null = null;
  #isDrawn = false;

  constructor(ctx: SightContext) {
    this.#ctx = ctx;
  }

  /** To be called before the row is drawn with its marks. */
  lead(row: number, hit: DiffSearchHit | null): void {
    this.row = row;
    this.#target = { row, hit };
    this.#isDrawn = false;
    // A row that is known already is then drawn once, with the column that counts.
    const read = this.#ctx.result?.rows.kept(row);
    if (read) this.#reachColumn(read, hit);
  }

  forget(): void {
    this.row = -1;
    this.#target = null;
  }

  /** A row is being drawn. */
  draws(aligned: number): void {
    if (aligned === this.#target?.row) this.#isDrawn = true;
  }

  /** After each paint. In a wide table the column may have to be drawn first. */
  follow(): void {
    const { list, result, scroller } = this.#ctx;
    const target = this.#isDrawn ? this.#target : null;
    const read = target && result?.rows.kept(target.row);
    if (!result || !read) return;
    const line = list.win.querySelector(`:scope > [data-line-no="${result.shown.find(target.row)}"]`);
    if (!line) return;
    const { hit } = target;
    const { column, isDrawn } = this.#reachColumn(read, hit);
    if (!isDrawn) return;
    const change = column === null ? CHANGES : `[data-col="${column}"]`;
    const mark = line.querySelector(hit ? '.diff-hit-cur' : change);
    if (mark) bringIntoSight(mark, list.host, scroller);
    // All of an added or removed line has changed: it is read from its beginning.
    else if (!hit) scroller.scrollLeft = 0;
    if (mark || !hit) this.#target = null;
  }

  /**
   * The column of a hit or of a row's first change; null outside of tables, and for rows that came or went as a whole. One
   * that isn't drawn is brought near, and comes with the next paint.
   */
  #reachColumn(read: ReadRow, hit: DiffSearchHit | null): { column: number | null; isDrawn: boolean } {
    const { list, scroller, drawnColumns: columns } = this.#ctx;
    const column = columns && (hit ? columnOfHit(hit, read, columns) : changedColumnOf(read, columns));
    if (!columns || column === null) return { column: null, isDrawn: true };
    const isDrawn = column >= columns.window.from && column < columns.window.to;
    if (!isDrawn) scroller.scrollLeft = startsOf(columns.widths)[column]! * characterWidth(list.host);
    return { column, isDrawn };
  }
}

const MARGIN_PX = 100;
/** So near to the right edge something still shows. */
const EDGE_PX = 6;

/** Moves what scrolls sideways until a mark lies well inside what shows of its text, and not at all where it can be seen. */
function bringIntoSight(mark: Element, host: HTMLElement, scroller: Element): void {
  const box = mark.closest<HTMLElement>('.diff-side') ?? host;
  // The numbers stay where they are, and cover what lies under them.
  const numbers = mark.closest('.diff-side, .diff-line')!.querySelectorAll(':scope > .diff-line-no');
  const from = numbers[numbers.length - 1]?.getBoundingClientRect().right ?? 0;
  const to = box.getBoundingClientRect().left + box.clientWidth;
  const { left, right } = mark.getBoundingClientRect();
  const margin = Math.min(MARGIN_PX, (to - from) / 5);
  const isAtStart = right + scroller.scrollLeft < to - margin;
  if (left < from) scroller.scrollLeft = isAtStart ? 0 : scroller.scrollLeft + left - from - margin;
  else if (right > to - EDGE_PX) {
    // Of a mark wider than the window its beginning shows.
    scroller.scrollLeft += Math.min(right - to + margin, left - from - margin);
  }
}
