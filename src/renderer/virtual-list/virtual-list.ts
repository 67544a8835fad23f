/**
 * A list of any length in one scrolling element, with only a screen of rows and a few more in the page: painting,
 * scrolling and jumping cost the same for a thousand rows and for a hundred million. The owner brings the items and
 * draws the rows; where the reader is, the `PlaceKeeper` knows.
 *
 * Row numbers are absolute in the interface. The first `lineOffset` rows don't scroll: a table shows them in a frozen
 * header.
 */

import { mayFail } from '../../core/app/faults.ts';
import { OVERSCAN } from '../../core/text/large-file-limits.ts';
import { lineOfPage, linesPerPage, pageOfLine, type WrapSample } from '../../core/text/page-count.ts';
import type { DrawnRows } from '../../core/text/scroll-place.ts';
import {
  computeWindow,
  lineOfProgress,
  progressOfLine,
  type VirtualWindowRange,
  windowChanged,
} from '../../core/text/virtual-window.ts';
import { setChildren } from '../dom/children.ts';
import { createPane } from './pane.ts';
import { type Align, type ListGeometry, PlaceKeeper } from './place-keeper.ts';
import { type ThumbWatch, watchThumb } from './thumb.ts';

export type { Align };

export interface VirtualListOptions<Item> {
  /** Row height in px. */
  readonly lineHeight: number;
  readonly fetchLines: FetchRows<Item>;
  readonly renderLine: RenderRow<Item>;
  /** Rows beyond each edge of the viewport. */
  readonly overscan?: number;
  /** Rows take the height of their content. */
  readonly flow?: boolean;
  /** Whether a row may stay while others scroll in, as long as its item is the same and no paint is forced. */
  readonly keepsRows?: () => boolean;
}

/**
 * The items from an absolute row on: at once when they are at hand, so that they show in this very frame. A late answer
 * that fails or is no list leaves the rows on the screen as they are. Every paint asks, also one of no rows.
 */
export type FetchRows<Item> = (
  start: number,
  count: number,
) => readonly Item[] | undefined | Promise<readonly Item[] | null>;

/** Unless the owner `keepsRows`, none is reused: whatever a row shows must come from the owner at every paint. */
export type RenderRow<Item> = (item: Item, row: number) => HTMLElement;

const DONE = Promise.resolve();

/** Rows of unforeseen heights may take a few paints until they fill the viewport. */
const MAX_PASSES = 12;

export class VirtualList<Item = string> implements ListGeometry {
  readonly host: HTMLElement;
  readonly spacer: HTMLElement;
  readonly win: HTMLElement;
  /** Takes effect, as `flow` does, with the next total. */
  lineHeight: number;
  flow: boolean;
  totalLines = 0;
  lineOffset = 0;
  /** Raised whenever row numbers come to mean other rows. */
  numbering = 0;

  private readonly overscan: number | undefined;
  private readonly fetchLines: FetchRows<Item>;
  private renderLine: RenderRow<Item>;
  private readonly keepsRows: () => boolean;
  private listener: (() => void) | null = null;
  private readonly thumb: ThumbWatch;
  private readonly reader: PlaceKeeper;

  /** The range last asked for; null asks again. */
  private wanted: VirtualWindowRange | null = null;
  /** Requests are numbered; `painted` is the newest whose rows are in the page. */
  private asked = 0;
  painted = 0;
  /** The newest request for rows that are all built anew. */
  private forced = 0;
  /** What the rows in the page were built from, for those that stay while others come. */
  private drawn: { readonly first: number; readonly items: readonly Item[] } = { first: 0, items: [] };
  private unanswered = 0;
  private behind = false;
  private passes = 0;

  private pixelRatio = devicePixelRatio;
  private frame = 0;
  private preparing: ReturnType<typeof setTimeout> | undefined;
  private widest = 0;
  private readonly listening = new AbortController();
  private readonly resizes = new ResizeObserver(() => this.onResize());

  constructor(host: HTMLElement, options: VirtualListOptions<Item>) {
    this.host = host;
    this.lineHeight = options.lineHeight;
    this.flow = options.flow ?? false;
    this.overscan = options.overscan;
    this.fetchLines = options.fetchLines;
    this.renderLine = options.renderLine;
    this.keepsRows = options.keepsRows ?? (() => false);
    const { spacer, win } = createPane(host);
    this.spacer = spacer;
    this.win = win;
    this.thumb = watchThumb(host, () => this.onRest());
    this.reader = new PlaceKeeper(this, this.thumb);

    const passive = { signal: this.listening.signal, passive: true };
    host.addEventListener('scroll', () => this.onScroll(), passive);
    host.addEventListener('scrollend', () => this.onRest(), passive);
    this.resizes.observe(host);
  }

