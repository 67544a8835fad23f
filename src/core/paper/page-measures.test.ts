/*
 * Checks that counting pages and turning them use the same step, also for empty content and sizes
 * of zero.
 */
import { expect, it } from 'vitest';
import { pageStep, pagingLevelOf, totalPages } from './page-measures.ts';

// 398 pages have 397 gaps: 398 × 722 + 397 × 72 = 315940. One pixel beyond two pages already makes
// a third.
it.each([
  [315940, 722, 72, 398],
  [2 * 722 + 72, 722, 72, 2],
  [2 * 722 + 73, 722, 72, 3],
  [0, 722, 72, 1],
  [500, 0, 0, 1],
])('content %d px wide in pages of %d px with gaps of %d px has %d pages', (scroll, width, gap, pages) => {
  expect(totalPages(scroll, width, gap)).toBe(pages);
});

it('turns to the last page by the step that counted it', () => {
  const [width, gap, pages] = [722, 72, 398];
  const scrollWidth = pages * width + (pages - 1) * gap;
  expect(totalPages(scrollWidth, width, gap)).toBe(pages);
  expect((pages - 1) * pageStep(width, gap) + width).toBe(scrollWidth);
});

it('always moves forward', () => {
  expect([pageStep(0, 72), pageStep(722, -5), pageStep(0, 0)]).toEqual([72, 722, 1]);
});

// The lower limit still belongs to `safe`, the upper one already to `degraded`.
it.each([
  [800000, 'safe'],
  [1019999, 'warn'],
  [1020000, 'degraded'],
])('a content width of %d px: %s', (width, level) => {
  expect(pagingLevelOf(width)).toBe(level);
});
