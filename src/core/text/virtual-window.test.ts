import { describe, expect, it } from 'vitest';
import { elementHeightLimit } from './budgets.ts';
import {
  computeWindow,
  currentLineAt,
  lineOfProgress,
  progressOfLine,
  scaleFor,
  scrollMapper,
  scrollTopForLine,
  windowChanged,
} from './virtual-window.ts';

const SMALL = { totalLines: 100, lineHeight: 20, viewportHeight: 500 };
const HUGE = { totalLines: 9_000_000, lineHeight: 22, viewportHeight: 923 };

describe('virtual window', () => {
  it.each([
    [0, 0, 41, 0],
    [700, 27, 68, 540],
    [1500, 59, 100, 1180],
    [1507, 59, 100, 1180],
  ])('at position %i of a short list shows lines %i to %i at %i px', (scrollTop, start, end, offsetY) => {
    const range = { start, end, count: 41, offsetY, totalHeight: 2000, scaled: false };
    expect(computeWindow({ ...SMALL, scrollTop })).toEqual(range);
  });

  it('hangs a pinned window at the scroll position', () => {
    expect(computeWindow({ ...SMALL, scrollTop: 705, pin: true }).offsetY).toBe(705 - 8 * 20);
  });

  it('ends a scaled list with its last line at the bottom of the viewport', () => {
    expect(scaleFor(HUGE.totalLines, HUGE.lineHeight)).toEqual({
      scaled: true,
      scrollHeight: 33_000_000,
      ratio: 6,
    });
    expect(computeWindow({ ...HUGE, scrollTop: 32_999_077 })).toEqual({
      start: 8_999_942,
      end: 9_000_000,
      count: 58,
      offsetY: 32_998_724,
      totalHeight: 33_000_000,
      scaled: true,
    });
  });

  it('scales only above the tallest element, which shrinks with the pixel ratio', () => {
    expect(scaleFor(1_500_000, 22).scaled).toBe(false);
    expect(scaleFor(1_500_001, 22).scaled).toBe(true);
    expect(scaleFor(1_500_000, 22, elementHeightLimit(1.5))).toEqual({
      scaled: true,
      scrollHeight: 22_000_000,
      ratio: 1.5,
    });
  });

  it('shows every line it is sent to, at any pixel ratio', () => {
    for (const heightLimit of [elementHeightLimit(1), elementHeightLimit(1.5), elementHeightLimit(3)]) {
      for (const { totalLines, lineHeight, viewportHeight } of [SMALL, HUGE]) {
        for (let part = 0; part <= 50; part++) {
          const line = Math.round(((totalLines - 1) * part) / 50);
          const map = scrollMapper(totalLines, lineHeight, viewportHeight, heightLimit);
          const scrollTop = map.toScroll(line);
          const range = computeWindow({ totalLines, lineHeight, viewportHeight, scrollTop, heightLimit });
          expect(scrollTop).toBeLessThanOrEqual(map.scrollRange);
          const top = range.offsetY + (line - range.start) * lineHeight - scrollTop;
          expect(top).toBeGreaterThanOrEqual(0);
          expect(top + lineHeight).toBeLessThanOrEqual(viewportHeight);
        }
      }
    }
  });

  it('jumps to a line, or centres it', () => {
    const jump = (line: number, align?: 'top' | 'center') => scrollTopForLine(line, 20, 100, 500, align);
    expect([jump(74), jump(75), jump(80), jump(1000)]).toEqual([1480, 1500, 1500, 1500]);
    expect([jump(0, 'center'), jump(50, 'center'), jump(99, 'center')]).toEqual([0, 760, 1500]);
    expect(currentLineAt(1480, 20, 100, 500)).toBe(74);
  });

  it('begins a text that is taller than the screen by less than a line at its first line', () => {
    expect([0, 1].map((line) => scrollTopForLine(line, 20, 26, 510))).toEqual([0, 10]);
  });

  it('has nothing to show without lines', () => {
    const nothing = { start: 0, end: 0, count: 0, offsetY: 0, totalHeight: 0, scaled: false };
    for (const totalLines of [0, -3, Number.NaN]) {
      expect(computeWindow({ ...SMALL, totalLines, scrollTop: 50 })).toEqual(nothing);
      expect(currentLineAt(50, 20, totalLines)).toBe(0);
      expect(scrollTopForLine(5, 20, totalLines, 500)).toBe(0);
      expect(progressOfLine(5, totalLines)).toBe(0);
      expect(lineOfProgress(0.5, totalLines)).toBe(0);
    }
  });

  it('renders anew only when the lines change', () => {
    const range = computeWindow({ ...SMALL, scrollTop: 700 });
    expect(windowChanged(null, range)).toBe(true);
    expect(windowChanged(range, { ...range, offsetY: 0 })).toBe(false);
    expect(windowChanged(range, { ...range, end: range.end + 1 })).toBe(true);
  });

  it('measures progress from the first line to the last', () => {
    expect([progressOfLine(0, 101), progressOfLine(50, 101), progressOfLine(100, 101)]).toEqual([0, 0.5, 1]);
    expect([lineOfProgress(1.5, 101), lineOfProgress(0.5, 101), lineOfProgress(Number.NaN, 101)]).toEqual([
      100, 50, 0,
    ]);
  });
});