  /** One listener; it hears of every render, also when no row has changed. */
  onChange(listener: () => void): void {
    this.listener = listener;
  }

  // Where the reader is

  get scrollableLines(): number {
    return Math.max(0, this.totalLines - this.lineOffset);
  }

  /** The row at the top of the viewport. */
  get currentLine(): number {
    this.reader.follow();
    const last = Math.max(0, this.scrollableLines - 1);
    return this.lineOffset + Math.max(0, Math.min(last, this.reader.place.row));
  }

  /** How much of a row is above the viewport; 0 for rows that begin in it or below. */
  pixelsAbove(row: number): number {
    return this.reader.pixelsAbove(row - this.lineOffset);
  }

  /** How much text is below the viewport, in px: infinite while its last row isn't in the page, negative for a short one. */
  get pixelsBelow(): number {
    this.reader.follow();
    return this.reader.pixelsBelow;
  }

  /** Changes whenever the reader moves. Whoever moves only the text under him sets the old number again. */
  get moves(): number {
    this.reader.follow();
    return this.reader.moves;
  }
  set moves(count: number) {
    this.reader.moves = count;
  }

  get progress(): number {
    return progressOfLine(this.currentLine - this.lineOffset, this.scrollableLines);
  }

  get linesPerPage(): number {
    return linesPerPage(this.host.clientHeight, this.lineHeight);
  }

  get currentPage(): number {
    return pageOfLine(this.currentLine - this.lineOffset, this.linesPerPage);
  }

  // Moving

  /** Shows a row at the top of the viewport or in its middle; a row of the last screen shows the end. Done as `render` is. */
  gotoLine(line: number, align: Align = 'top', force = false): Promise<void> {
    const last = Math.max(0, this.scrollableLines - 1);
    const row = Math.floor(Math.max(0, Math.min(last, line - this.lineOffset))) || 0;
    this.reader.goTo(row, align);
    return this.render(force);
  }

  /** Shows the end of the last row, which may be taller than the viewport. */
  gotoEnd(): void {
    this.reader.goToEnd();
    void this.render();
  }

  restoreProgress(ratio: number): void {
    void this.gotoLine(this.lineOffset + lineOfProgress(ratio, this.scrollableLines));
  }

  gotoPage(page: number): void {
    void this.gotoLine(this.lineOffset + lineOfPage(Math.max(0, page), this.linesPerPage));
  }

  /** Moves by pixels of text, whatever the scroll bar counts. */
  scrollBy(pixels: number): void {
    this.reader.moveBy(pixels);
    void this.render();
  }

  /** As a key does: rows that wrap then begin with a whole line at the top. */
  scrollByLines(pixels: number): void {
    this.reader.moveByLines(pixels);
    void this.render();
  }

  /** False at the end, where it does nothing. */
  nextPage(): boolean {
    return this.turnPage(1);
  }

  /** False at the beginning. */
  prevPage(): boolean {
    return this.turnPage(-1);
  }

  private turnPage(step: 1 | -1): boolean {
    if (this.flow) {
      const moved = step === 1 ? this.reader.nextPage() : this.reader.prevPage();
      if (moved) void this.render();
      return moved;
    }
    // Between two page starts, the step back leads to the one above: no line is skipped.
    const isBetween = this.currentLine - this.lineOffset > lineOfPage(this.currentPage, this.linesPerPage);
    const page = this.currentPage + (step === -1 && isBetween ? 0 : step);
    if (page < 0 || lineOfPage(page, this.linesPerPage) >= this.scrollableLines) return false;
    this.gotoPage(page);
    return true;
  }

  // Content and geometry

  /** The reader stays where he is; with `keepPosition` false, the scroll bar does. */
  setTotalLines(total: number, { keepPosition = true } = {}): void {
    this.reader.follow();
    this.totalLines = countOf(total);
    this.relayout(keepPosition);
  }

  /** More rows follow the old ones: those in the page stay as they are. */
  grow(total: number): void {
    this.reader.follow();
    this.totalLines = countOf(total);
    this.reader.relayout(true);
    void this.render();
  }

  /** Other rows, in one paint, with a line at the top. */
  showRows(total: number, line: number): void {
    this.numbering++;
    this.totalLines = countOf(total);
    const last = Math.max(0, this.scrollableLines - 1);
    this.reader.startAt({ row: Math.max(0, Math.min(last, line - this.lineOffset)), inside: 0 });
    this.relayout();
  }

