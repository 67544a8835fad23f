/**
 * Keeps the reader's place in a list: the row at the top of the viewport and the pixels of it above. `follow` moves the
 * place as the element scrolls, `hang` puts the drawn rows where it asks for them, and `settle` sets the scroll bar to
 * it, which happens only while nobody scrolls. Where all rows have one height and fit the scroll range, bar and place
 * are row × line height at any moment.
 */

import { elementHeightLimit } from '../../core/text/large-file-limits.ts';
import {
  type BarRequest,
  barAt,
  bottomOf,
  type DrawnRows,
  endOf,
  endPlace,
  fillsViewport,
  keepInText,
  lineTop,
  nextPageOffset,
  offsetOf,
  placeAt,
  placeOnBar,
  type ReadingPlace,
  TOP,
} from '../../core/text/scroll-place.ts';
import { currentLineAt, scrollHeightOf, scrollTopForLine } from '../../core/text/virtual-window.ts';
import {
  type DrawnWindow,
  evenRows,
  hangWindow,
  measureRows,
  NOTHING_DRAWN,
  offsetAmong,
  type Pane,
} from './pane.ts';
import type { ThumbWatch } from './thumb.ts';

/** What the place is measured in; read anew at every use, since owners change it. */
export interface ListGeometry extends Pane {
  readonly host: HTMLElement;
  readonly lineHeight: number;
  readonly flow: boolean;
  /** Rows that scroll. Row numbers count from the first of them. */
  readonly scrollableLines: number;
}

export type Align = 'top' | 'center';

/** Where the viewport's top goes once the rows around the place are measured. */
type Arrival = (drawn: DrawnWindow, offset: number) => number;

/** A step of more viewports in one frame doesn't come from the wheel: the scroll position was set. */
const JUMP_SCREENS = 8;

export class PlaceKeeper {
  place: ReadingPlace = TOP;
  /** Raised whenever the reader scrolls or is taken elsewhere. Rows that change around him raise nothing. */
  moves = 0;
  private drawn: DrawnWindow = NOTHING_DRAWN;
  /** The scroll position at which `place` holds. */
  private barTop = 0;
  private arrival: Arrival | null = null;
  /** Where the drawn rows hang, in px of the scrolling content. */
  private hungAt = 0;
  /**
   * After a jump, the viewport's top among the rows of the old place: these stay where they are seen until those of the new
   * one can take their place.
   */
  private stayingAt: number | null = null;
  private scrolling = false;
  /** Since the last scrolling, keys and jumps have set the page. */
  private isTurned = true;
  private readonly list: ListGeometry;
  private readonly thumb: ThumbWatch;

  constructor(list: ListGeometry, thumb: ThumbWatch) {
    this.list = list;
    this.thumb = thumb;
  }

  // Scrolling

  /** Takes over what the element has scrolled since the place was last known. */
  follow(): void {
    const { host, spacer } = this.list;
    const scrollTop = host.scrollTop;
    const moved = scrollTop - this.barTop;
    if (moved === 0) return;
    // The engine rounds to pixels of the screen, and pushes the bar where its range has become shorter: nobody moves then.
    const isRounded = Math.abs(moved) * devicePixelRatio < 0.9;
    const isPushed = this.barTop > host.scrollHeight - host.clientHeight + 1;
    if (!isRounded && !isPushed) {
      this.moves++;
      this.stayingAt = null;
    }
    this.barTop = scrollTop;
    this.scrolling = true;
    this.isTurned = false;
    if (!this.elastic) {
      this.place = this.placeOfScroll();
    } else if (this.thumb.held || Math.abs(moved) > JUMP_SCREENS * host.clientHeight) {
      this.place = placeOnBar({ height: spacer.offsetHeight, scrollTop }, this.request);
    } else {
      const offset = offsetOf(this.place, this.drawn);
      const { row, inside } = this.place;
      this.place = offset === null ? { row, inside: inside + moved } : placeAt(offset + moved, this.drawn);
    }
  }

  /** Scrolling has ended: from now on the bar may move to where the reader is. */
  rest(): void {
    if (this.thumb.held) return;
    this.follow();
    this.scrolling = false;
  }

  // Moving

