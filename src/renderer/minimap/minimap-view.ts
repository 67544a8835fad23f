/**
 * The minimap: a strip beside the text view that shows the lines around the reader in miniature, the screen as a thumb
 * on them, and search hits at its edge. It holds no text and never scrolls by itself: all follows from the text view's
 * position. It is moved like a scroll bar.
 */

import { mayFail } from '../../core/app/faults.ts';
import {
  describeMinimap,
  landmarksInView,
  lineFromThumbTop,
  lineToY,
  type MinimapDescription,
  type MinimapGeometry,
  minimapGeometry,
  minimapScrollTop,
  minimapWindow,
  type PaintWindow,
  type ThumbRect,
  viewportRect,
  yToLine,
} from '../../core/minimap/geometry.ts';
import {
  isPaintSlow,
  isScrollSlow,
  MAX_ROWS_PER_PAINT,
  MINIMAP_LINE_PX,
  MINIMAP_MIN_WIDTH_PX,
} from '../../core/minimap/minimap-numbers.ts';
import { MAX_ELEMENT_HEIGHT_PX } from '../../core/text/large-file-limits.ts';
import type { FileLine, ScreenRow } from '../text-view/numberings.ts';
import type { Lines } from '../text-view/served-lines.ts';
import { type Band, drawBand, type Frame, type Quality } from './picture.ts';

export interface MinimapCallbacks {
  /** The texts that the text view draws its rows from, at most 600 at a time. */
  fetchLines(start: ScreenRow, count: number): Lines;
  /** Changes whenever a line may have another text than before. */
  textVersion(): number;
  /** Where a line of the file stands now; −1 when nowhere. Keeps the order of lines. */
  viewLineOf(line: FileLine): ScreenRow;
  /** Moves the text view to a line, as its first one; null for the end of the text. */
  onSeek(line: ScreenRow | null): void;
  /** Names the line under the pointer; null when there is none. */
  onPreview(line: ScreenRow | null): void;
}

/** A search hit, or just its line. */
export type Mark = FileLine | { readonly line: FileLine };

export interface MinimapMetrics {
  readonly paintMs: number;
  readonly syncMs: number;
  readonly paintOverBudget: boolean;
  readonly syncOverBudget: boolean;
  readonly contentHeight: number;
  readonly scrollable: boolean;
  readonly scale: number;
  readonly scrollTop: number;
  readonly viewportHeight: number;
  readonly visibleLines: number;
  readonly landmarks: number;
  readonly landmarksTruncated: boolean;
  readonly inkRatio: number;
  readonly blankRatio: number;
  readonly rowCv: number;
  readonly coverage: number;
  readonly textureOk: boolean;
  readonly textureReason: string;
}

/** Where the thumb was taken hold of, and how many lines a screen had then: a change on the way would shake it. */
interface Grab {
  readonly offset: number;
  readonly visibleLines: number;
}

export class MinimapView {
  readonly host: HTMLElement;
  totalLines = 0;
  currentLine = 0;
  visibleLines = 1;
  themeId = 'sepia';

  private readonly callbacks: MinimapCallbacks;
  private readonly canvas = document.createElement('canvas');
  private readonly thumb = document.createElement('div');
  private width = 0;
  private height = 0;
  private marks: ArrayLike<Mark> = [];
  private marksTruncated = false;
  private grab: Grab | null = null;

  /** What the last picture was drawn from, or is being drawn from. */
  private paintKey = '';
  /** Pictures are numbered; `drawn` is the newest of which anything is on the canvas. */
  private asked = 0;
  private drawn = 0;

  private paintMs = 0;
  private syncMs = 0;
  private quality: Quality | null = null;

  private readonly listening = new AbortController();
  private readonly resizes = new ResizeObserver(([entry]) => {
    this.width = Math.floor(entry!.contentRect.width);
    this.height = Math.floor(entry!.contentRect.height);
    this.placeThumb();
    this.render(true);
  });

  constructor(host: HTMLElement, callbacks: MinimapCallbacks) {
    this.host = host;
    this.callbacks = callbacks;
    this.canvas.className = 'mm-tex';
    this.thumb.className = 'mm-rect';
    host.prepend(this.canvas);
    host.append(this.thumb);
    const { signal } = this.listening;
    host.addEventListener('pointerdown', (event) => this.onDown(event), { signal });
    host.addEventListener('pointermove', (event) => this.onMove(event), { signal });
    host.addEventListener('pointerup', (event) => this.onUp(event), { signal });
    host.addEventListener('pointercancel', (event) => this.onUp(event), { signal });
    host.addEventListener('pointerleave', () => this.onLeave(), { signal });
    // Also reports a change of the display scale, at which the picture must be drawn anew.
    this.resizes.observe(host, { box: 'device-pixel-content-box' });
  }