  /** The same rows under other numbers, of which `line` is at the top: the text stays where it is. */
  renumberRows(total: number, line: number): void {
    this.numbering++;
    this.totalLines = countOf(total);
    this.reader.renumber(line - this.lineOffset);
    void this.render(true);
  }

  setLineOffset(rows: number): void {
    const offset = countOf(rows);
    if (offset === this.lineOffset) return;
    const line = this.currentLine;
    this.lineOffset = offset;
    this.reader.place = { row: Math.max(0, line - offset), inside: 0 };
    this.relayout();
  }

  setLineHeight(px: number): void {
    this.setStrategy({ renderLine: this.renderLine, lineHeight: px, flow: this.flow });
  }

  setRenderLine(renderLine: RenderRow<Item>): void {
    this.renderLine = renderLine;
    void this.render(true);
  }

  /** Swaps all three at once, so that no paint mixes new rows with an old height; returns the line that was kept. */
  setStrategy(strategy: { renderLine: RenderRow<Item>; lineHeight: number; flow?: boolean }): number {
    const isEmpty = this.totalLines === 0;
    const line = isEmpty ? 0 : this.currentLine;
    const inside = this.flow && strategy.flow ? this.reader.place.inside : 0;
    this.reader.place = { row: line - this.lineOffset, inside };
    this.renderLine = strategy.renderLine;
    if (strategy.lineHeight > 0) this.lineHeight = strategy.lineHeight;
    this.flow = strategy.flow ?? false;
    // Asked for its place, an empty list would lay out the whole page for nothing, at every start.
    if (isEmpty) return line;
    const { scrollLeft } = this.host;
    this.resetHorizontalRange();
    // Rows that are kept are as wide as before, and the reader stays at their columns.
    if (this.keepsRows()) this.host.scrollLeft = scrollLeft;
    this.relayout();
    return line;
  }

  /** Back to an empty list at its first row, for content that has nothing to do with the old. */
  reset(): void {
    this.numbering++;
    this.totalLines = 0;
    this.lineOffset = 0;
    this.reader.reset();
    this.resetHorizontalRange();
  }

  resetHorizontalRange(): void {
    this.widest = 0;
    this.win.style.minWidth = '';
    this.host.scrollLeft = 0;
  }

  /** The rows in the page as they were measured last: another record whenever they are measured anew. */
  get drawnRows(): DrawnRows {
    return this.reader.drawnRows;
  }

  /** How many lines high the rows in the page are. A row taller than a screen counts as a screen. */
  measureWrap(): WrapSample {
    const rows = this.win.childElementCount;
    if (rows === 0 || !(this.lineHeight > 0)) return { sampledLines: 0, renderedRows: 0 };
    const standardRows = Math.round(this.reader.heightOfRows(this.host.clientHeight) / this.lineHeight);
    return { sampledLines: rows, renderedRows: Math.max(rows, standardRows) };
  }

  destroy(): void {
    this.listening.abort();
    clearTimeout(this.preparing);
    this.thumb.dispose();
    this.resizes.disconnect();
    cancelAnimationFrame(this.frame);
    this.win.replaceChildren();
  }

  private relayout(keepPlace = true): void {
    this.reader.relayout(keepPlace);
    void this.render(true);
  }

  // Painting

  /**
   * Puts the rows around the reader's place into the page; done when they are there, or when it is clear that they
   * won't be. Unforced, rows that are there already stay.
   */
  render(force = false): Promise<void> {
    this.reader.follow();
    // The page was zoomed or moved to another screen, which changes how tall an element can be.
    if (this.pixelRatio !== devicePixelRatio) {
      this.pixelRatio = devicePixelRatio;
      this.reader.relayout(true);
    }
    this.passes = 0;
    return this.draw(force);
  }

  private draw(force: boolean, canWait = !force && this.canWait()): Promise<void> {
    const range = this.rangeAround(this.reader.place.row);
    if (!force && (!windowChanged(this.wanted, range) || this.hasRowsToSpare())) return this.hangRows();
    if (canWait) {
      this.preparing ??= setTimeout(() => this.drawBetweenFrames());
      return this.hangRows();
    }
    this.wanted = range;
    const request = ++this.asked;
    if (force) this.forced = request;
    const answer = this.fetchLines(range.start + this.lineOffset, range.count);
    if (answer instanceof Promise) {
      this.reader.stay();
      return this.wait(request, range, answer);
    }
    // While it fetched, the owner may have changed the list and had it painted.
    return request === this.asked ? this.paint(request, range, answer ?? []) : DONE;
  }

