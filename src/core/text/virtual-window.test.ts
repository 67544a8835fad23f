/*
 * Checks the arithmetic of the virtual list with plain numbers, without a page to scroll. `SMALL`
 * scrolls in real pixels and `HUGE` is too tall for that, so between them they take both branches
 * of `scrollMapper`. The remaining cases cover the ends of a list, empty or invalid line counts,
 * and reading progress.
 */
import { describe, expect, it } from 'vitest';
import { elementHeightLimit } from './large-file-limits.ts';
import {
  computeWindow,
  currentLineAt,
  lineOfProgress,
  progressOfLine,
  scrollHeightOf,
  scrollMapper,
  scrollTopForLine,
  windowChanged,
} from './virtual-window.ts';

const SMALL = { totalLines: 100, lineHeight: 20, viewportHeight: 500 };
const HUGE = { totalLines: 9_000_000, lineHeight: 22, viewportHeight: 923 };

describe('virtual window', () => {
  it.each([
    [0, 0, 41],
    [35, 27, 68],
    [75, 59, 100],
    [100, 59, 100],
  ])('at line %i of a short list holds lines %i to %i', (line, start, end) => {
    expect(computeWindow({ ...SMALL, line })).toEqual({ start, end, count: 41 });
  });

  it('scales only above the tallest element, which shrinks with the pixel ratio', () => {
    // 1,499,999 × 22 stays 22 pixels below the limit and is kept as it is; 9,000,000 × 22 =
    // 198,000,000 is cut down to it.
    expect([1_499_999, 9_000_000].map((lines) => scrollHeightOf(lines, 22))).toEqual([
      32_999_978, 33_000_000,
    ]);
    expect(scrollHeightOf(1_500_000, 22, elementHeightLimit(1.5))).toBe(22_000_000);
  });

  it('shows every line it is sent to, at any pixel ratio', () => {
    for (const heightLimit of [elementHeightLimit(1), elementHeightLimit(1.5), elementHeightLimit(3)]) {
      for (const { totalLines, lineHeight, viewportHeight } of [SMALL, HUGE]) {
        for (let part = 0; part <= 50; part++) {
          const line = Math.round(((totalLines - 1) * part) / 50);
          const map = scrollMapper(totalLines, lineHeight, viewportHeight, heightLimit);
          const scrollTop = map.toScroll(line);
          expect(scrollTop).toBeLessThanOrEqual(map.scrollRange);
          const first = map.toLine(scrollTop);
          expect(first).toBeLessThanOrEqual(line);
          expect(line - first).toBeLessThanOrEqual(viewportHeight / lineHeight);
        }
      }
    }
  });

  it('jumps to a line, or centres it', () => {
    const jump = (line: number, align?: 'top' | 'center') => scrollTopForLine(line, 20, 100, 500, align);
    expect([jump(74), jump(75), jump(80), jump(1000)]).toEqual([1480, 1500, 1500, 1500]);
    // Half a screen is 12 whole lines: 50 - 12 = 38, at 38 × 20 = 760. Both ends are clamped.
    expect([jump(0, 'center'), jump(50, 'center'), jump(99, 'center')]).toEqual([0, 760, 1500]);
    expect(currentLineAt(1480, 20, 100, 500)).toBe(74);
  });

  it('begins a text that is taller than the screen by less than a line at its first line', () => {
    expect([0, 1].map((line) => scrollTopForLine(line, 20, 26, 510))).toEqual([0, 10]);
  });

  it('has nothing to show without lines', () => {
    for (const totalLines of [0, -3, Number.NaN]) {
      expect(computeWindow({ ...SMALL, totalLines, line: 5 })).toEqual({ start: 0, end: 0, count: 0 });
      expect(currentLineAt(50, 20, totalLines)).toBe(0);
      expect(scrollTopForLine(5, 20, totalLines, 500)).toBe(0);
      expect(progressOfLine(5, totalLines)).toBe(0);
      expect(lineOfProgress(0.5, totalLines)).toBe(0);
    }
  });

  it('renders anew only when the lines change', () => {
    const range = computeWindow({ ...SMALL, line: 35 });
    expect(windowChanged(null, range)).toBe(true);
    // A copy counts as unchanged: the bounds are compared, not the objects.
    expect(windowChanged(range, { ...range })).toBe(false);
    expect(windowChanged(range, { ...range, end: range.end + 1 })).toBe(true);
  });

  it('measures progress from the first line to the last', () => {
    // Progress divides by the last index, 100, not by the count, so the last line gives exactly 1.
    expect([progressOfLine(0, 101), progressOfLine(50, 101), progressOfLine(100, 101)]).toEqual([0, 0.5, 1]);
    expect([lineOfProgress(1.5, 101), lineOfProgress(0.5, 101), lineOfProgress(Number.NaN, 101)]).toEqual([
      100, 50, 0,
    ]);
  });
});
