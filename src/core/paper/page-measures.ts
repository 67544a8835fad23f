/**
 * Horizontal paging: pages lie side by side, a gap between each two, so one page advances by the content width plus the
 * gap. Counting, turning, jumping and scrolling into view all take this one step, or they drift apart.
 */

/** The cost of a page turn grows with the width of the whole content, in px: up to here it keeps the frame rate. */
const SMOOTH_WIDTH = 800_000;
/** From this width on a page turn takes longer than 100 ms. */
const SLOW_WIDTH = 1_020_000;

export type PagingLevel = 'safe' | 'warn' | 'degraded';

export function pageStep(contentWidth: number, gap: number): number {
  return Math.max(1, contentWidth + Math.max(0, gap));
}

export function totalPages(contentScrollWidth: number, contentWidth: number, gap = 0): number {
  const space = Math.max(0, gap);
  const step = contentWidth + space;
  if (step <= 0) return 1;
  // N pages have only N - 1 gaps between them.
  return Math.max(1, Math.ceil((contentScrollWidth + space) / step));
}

export function pagingLevelOf(contentScrollWidth: number): PagingLevel {
  if (contentScrollWidth <= SMOOTH_WIDTH) return 'safe';
  return contentScrollWidth < SLOW_WIDTH ? 'warn' : 'degraded';
}
