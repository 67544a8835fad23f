/**
 * The page at which the reader is. Where lines wrap, nobody knows how many pages lie above: it is estimated by all lines that
 * were laid out so far. So a turned page counts by one, from the page that was left, and every other number agrees with those
 * that were told before.
 */

import { MeasuredLines } from '../../core/text/measured-lines.ts';
import { atCountedPage, type PageStatus, paginationState } from '../../core/text/page-count.ts';
import type { DrawnRows } from '../../core/text/scroll-place.ts';
import { ToldRows } from '../../core/text/told-rows.ts';
import type { TextSurface } from './seams.ts';
import { layoutOf } from './wrapped-lines.ts';

/** The page to which the reader has turned. */
interface TurnedPage {
  readonly index: number;
  /** The rows and their layout: in others, the page has another number. */
  readonly pages: string;
  /** The list's number of that time: another one means that he has gone on in another way. Null while he turns. */
  readonly moves: number | null;
}

interface KnownLines {
  /** Which rows they are, and how they are set. */
  readonly of: string;
  readonly lines: MeasuredLines;
  /** By the layout and the height of a page. */
  readonly told: Map<string, ToldRows>;
  /** Of the layout that the reader sees. */
  current: ToldRows | null;
}

export class PageNumber {
  readonly #view: TextSurface;
  /** All lines of the file. What is known of them counts on after a filter, and when the file is read again. */
  #all: KnownLines | null = null;
  /** Those that a filter or an order has chosen, and formatted ones. */
  #chosen: KnownLines | null = null;
  /** What was measured last. Until they are laid out anew, these rows say nothing about another layout. */
  #seen: DrawnRows | null = null;
  #turned: TurnedPage | null = null;

  constructor(view: TextSurface) {
    this.#view = view;
  }

  get status(): PageStatus {
    const { list, host, look, count } = this.#view;
    const { currentLine, totalLines } = list;
    const { lineHeight } = look;
    const request = {
      currentLine,
      totalLines,
      linesExact: count.isExact,
      viewportHeight: host.clientHeight,
      lineHeight,
    };
    if (look.options.wrap !== 'on') {
      this.#all = this.#chosen = null;
      return paginationState(request);
    }

    const known = this.#measured();
    const told = this.#toldOf(known);
    const above = list.pixelsAbove(currentLine);
    const turned = this.#turned;
    const isHere = turned?.moves === null || turned?.moves === list.moves;
    // The first page is the first one, however many were counted on the way back to it.
    const isCounted = isHere && turned?.pages === this.#pages && currentLine + above >= 1;
    const counted = isCounted ? turned.index : null;
    const rowsAbove = told.goTo(
      { line: currentLine, above: above / lineHeight },
      counted === null ? null : counted * told.perPage,
    );
    const isAtEnd = list.pixelsBelow < 1;
    const ratio = told.above({ line: totalLines, above: 0 }) / totalLines;
    const estimate = paginationState({
      ...request,
      wrapped: true,
      wrapSample: { sampledLines: known.lines.count, renderedRows: ratio * known.lines.count },
      rowsAbove,
      isAtEnd,
    });
    return counted === null ? estimate : atCountedPage(estimate, counted, isAtEnd);
  }

  /** `turn` turns one page, and answers whether there was one. */
  turn(step: 1 | -1, turn: () => boolean): boolean {
    const before = this.#turned;
    const index = Math.max(0, this.status.pageIndex + step);
    const pages = this.#pages;
    this.#turned = { index, pages, moves: null };
    const isTurned = turn();
    this.#turned = isTurned ? { index, pages, moves: this.#view.list.moves } : before;
    return isTurned;
  }

  get #layout(): string {
    return `${layoutOf(this.#view)},${this.#view.look.lineHeight}`;
  }

  get #pages(): string {
    const { linesPerPage, numbering } = this.#view.list;
    return `${this.#layout},${linesPerPage},${numbering}`;
  }

  #measured(): KnownLines {
    const { list, look, host } = this.#view;
    const known = this.#known();
    if (list.drawnRows === this.#seen) return known;
    this.#seen = list.drawnRows;
    const rowLength = () => list.win.clientWidth / Number.parseFloat(host.style.fontSize);
    const layout = { name: this.#layout, lineHeight: look.lineHeight, rowLength };
    if (known.lines.see(layout, this.#seen)) return known;
    // Another program has put another text in the file.
    this.#all = this.#chosen = null;
    const anew = this.#known();
    anew.lines.see(layout, this.#seen);
    return anew;
  }

  #toldOf(known: KnownLines): ToldRows {
    const { linesPerPage } = this.#view.list;
    const layout = this.#layout;
    const name = `${layout},${linesPerPage}`;
    const told =
      known.told.get(name) ?? new ToldRows(linesPerPage, (line) => known.lines.rowsAbove(line, layout));
    known.told.set(name, told);
    if (known.current !== told) known.current?.leave();
    known.current = told;
    return told;
  }

  #known(): KnownLines {
    const { rows, file, list, look } = this.#view;
    const { typeface, para } = look.options;
    const areAll = rows.chosen === null && rows.formatted === null;
    // Another preset sets the text so differently that a screen of it tells too little of the rest.
    const of = [areAll ? file.path : list.numbering, typeface, para].join();
    let known = areAll ? this.#all : this.#chosen;
    if (known?.of !== of) known = { of, lines: new MeasuredLines(), told: new Map(), current: null };
    if (areAll) this.#all = known;
    else this.#chosen = known;
    return known;
  }
}
