/**
 * Brings into sight what the reader was led to: a hit, or the changes of a row, however wide the row is. It waits until the
 * row was drawn for it: what the page shows before that still has the marks of the last place. In a wide table the changed
 * cells of the rows on the screen come one window after the other, from left to right.
 */

import type { DiffSearchHit } from '../../bridge/families/diff.ts';
import { hunkIndexAt } from '../../core/diff/fold.ts';
import type { VirtualList } from '../virtual-list/virtual-list.ts';
import { changedColumnsOf, columnOfHit, type DrawnColumns } from './cells.ts';
import { startsOf } from './column-boxes.ts';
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
  /** Null: the first change, or with −1 for `dir` the last changed cells. */
  readonly hit: DiffSearchHit | null;
  readonly dir: 1 | -1;
  /** Changed cells to which the reader has gone on. */
  readonly column?: number;
}

const CHANGES = '.diff-inline-del, .diff-inline-ins';

export class Sight {
  /** The row to which the reader was led last; −1 for none. It is drawn as far as it goes. */
  row = -1;
  readonly #ctx: SightContext;
  #target: Target | null = null;
  /** What was brought into sight last. */
  #reached: Target | null = null;
  #isDrawn = false;

  constructor(ctx: SightContext) {
    this.#ctx = ctx;
  }

  /** To be called before the row is drawn with its marks, in the middle of the viewport. */
  lead(row: number, hit: DiffSearchHit | null, dir: 1 | -1 = 1): void {
    const { result, list } = this.#ctx;
    this.row = row;
    this.#target = { row, hit, dir };
    this.#isDrawn = false;
    // Rows that are known already are then drawn once, with the column that counts.
    const read = result?.rows.kept(row);
    const top = (result?.shown.find(row) ?? 0) - Math.floor(list.linesPerPage / 2);
    if (read) this.#reachColumn(read, this.#target, Math.max(0, top));
  }

  forget(): void {
    this.row = -1;
    this.#target = this.#reached = null;
  }

  /**
   * The rows are about to be drawn in another way, from their left edge. What the reader was led to comes into sight again, as
   * long as its row is on the screen: that row of the list, else null.
   */
  keep(): number | null {
    const { list, result } = this.#ctx;
    const target = this.#target ?? this.#reached;
    const row = target && result ? result.shown.find(target.row) : null;
    const top = list.currentLine;
    // The viewport may have become lower by a row or two.
    if (row === null || row < top || row > top + list.linesPerPage + 1) return null;
    this.#target = target;
    this.#isDrawn = false;
    return row;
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
    const { column, isDrawn } = this.#reachColumn(read, target, list.currentLine);
    if (!isDrawn) return;
    const change = column === null ? CHANGES : `[data-col="${column}"]`;
    const mark = line.querySelector(hit ? '.diff-hit-cur' : change);
    if (mark) bringIntoSight(mark, list.host, scroller);
    // All of an added or removed line has changed: it is read from its beginning.
    else if (!hit) scroller.scrollLeft = 0;
    if (!mark && hit) return;
    this.#reached = target;
    this.#target = null;
  }

