/**
 * The page at which the reader is. Where lines wrap, nobody knows how many pages lie above: it is estimated by all lines that
 * were laid out so far. So a turned page counts by one, from the page that was left, a line to which the reader is led back
 * has the number that it had, and the estimate counts only for who has come here in another way.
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

interface Spot {
  readonly pages: string;
  readonly line: number;
  /** Rows of the line that are above the viewport. */
  readonly above: number;
}

/** Where the reader was, and the number that the page had there. */
interface Place extends Spot {
  readonly index: number;
}

interface KnownLines {
  /** Which rows they are, and how they are set. */
  readonly of: string;
  readonly lines: MeasuredLines;
  /** Where the reader is. */
  here: Place | null;
  /** Places from which he was led elsewhere. The one left last comes last. */
  readonly left: Place[];
  /** The one of them to which he was led back. */
  old: Place | undefined;
}

const MOST_LEFT = 50;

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
    const { lines } = known;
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
    const here = { pages: this.#pages, line: currentLine, above: above / lineHeight };
    const turned = this.#turned;
    const isHere = turned?.moves === null || turned?.moves === list.moves;
    const counted = isHere && turned?.pages === here.pages ? turned.index : this.#numberOfOld(known, here);
    // The first page is the first one, however many were counted on the way back to it.
    const isCounted = counted !== undefined && currentLine + above >= 1;
    const status = isCounted ? atCountedPage(estimate, counted, isAtEnd) : estimate;
    known.here = { ...here, index: status.pageIndex };
    return status;
  }

  /** Who is led to a hit and back finds the old number, whatever was measured on the way. */
  #numberOfOld(known: KnownLines, here: Spot): number | undefined {
    const { here: before, left } = known;
    const { linesPerPage } = this.#view.list;
    // Whoever is led to a line sees its beginning.
    const isHere = ({ pages, line, above }: Spot) =>
      pages === here.pages && line === here.line && Math.abs(above - here.above) < linesPerPage / 2;
    if (before?.pages !== here.pages || Math.abs(before.line - here.line) > linesPerPage) {
      known.old = left.findLast(isHere);
      if (before) left.push(before);
      if (left.length > MOST_LEFT) left.shift();
    }
    return known.old && isHere(known.old) ? known.old.index : undefined;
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

  #known(): KnownLines {
    const { rows, file, list, look } = this.#view;
    const { typeface, para } = look.options;
    const areAll = rows.chosen === null && rows.formatted === null;
    // Another preset sets the text so differently that a screen of it tells too little of the rest.
    const of = [areAll ? file.path : list.numbering, typeface, para].join();
    let known = areAll ? this.#all : this.#chosen;
    if (known?.of !== of) known = { of, lines: new MeasuredLines(), here: null, left: [], old: undefined };
    if (areAll) this.#all = known;
    else this.#chosen = known;
    return known;
  }
}