  goTo(row: number, align: Align): void {
    if (!this.elastic) this.moveBar(this.scrollTopOf(row, align));
    else if (align === 'top') this.moveTo({ row, inside: 0 });
    // Rows are a line high, or higher: those that fill the viewport are drawn together, whatever they turn out to measure.
    else this.moveTo({ row: Math.max(0, row - this.linesAbove), inside: 0 }, this.inTheMiddle(row));
  }

  goToEnd(): void {
    if (!this.elastic) this.moveBar(this.scrollHeight);
    else this.moveTo(this.end);
  }

  moveBy(pixels: number, arrival: Arrival | null = null): void {
    this.follow();
    const { row, inside } = this.place;
    if (!this.elastic) this.moveBar(this.list.host.scrollTop + pixels);
    else this.moveTo({ row, inside: inside + pixels }, arrival);
  }

  /** About so many pixels: a line of wrapped text then begins at the top. */
  moveByLines(pixels: number): void {
    this.moveBy(pixels, this.toLineTop(Math.round));
  }

  /** For rows that wrap. False at the end of the text. */
  nextPage(): boolean {
    this.follow();
    const { host, lineHeight, scrollableLines } = this.list;
    const offset = offsetOf(this.place, this.drawn);
    const next = offset === null ? null : nextPageOffset(offset, this.drawn, lineHeight, host.clientHeight);
    if (next !== null) this.moveTo(placeAt(next, this.drawn));
    else if (offset === null) this.moveBy(host.clientHeight);
    else if (endOf(this.drawn) >= scrollableLines) return false;
    // The rows below these are still on their way: nobody has seen them.
    else this.moveTo({ row: endOf(this.drawn), inside: 0 });
    return true;
  }

  /** The page before begins with a whole line, and its last line is followed by the first one shown now. */
  prevPage(): boolean {
    this.follow();
    const { row, inside } = this.place;
    if (row === 0 && inside < 1) return false;
    this.moveTo({ row, inside: inside - this.list.host.clientHeight }, this.toLineTop(Math.ceil));
    return true;
  }

  private moveTo(place: ReadingPlace, arrival: Arrival | null = null): void {
    this.moves++;
    this.place = place;
    this.arrival = arrival;
    this.scrolling = false;
    this.isTurned = true;
    // The row is not in the page, so its height is unknown: the bar goes to where rows of one line would put it.
    if (offsetOf(place, this.drawn) === null) this.leaveFor(this.scrollTopOf(place.row));
  }

  private moveBar(scrollTop: number): void {
    this.moves++;
    this.leaveFor(scrollTop);
    this.place = this.placeOfScroll();
  }

  private leaveFor(scrollTop: number): void {
    const unseen = bottomOf(this.drawn) - this.list.host.clientHeight;
    this.stayingAt ??= Math.max(0, Math.min(unseen, this.barTop - this.hungAt));
    this.setBar(scrollTop);
  }

  /** The rows of the new place are still on their way. */
  stay(): void {
    if (this.stayingAt !== null) this.hangAt(this.barTop - this.stayingAt);
  }

  private setPosition(scrollTop: number): void {
    this.setBar(scrollTop);
    this.place = this.placeOfScroll();
  }

  // Changes of the rows

  /** Other rows, or another number of them: the place stays, or else the position of the bar. */
  relayout(keepPlace: boolean): void {
    const { host } = this.list;
    this.setHeight(this.scrollHeight);
    if (!keepPlace) {
      this.barTop = host.scrollTop;
      this.place = this.elastic
        ? placeOnBar({ height: this.scrollHeight, scrollTop: this.barTop }, this.request)
        : this.placeOfScroll();
    } else if (this.elastic) {
      // An estimate had promised more rows than there are.
      if (this.place.row >= this.list.scrollableLines) this.place = this.end;
      this.setBar(this.scrollTopOf(this.place.row));
    } else {
      this.setPosition(Math.round(this.scrollTopOf(this.place.row) + this.place.inside));
    }
  }

  reset(): void {
    this.startAt(TOP);
    this.setBar(0);
  }

  /** The row at the top has another number. The bar moves at once where it counts rows, else when scrolling rests. */
  renumber(row: number): void {
    this.startAt({ row, inside: this.place.inside });
    if (!this.elastic) this.relayout(true);
  }