  /** Lines of the text view. */
  setTotalLines(n: number): void {
    const total = Math.max(0, Math.floor(n) || 0);
    if (total === this.totalLines) return;
    this.totalLines = total;
    this.placeThumb();
    this.render(true);
  }

  /** Marks hits, in the order of the file; `truncated` when more of them follow. */
  setLandmarks(marks: ArrayLike<Mark> | null, truncated = false): void {
    this.marks = marks ?? [];
    this.marksTruncated = truncated && this.marks.length > 0;
    this.render(true);
  }

  applyTheme(themeId: string): void {
    this.themeId = themeId;
    this.render(true);
  }

  /** Another file, or none: nothing of the old one may show. */
  reset(): void {
    this.totalLines = 0;
    this.currentLine = 0;
    this.marks = [];
    this.marksTruncated = false;
    this.quality = null;
    this.paintKey = '';
    this.drawn = ++this.asked;
    this.endDrag();
    this.placeThumb();
    this.canvas.getContext('2d')!.clearRect(0, 0, this.canvas.width, this.canvas.height);
  }

  /** Follows the text view; called with every frame of scrolling. */
  sync(currentLine: number, visibleLines: number): void {
    const started = performance.now();
    this.currentLine = Math.max(0, Math.floor(currentLine) || 0);
    this.visibleLines = Math.max(1, Math.floor(visibleLines) || 1);
    this.placeThumb();
    this.render();
    this.syncMs = performance.now() - started;
  }

  /** Draws the picture, unless it is there already. */
  render(force = false): void {
    const { width, height, totalLines, themeId, scrollTop, geometry } = this;
    if (height === 0 || width < MINIMAP_MIN_WIDTH_PX || totalLines === 0) return;
    const key = [scrollTop, totalLines, themeId, width, height, this.callbacks.textVersion()].join('|');
    if (!force && key === this.paintKey) return;
    this.paintKey = key;
    const window = minimapWindow(scrollTop, height, geometry, totalLines);
    const landmarks = landmarksInView(this.marksWithin(window), geometry, scrollTop, height);
    const { marksTruncated: landmarksTruncated } = this;
    void this.paint({ width, height, geometry, window, themeId, landmarks, landmarksTruncated });
  }

  describe(): MinimapDescription & { readonly landmarksTruncated?: boolean } {
    const description = describeMinimap(this.totalLines, this.geometry);
    if (!this.marksTruncated) return description;
    const label = `${description.label}\n地标只含已扫到的前若干条命中，后续以渐隐表示还有更多`;
    return { ...description, label, landmarksTruncated: true };
  }

  /** Where a line stands in the strip. */
  yOfLine(line: ScreenRow): number {
    return lineToY(line, this.geometry) - this.scrollTop;
  }

  get metrics(): MinimapMetrics {
    const { paintMs, syncMs, geometry, quality } = this;
    return {
      paintMs,
      syncMs,
      paintOverBudget: isPaintSlow(paintMs),
      syncOverBudget: isScrollSlow(syncMs),
      contentHeight: geometry.contentHeight,
      scrollable: geometry.scrollable,
      scale: geometry.scale,
      scrollTop: this.scrollTop,
      viewportHeight: this.height,
      visibleLines: this.visibleLines,
      landmarks: this.marks.length,
      landmarksTruncated: this.marksTruncated,
      inkRatio: quality?.stats.inkRatio ?? 0,
      blankRatio: quality?.stats.blankRatio ?? 0,
      rowCv: quality?.stats.cv ?? 0,
      coverage: quality?.verdict.coverage ?? 0,
      textureOk: quality?.verdict.ok ?? false,
      textureReason: quality?.verdict.reason ?? '',
    };
  }

  destroy(): void {
    this.listening.abort();
    this.resizes.disconnect();
    this.drawn = ++this.asked;
    this.canvas.remove();
    this.thumb.remove();
  }

  private get geometry(): MinimapGeometry {
    return minimapGeometry(this.totalLines, this.height, MINIMAP_LINE_PX, MAX_ELEMENT_HEIGHT_PX);
  }

  private get scrollTop(): number {
    const { currentLine, visibleLines, totalLines, geometry, height } = this;
    return minimapScrollTop(currentLine, visibleLines, totalLines, geometry, height);
  }

  private get thumbRect(): ThumbRect {
    const { currentLine, visibleLines, totalLines, geometry, height, scrollTop } = this;
    return viewportRect(currentLine, visibleLines, totalLines, geometry, height, scrollTop);
  }

