/**
 * The page at which the reader is. Where lines wrap, nobody knows how many pages lie above: it is estimated by all lines that
 * were laid out so far. So a turned page counts by one, from the page that was left, and the estimate counts only for who
 * has come here in another way.
 */

import { type MeasuredLines, NOTHING_MEASURED, withDrawn } from '../../core/text/measured-lines.ts';
import { atCountedPage, type PageStatus, paginationState } from '../../core/text/page-count.ts';
import type { DrawnRows } from '../../core/text/scroll-place.ts';
import type { TextSurface } from './seams.ts';
import { layoutOf } from './wrapped-lines.ts';

/** The page to which the reader has turned. */
interface TurnedPage {
  readonly index: number;
  readonly perPage: number;
  /** The list's number of that time: another one means that he has gone on in another way. Null while he turns. */
  readonly moves: number | null;
}

export class PageNumber {
  readonly #view: TextSurface;
  #layout = '';
  #measured: MeasuredLines = NOTHING_MEASURED;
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
    if (look.options.wrap !== 'on') return paginationState(request);

    this.#measure();
    const { count: lines, height } = this.#measured;
    const above = list.pixelsAbove(currentLine);
    const isAtEnd = list.pixelsBelow < 1;
    const estimate = paginationState({
      ...request,
      wrapped: true,
      wrapSample: { sampledLines: lines, renderedRows: Math.max(lines, height / lineHeight) },
      rowsAbove: above / lineHeight,
      isAtEnd,
    });
    const turned = this.#turned;
    const isHere = turned?.moves === null || turned?.moves === list.moves;
    // The first page is the first one, however many were counted on the way back to it.
    if (!turned || !isHere || turned.perPage !== estimate.perPage || currentLine + above < 1) return estimate;
    return atCountedPage(estimate, turned.index, isAtEnd);
  }

  /** `turn` turns one page, and answers whether there was one. */
  turn(step: 1 | -1, turn: () => boolean): boolean {
    const before = this.#turned;
    const { pageIndex, perPage } = this.status;
    const index = Math.max(0, pageIndex + step);
    this.#turned = { index, perPage, moves: null };
    const isTurned = turn();
    this.#turned = isTurned ? { index, perPage, moves: this.#view.list.moves } : before;
    return isTurned;
  }

  #measure(): void {
    const { list, look } = this.#view;
    const layout = `${layoutOf(this.#view)},${look.lineHeight},${list.numbering}`;
    if (layout !== this.#layout) {
      this.#layout = layout;
      this.#measured = NOTHING_MEASURED;
      this.#turned = null;
    }
    if (list.drawnRows === this.#seen) return;
    this.#seen = list.drawnRows;
    this.#measured = withDrawn(this.#measured, this.#seen);
  }
}