  /**
   * The column of a hit or of the changes around a row; null outside of tables. One that isn't drawn is brought near, and
   * comes with the next paint.
   */
  #reachColumn(
    read: ReadRow,
    { row, hit, dir, column: wanted }: Target,
    top: number,
  ): { column: number | null; isDrawn: boolean } {
    const { list, scroller, drawnColumns: columns } = this.#ctx;
    if (!columns) return { column: null, isDrawn: true };
    const changed = () => wanted ?? this.#changedCells(row, top).at(dir > 0 ? 0 : -1)?.column ?? null;
    const column = hit ? columnOfHit(hit, read, columns) : changed();
    if (column === null) return { column, isDrawn: true };
    const isDrawn = column >= columns.window.from && column < columns.window.to;
    const start = startsOf(columns.widths)[column]! * characterWidth(list.host);
    if (!isDrawn) scroller.scrollLeft = start - MARGIN_PX;
    return { column, isDrawn };
  }

  /** By column, the first cell that has changed in the rows of one change on the screen, `top` being the first of these. */
  #changedCells(row: number, top: number): ChangedCell[] {
    const { list, result, drawnColumns: columns } = this.#ctx;
    const change = result?.changes?.[hunkIndexAt(result.changes, row)];
    if (!result || !columns || !change) return [];
    const cells = new Map<number, ChangedCell>();
    for (let line = top; line < top + list.linesPerPage; line++) {
      const aligned = result.shown.at(line)?.aligned ?? -1;
      const read = aligned >= change[0] && aligned <= change[1] ? result.rows.kept(aligned) : undefined;
      for (const column of read ? changedColumnsOf(read, columns) : []) {
        if (!cells.has(column)) cells.set(column, { column, read: read! });
      }
    }
    return [...cells.values()].sort((a, b) => a.column - b.column);
  }

  /** On to changed cells beside the viewport, in the rows around one. Null when there are none. */
  seekBeside(row: number, dir: 1 | -1): ChangedCell | null {
    const { list, scroller, drawnColumns: columns } = this.#ctx;
    const body = list.win.querySelector('.diff-cells');
    if (!body || !columns || this.#target) return null;
    const { from, to, margin } = spanAround(body, list.host);
    const character = characterWidth(list.host);
    const starts = startsOf(columns.widths);
    const start = body.getBoundingClientRect().left + Number.parseFloat(getComputedStyle(body).paddingLeft);
    const edgesOf = (column: number) => {
      const left = start + starts[column]! * character;
      return [left, left + columns.widths[column]! * character] as const;
    };
    const isBeside = ({ column }: ChangedCell) => {
      const [left, right] = edgesOf(column);
      return dir > 0 ? Math.min(right, left + margin) > to - EDGE_PX : left < from - EDGE_PX;
    };
    const beside = this.#changedCells(row, list.currentLine).filter(isBeside);
    const next = beside.at(dir > 0 ? 0 : -1);
    if (!next) return null;
    const [left, right] = edgesOf(next.column);
    const before = scroller.scrollLeft;
    // As many of the others as possible come along.
    scroller.scrollLeft += Math.min(
      left - from - margin,
      dir > 0 ? Number.POSITIVE_INFINITY : right - to + margin,
    );
    // At the end of the rows there is no more to be seen.
    if (Math.abs(scroller.scrollLeft - before) < EDGE_PX) return null;
    this.#reached = { row, hit: null, dir, column: next.column };
    return next;
  }
}

export interface ChangedCell {
  /** Its place among the columns of the comparison. */
  readonly column: number;
  readonly read: ReadRow;
}

const MARGIN_PX = 100;
/** So near to the right edge something still shows. */
const EDGE_PX = 6;

/** The edges between which the text shows that an element stands in. */
function spanAround(element: Element, host: HTMLElement) {
  const box = element.closest<HTMLElement>('.diff-side') ?? host;
  // The numbers stay where they are, and cover what lies under them.
  const numbers = element.closest('.diff-side, .diff-line')!.querySelectorAll(':scope > .diff-line-no');
  const from = numbers[numbers.length - 1]?.getBoundingClientRect().right ?? 0;
  const to = box.getBoundingClientRect().left + box.clientWidth;
  return { from, to, margin: Math.min(MARGIN_PX, (to - from) / 5) };
}

/** Moves what scrolls sideways until a mark lies well inside what shows of its text, and not at all where it can be seen. */
function bringIntoSight(mark: Element, host: HTMLElement, scroller: Element): void {
  const { from, to, margin } = spanAround(mark, host);
  const { left, right } = mark.getBoundingClientRect();
  const isAtStart = right + scroller.scrollLeft < to - margin;
  if (left < from) scroller.scrollLeft = isAtStart ? 0 : scroller.scrollLeft + left - from - margin;
  else if (right > to - EDGE_PX) {
    // A mark wider than the window shows its beginning.
    scroller.scrollLeft += Math.min(right - to + margin, left - from - margin);
  }
}
