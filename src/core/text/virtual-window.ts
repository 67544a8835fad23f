/**
 * Which lines a virtual list puts into the page at a scroll position, and where. Content taller than the tallest
 * element a page can build scrolls in scaled coordinates: one scroll pixel then stands for several real ones, yet
 * position 0 shows the first line and the last position exactly the last screen. Numbers in, numbers out.
 */

import { clamp } from './format-numbers.ts';
import { MAX_ELEMENT_HEIGHT_PX, OVERSCAN } from './large-file-limits.ts';

export interface ScrollMap {
  /** One scroll pixel stands for several real ones. */
  readonly scaled: boolean;
  /** The height of the scrolling content in pixels: compressed when scaled. */
  readonly scrollHeight: number;
  /** The largest scroll position. */
  readonly scrollRange: number;
  toLine(scrollTop: number): number;
  toScroll(line: number): number;
}

export interface WindowRequest {
  /** The first line in the viewport. */
  readonly line: number;
  readonly viewportHeight: number;
  readonly lineHeight: number;
  readonly totalLines: number;
  /** Lines beyond the viewport, above and below. */
  readonly overscan?: number;
}

export interface VirtualWindowRange {
  readonly start: number;
  /** One past the last line. */
  readonly end: number;
  readonly count: number;
}

/** The number itself when it is above 0; anything else, also what is no number, gives the fallback. */
function positiveOr(fallback: number, value: number): number {
  return value > 0 ? value : fallback;
}

function countOf(totalLines: number): number {
  return Math.floor(positiveOr(0, totalLines));
}

/** How scroll positions and line numbers map onto each other. */
export function scrollMapper(
  totalLines: number,
  lineHeight: number,
  viewportHeight = 0,
  heightLimit = MAX_ELEMENT_HEIGHT_PX,
): ScrollMap {
  const count = countOf(totalLines);
  const rowHeight = positiveOr(1, lineHeight);
  const viewport = positiveOr(0, viewportHeight);
  const realHeight = count * rowHeight;
  const scaled = realHeight > heightLimit;
  const scrollHeight = scaled ? heightLimit : realHeight;
  const maxStartLine = Math.max(0, count - Math.max(1, Math.ceil(viewport / rowHeight)));
  const scrollRange = Math.max(0, scrollHeight - viewport);
  const lastLine = Math.max(0, count - 1);

  function toLine(scrollTop: number): number {
    const position = clamp(positiveOr(0, scrollTop), 0, scrollHeight);
    if (!scaled) return clamp(Math.floor(position / rowHeight), 0, lastLine);
    return scrollRange === 0 ? 0 : clamp(Math.round((position / scrollRange) * maxStartLine), 0, lastLine);
  }

  function toScroll(line: number): number {
    const target = clamp(Math.floor(positiveOr(0, line)), 0, lastLine);
    if (target === 0) return 0;
    // A smaller position would leave a line of the last screen below the viewport.
    if (target >= maxStartLine) return scrollRange;
    return scaled
      ? Math.round((target / maxStartLine) * scrollRange)
      : Math.min(target * rowHeight, scrollRange);
  }

  return { scaled, scrollHeight, scrollRange, toLine, toScroll };
}

/** The height of the scrolling content, never above the limit. */
export function scrollHeightOf(totalLines: number, lineHeight: number, heightLimit?: number): number {
  return scrollMapper(totalLines, lineHeight, 0, heightLimit).scrollHeight;
}

/** The lines to build: never more than the visible ones and twice the overscan, and no fewer near an end. */
export function computeWindow(request: WindowRequest): VirtualWindowRange {
  const { line, viewportHeight, lineHeight, overscan = OVERSCAN } = request;
  const total = countOf(request.totalLines);
  const visible = Math.ceil(positiveOr(0, viewportHeight) / positiveOr(1, lineHeight));
  const count = Math.min(total, visible + 2 * overscan);
  const start = clamp(Math.floor(positiveOr(0, line)) - overscan, 0, total - count);
  return { start, end: start + count, count };
}

/** Whether the rows must be built anew. Most scroll events change nothing. */
export function windowChanged(
  previous: VirtualWindowRange | null | undefined,
  next: VirtualWindowRange,
): boolean {
  return !previous || previous.start !== next.start || previous.end !== next.end;
}

/** The first line shown at a scroll position. */
export function currentLineAt(
  scrollTop: number,
  lineHeight: number,
  totalLines: number,
  viewportHeight?: number,
): number {
  return scrollMapper(totalLines, lineHeight, viewportHeight).toLine(scrollTop);
}

/** The scroll position that shows a line at the top of the viewport or in its middle. */
export function scrollTopForLine(
  lineNo: number,
  lineHeight: number,
  totalLines: number,
  viewportHeight: number,
  align: 'top' | 'center' = 'top',
  heightLimit?: number,
): number {
  // Half a screen is counted in lines: a scaled pixel may stand for hundreds of them.
  const above =
    align === 'center' ? Math.floor(positiveOr(0, viewportHeight) / positiveOr(1, lineHeight) / 2) : 0;
  return scrollMapper(totalLines, lineHeight, viewportHeight, heightLimit).toScroll(
    Math.floor(lineNo) - above,
  );
}

/** Reading progress of line-based views, from 0 to 1. */
export function progressOfLine(lineNo: number, totalLines: number): number {
  const count = countOf(totalLines);
  return count <= 1 ? 0 : clamp(positiveOr(0, lineNo) / (count - 1), 0, 1);
}

/** The line of a reading progress. */
export function lineOfProgress(ratio: number, totalLines: number): number {
  const count = countOf(totalLines);
  return count <= 1 ? 0 : Math.round(clamp(positiveOr(0, ratio), 0, 1) * (count - 1));
}