  /** Row numbers mean other rows from here on: nothing that was measured holds. */
  startAt(place: ReadingPlace): void {
    this.place = place;
    this.arrival = null;
    this.stayingAt = null;
    this.isTurned = true;
    this.drawn = NOTHING_DRAWN;
  }

  /** New rows are in the page, from `start` on. */
  drawnAnew(start: number): void {
    const { win, host, flow, lineHeight } = this.list;
    const previous = this.drawn;
    const offset = offsetOf(this.place, previous);
    this.stayingAt = null;
    this.drawn = flow ? measureRows(win, start) : evenRows(start, win.childElementCount, lineHeight);
    if (!flow || offset === null || this.arrival) return;
    const held = offsetAmong(this.drawn, previous, offset, host.clientHeight);
    if (held !== null) this.place = placeAt(held, this.drawn);
  }

  /** Hangs the drawn rows where the place asks for them. False when they don't fill the viewport. */
  hang(): boolean {
    const { isComplete, offset } = this.hangRows();
    if (this.stayingAt === null) this.leaveOutCutLines(this.list.flow && this.isTurned ? offset : null);
    return isComplete;
  }

  /** `offset` is the viewport's among the rows; null while they are not those of the place. */
  private hangRows(): { readonly isComplete: boolean; readonly offset: number | null } {
    const { list, drawn } = this;
    const viewport = list.host.clientHeight;
    if (!this.elastic) {
      this.setHeight(this.scrollHeight);
      const top = drawn.start * list.lineHeight;
      this.arrive(top, fillsViewport(this.barTop - top, drawn, viewport, list.scrollableLines));
      return { isComplete: true, offset: null };
    }
    const wanted = offsetOf(this.place, drawn);
    if (wanted === null) {
      // These rows were asked for before the bar moved on: they hang at their own position until the next ones come.
      this.arrive(this.scrollTopOf(drawn.start), false);
      return { isComplete: true, offset: null };
    }
    const arrived = this.arrival?.(drawn, wanted) ?? wanted;
    const offset = keepInText(arrived, drawn, viewport, list.scrollableLines);
    this.place = placeAt(offset, drawn);
    const isComplete = fillsViewport(offset, drawn, viewport, list.scrollableLines);
    if (isComplete) {
      this.arrival = null;
      if (!this.scrolling || this.isShortOfRoom(offset)) this.settle(offset);
    }
    this.arrive(this.barTop - offset, isComplete);
    return { isComplete, offset };
  }

  /** Hangs the rows at their own position, unless they are still those of a place that was left. */
  private arrive(top: number, isComplete: boolean): void {
    if (isComplete) this.stayingAt = null;
    if (this.stayingAt === null) this.hangAt(top);
    else this.stay();
  }

  private hangAt(top: number): void {
    this.hungAt = top;
    hangWindow(this.list, top, bottomOf(this.drawn), this.list.host.clientHeight);
  }

  /** On a page that was turned whole lines stand: those that its edges cut show when somebody scrolls. */
  private leaveOutCutLines(offset: number | null): void {
    const { drawn } = this;
    const { host, win, lineHeight } = this.list;
    // Read before anything is written, or the page would be laid out once more.
    const viewport = host.clientHeight;
    host.classList.toggle('whole-lines', offset !== null);
    const top = offset === null ? 0 : lineTop(offset, drawn, lineHeight, Math.ceil);
    const bottom = offset === null ? 0 : lineTop(offset + viewport, drawn, lineHeight, Math.floor);
    // A line taller than the viewport is never whole.
    win.style.clipPath = top < bottom ? `inset(${top}px -1em ${bottomOf(drawn) - bottom}px)` : '';
  }

  pixelsAbove(row: number): number {
    const { place, drawn } = this;
    const offset = offsetOf(place, drawn);
    const height = heightOf(drawn, row);
    if (height === null || offset === null) return row === place.row ? Math.max(0, place.inside) : 0;
    return Math.max(0, Math.min(height, offset - drawn.edges[row - drawn.start]!));
  }

  get pixelsBelow(): number {
    const { place, drawn, list } = this;
    const offset = offsetOf(place, drawn);
    if (offset === null || endOf(drawn) < list.scrollableLines) return Number.POSITIVE_INFINITY;
    return bottomOf(drawn) - offset - list.host.clientHeight;
  }

