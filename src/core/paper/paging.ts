/**
 * Horizontal paging: pages lie side by side, a gap between each two, so one page advances by the content width plus the
 * gap. Counting, turning, jumping and scrolling into view all take this one step, or they drift apart.
 */

/** The cost of a page turn grows with the width of the whole content, in px; times are in ms. */
export const PAGING_BUDGET = {
  /** Up to here a turn keeps the frame rate. */
  SAFE_CONTENT_WIDTH: 800000,
  /** From here on a turn exceeds its budget. */
  DEGRADED_CONTENT_WIDTH: 1020000,
  TURN_BUDGET_MS: 100,
  FIRST_PAINT_BUDGET_MS: 1000,
  /** The safe width in characters, for telling people; decisions use the width. */
  SAFE_CHARS_HINT: 600000,
} as const;

export interface PagingCheck {
  readonly ok: boolean;
  readonly level: 'safe' | 'warn' | 'degraded';
}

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

export function checkPagingBudget(contentScrollWidth: number): PagingCheck {
  if (contentScrollWidth <= PAGING_BUDGET.SAFE_CONTENT_WIDTH) return { ok: true, level: 'safe' };
  if (contentScrollWidth < PAGING_BUDGET.DEGRADED_CONTENT_WIDTH) return { ok: true, level: 'warn' };
  return { ok: false, level: 'degraded' };
}