  /**
   * While all rows of the viewport are there, the next ones are built between two frames. Rows that are kept are heavy ones,
   * and a frame that had to build some and to paint them too would come late.
   */
  private canWait(): boolean {
    return !this.flow && this.wanted !== null && this.keepsRows() && this.reaches(this.wanted);
  }

  private drawBetweenFrames(): void {
    this.preparing = undefined;
    this.reader.follow();
    void this.draw(false, false);
  }

  private async wait(
    request: number,
    range: VirtualWindowRange,
    answer: Promise<readonly Item[] | null>,
  ): Promise<void> {
    this.unanswered++;
    const items = await answer.catch(mayFail);
    this.unanswered--;
    const isNewest = request === this.asked;
    if (!Array.isArray(items)) {
      if (isNewest) this.wanted = null;
    } else if (isNewest || (request > this.painted && this.reaches(range))) {
      this.reader.follow();
      await this.paint(request, range, items);
    }
    if (!this.behind) return;
    this.behind = false;
    await this.render();
  }

  private paint(request: number, range: VirtualWindowRange, items: readonly Item[]): Promise<void> {
    const first = range.start + this.lineOffset;
    const canStay = !this.flow && this.keepsRows() && this.painted >= this.forced;
    const old = canStay ? [...this.win.children] : [];
    const rows = items.map((item, index) => {
      const before = first + index - this.drawn.first;
      const there = this.drawn.items[before] === item ? old[before] : undefined;
      if (there) return there;
      const row = this.renderLine(item, first + index);
      if (!this.flow) row.style.height = `${this.lineHeight}px`;
      return row;
    });
    this.painted = request;
    this.drawn = { first, items };
    setChildren(this.win, rows);
    this.reader.drawnAnew(range.start);
    this.lockHorizontalRange();
    return this.hangRows();
  }

  /** Once their heights are known, the rows may turn out not to fill the viewport: then others are drawn. */
  private hangRows(): Promise<void> {
    const isComplete = this.reader.hang();
    const canFill = this.win.childElementCount > 0 && ++this.passes < MAX_PASSES;
    if (!isComplete && canFill) return this.draw(false);
    this.listener?.();
    return DONE;
  }

  private rangeAround(row: number): VirtualWindowRange {
    // Blank paragraphs are lower than a line: a screen full of them takes more.
    const average =
      this.passes > 0 ? this.reader.heightOfRows() / Math.max(1, this.win.childElementCount) : 0;
    return computeWindow({
      line: row,
      viewportHeight: this.host.clientHeight,
      lineHeight: average > 0 ? Math.min(this.lineHeight, average) : this.lineHeight,
      totalLines: this.scrollableLines,
      overscan: this.overscan,
    });
  }

  /**
   * The rows beyond the edges last for some steps of scrolling, and building them anew at each would cost a table most of
   * its frames. Rows that wrap have unforeseen heights, and tell by themselves when there are too few.
   */
  private hasRowsToSpare(): boolean {
    if (this.flow || !this.wanted) return false;
    const { start, end } = this.wanted;
    const { row } = this.reader.place;
    const spare = (this.overscan ?? OVERSCAN) / 2;
    const last = Math.min(this.scrollableLines, row + this.linesPerPage + 1 + spare);
    return start <= Math.max(0, row - spare) && last <= end;
  }

  /** Whether an answer that newer requests have overtaken still holds all rows of the viewport. */
  private reaches({ start, end }: VirtualWindowRange): boolean {
    const { row } = this.reader.place;
    return start <= row && Math.min(this.scrollableLines, row + this.linesPerPage + 1) <= end;
  }

  /** The horizontal range only grows: a screen of short rows must not throw the reader back to the left edge. */
  private lockHorizontalRange(): void {
    if (this.flow) return;
    const { scrollWidth } = this.win;
    // Rows that fit set no minimum: a narrower viewport would get a scroll bar that it doesn't need.
    if (scrollWidth <= Math.max(this.widest, this.host.clientWidth)) return;
    this.widest = scrollWidth;
    this.win.style.minWidth = `${scrollWidth}px`;
  }

  // Events

  private onScroll(): void {
    this.frame ||= requestAnimationFrame(() => {
      this.frame = 0;
      // One request on the way and one to follow: a slow answer must not leave a queue behind it.
      if (this.unanswered > 1) this.behind = true;
      else void this.render();
    });
  }

  private onRest(): void {
    this.reader.rest();
    void this.render();
  }

  private onResize(): void {
    if (this.totalLines === 0) return;
    if (this.flow) this.reader.drawnAnew(this.wanted?.start ?? 0);
    void this.render();
  }
}

function countOf(value: number): number {
  return value > 0 ? Math.floor(value) : 0;
}