  get drawnRows(): DrawnRows {
    return this.drawn;
  }

  /** The height of all rows in the page together, in px, none counted higher than `most`. */
  heightOfRows(most = Number.POSITIVE_INFINITY): number {
    const { edges } = this.drawn;
    return edges.reduce((sum, edge, index) => sum + Math.min(most, edge - (edges[index - 1] ?? 0)), 0);
  }

  // The scroll bar

  private settle(offset: number): void {
    if (this.thumb.held) return;
    const bar = barAt(offset, this.drawn, this.request);
    this.setHeight(bar.height);
    if (Math.abs(bar.scrollTop - this.barTop) >= 1) this.setBar(bar.scrollTop);
  }

  /** Whether the bar is near its end before the text is: only then is it moved while somebody scrolls. */
  private isShortOfRoom(offset: number): boolean {
    const viewport = this.list.host.clientHeight;
    const bar = barAt(offset, this.drawn, this.request);
    const below = this.list.spacer.offsetHeight - viewport - this.barTop;
    return (
      this.barTop < Math.min(viewport / 2, bar.scrollTop - 1) ||
      below < Math.min(viewport / 2, bar.height - viewport - bar.scrollTop - 1)
    );
  }

  /** The engine rounds the position to pixels of the screen and keeps it in range, so it is read back. */
  private setBar(scrollTop: number): void {
    const { host } = this.list;
    host.scrollTop = scrollTop;
    this.barTop = host.scrollTop;
  }

  private setHeight(px: number): void {
    const height = `${px}px`;
    if (this.list.spacer.style.height !== height) this.list.spacer.style.height = height;
  }

  // Arithmetic

  /** Whether bar and text can go apart: rows differ in height, or one pixel of the bar stands for several. */
  private get elastic(): boolean {
    const { flow, scrollableLines, lineHeight } = this.list;
    return flow || scrollableLines * lineHeight > elementHeightLimit(devicePixelRatio);
  }

  private get end(): ReadingPlace {
    return endPlace(this.list.scrollableLines, this.list.host.clientHeight);
  }

  private get scrollHeight(): number {
    const { scrollableLines, lineHeight } = this.list;
    return scrollHeightOf(scrollableLines, lineHeight, elementHeightLimit(devicePixelRatio));
  }

  private get request(): BarRequest {
    const { scrollableLines, lineHeight, host } = this.list;
    return {
      totalRows: scrollableLines,
      lineHeight,
      viewportHeight: host.clientHeight,
      heightLimit: elementHeightLimit(devicePixelRatio),
    };
  }

  private scrollTopOf(row: number, align: Align = 'top'): number {
    const { totalRows, lineHeight, viewportHeight, heightLimit } = this.request;
    return scrollTopForLine(row, lineHeight, totalRows, viewportHeight, align, heightLimit);
  }

  /** Positions come back off by a fraction of a pixel at 125 % and 150 %, which must not cost a row. */
  private placeOfScroll(): ReadingPlace {
    const { lineHeight, scrollableLines, host } = this.list;
    const top = Math.round(this.barTop);
    const row = currentLineAt(top, lineHeight, scrollableLines, host.clientHeight);
    return { row, inside: top - row * lineHeight };
  }

  private toLineTop(toLine: (lines: number) => number): Arrival {
    return (drawn, offset) =>
      offset < 0 && drawn.start > 0 ? offset : lineTop(offset, drawn, this.list.lineHeight, toLine);
  }

  private get linesAbove(): number {
    return Math.floor(this.list.host.clientHeight / this.list.lineHeight / 2);
  }

  /** The row's middle in the viewport's; a row of one line as many whole lines below the top as fit half of it. */
  private inTheMiddle(row: number): Arrival {
    return (drawn, offset) => {
      const height = heightOf(drawn, row);
      if (height === null) return offset;
      const { lineHeight } = this.list;
      const above = this.linesAbove * lineHeight - (height - lineHeight) / 2;
      return drawn.edges[row - drawn.start]! - Math.max(0, above);
    };
  }
}

function heightOf(drawn: DrawnWindow, row: number): number | null {
  const [top, bottom] = drawn.edges.slice(row - drawn.start, row - drawn.start + 2);
  return row < drawn.start || top === undefined || bottom === undefined ? null : bottom - top;
}
