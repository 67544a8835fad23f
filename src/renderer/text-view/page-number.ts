/**
 * The page at which the reader is. Where lines wrap, nobody knows how many pages lie above: it is estimated by all lines that
 * were laid out so far. So a turned page counts by one, from the page that was left, and the estimate counts only for who
 * has come here in another way.
 */

import { MeasuredLines } from '../../core/text/measured-lines.ts';
import { atCountedPage, type PageStatus, paginationState } from '../../core/text/page-count.ts';
import type { DrawnRows } from '../../core/text/scroll-place.ts';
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

    const lines = this.#measured();
    const above = list.pixelsAbove(currentLine);
    const isAtEnd = list.pixelsBelow < 1;
    // Blank lines may be lower than a row, and yet no text counts fewer rows than lines.
    const rowsAbove = (line: number) => Math.max(line, lines.rowsAbove(line));
    const ratio = rowsAbove(totalLines) / totalLines;
    const estimate = paginationState({
      ...request,
      wrapped: true,
      wrapSample: { sampledLines: lines.count, renderedRows: ratio * lines.count },
      rowsAbove: rowsAbove(currentLine) + above / lineHeight,
      isAtEnd,
    });
    const turned = this.#turned;
    const isHere = turned?.moves === null || turned?.moves === list.moves;
    // The first page is the first one, however many were counted on the way back to it.
    if (!turned || !isHere || turned.pages !== this.#pages || currentLine + above < 1) return estimate;
    return atCountedPage(estimate, turned.index, isAtEnd);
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

  #measured(): MeasuredLines {
    const { list, look, host } = this.#view;
    const lines = this.#known();
    if (list.drawnRows === this.#seen) return lines;
    this.#seen = list.drawnRows;
    const rowLength = () => list.win.clientWidth / Number.parseFloat(host.style.fontSize);
    lines.see({ name: this.#layout, lineHeight: look.lineHeight, rowLength }, this.#seen);
    return lines;
  }

  #known(): MeasuredLines {
    const { rows, file, list, look } = this.#view;
    const { typeface, para } = look.options;
    const areAll = rows.chosen === null && rows.formatted === null;
    // Another preset sets the text so differently that a screen of it tells too little of the rest.
    const of = [areAll ? file.path : list.numbering, typeface, para].join();
    let known = areAll ? this.#all : this.#chosen;
    if (known?.of !== of) known = { of, lines: new MeasuredLines() };
    if (areAll) this.#all = known;
    else this.#chosen = known;
    return known.lines;
  }
}