  private placeThumb(): void {
    const { top, height } = this.thumbRect;
    this.thumb.style.top = `${top}px`;
    this.thumb.style.height = `${height}px`;
  }

  // Painting

  /**
   * Lines at hand show in this very frame; until others come, the old picture stays. An answer that a newer question has
   * followed is still newer than what is on the canvas: without it, a strip that is dragged would stand still.
   */
  private async paint(frame: Frame): Promise<void> {
    const request = ++this.asked;
    for (const band of bandsOf(frame.window, this.currentLine)) {
      const answer = this.callbacks.fetchLines(band.start, band.end - band.start);
      const lines = answer instanceof Promise ? await answer.catch(mayFail) : answer;
      if (request < this.drawn) return;
      if (!lines) {
        if (request === this.asked) this.paintKey = '';
        return;
      }
      const started = performance.now();
      this.drawn = request;
      this.quality = drawBand(this.canvas, frame, band, lines);
      this.paintMs = performance.now() - started;
      if (band.end - band.start === frame.window.count) return;
      await new Promise((resolve) => setTimeout(resolve));
      if (request !== this.asked) return;
    }
  }

  /** A whole scan finds millions of hits: only those near the window are looked at. */
  private marksWithin({ start, end }: PaintWindow): ScreenRow[] {
    const { marks, callbacks } = this;
    const rowOf = (index: number) => {
      const mark = marks[index]!;
      return callbacks.viewLineOf(typeof mark === 'object' ? mark.line : mark);
    };
    let [low, high] = [0, marks.length];
    while (low < high) {
      const middle = (low + high) >> 1;
      if (rowOf(middle) < start) low = middle + 1;
      else high = middle;
    }
    const rows: ScreenRow[] = [];
    for (let index = low; index < marks.length; index++) {
      const row = rowOf(index);
      if (row >= end) break;
      rows.push(row);
    }
    return rows;
  }

  // The pointer

  private yOf(event: PointerEvent): number {
    return event.clientY - this.host.getBoundingClientRect().top;
  }

  private onDown(event: PointerEvent): void {
    if (this.totalLines === 0 || event.button !== 0) return;
    event.preventDefault();
    this.host.classList.add('mm-dragging');
    capture(() => this.host.setPointerCapture(event.pointerId));
    const y = this.yOf(event);
    const { top, height } = this.thumbRect;
    const isOnThumb = y >= top && y <= top + height;
    this.grab = { offset: isOnThumb ? y - top : height / 2, visibleLines: this.visibleLines };
    if (isOnThumb) this.callbacks.onPreview(this.currentLine);
    else this.dragTo(y, this.grab);
  }

  private onMove(event: PointerEvent): void {
    if (this.totalLines === 0) return;
    const y = this.yOf(event);
    if (this.grab) this.dragTo(y, this.grab);
    else this.callbacks.onPreview(yToLine(y + this.scrollTop, this.geometry, this.totalLines));
  }

  private onUp(event: PointerEvent): void {
    if (!this.grab) return;
    this.endDrag();
    capture(() => this.host.releasePointerCapture(event.pointerId));
    this.callbacks.onPreview(null);
  }

  private onLeave(): void {
    if (!this.grab) this.callbacks.onPreview(null);
  }

  private dragTo(y: number, { offset, visibleLines }: Grab): void {
    const { totalLines, height, geometry, callbacks } = this;
    const line = lineFromThumbTop(y - offset, visibleLines, totalLines, height, geometry);
    // The thumb goes with the pointer, even when the text takes a moment to follow.
    this.currentLine = line;
    this.placeThumb();
    // Where lines wrap, the last screen starts at a later line. The end of the track is the end of the text.
    const isAtEnd = geometry.scrollable && line === totalLines - visibleLines;
    callbacks.onSeek(isAtEnd ? null : line);
    callbacks.onPreview(line);
  }

  private endDrag(): void {
    this.grab = null;
    this.host.classList.remove('mm-dragging');
  }
}

/** What one paint may hold at a time, beginning with the lines around the reader. Most windows are one band. */
function bandsOf({ start, end }: PaintWindow, currentLine: number): Band[] {
  const bands: Band[] = [];
  for (let from = start; from < end; from += MAX_ROWS_PER_PAINT) {
    bands.push({ start: from, end: Math.min(end, from + MAX_ROWS_PER_PAINT) });
  }
  const distance = (band: Band) => Math.abs((band.start + band.end) / 2 - currentLine);
  return bands.sort((a, b) => distance(a) - distance(b));
}

/** A pointer that has gone can't be captured; the drag works without, while it stays over the strip. */
function capture(change: () => void): void {
  try {
    change();
  } catch {}
}
