/*
 * Checks the minimap arithmetic with plain numbers, from files shorter than the strip to columns
 * compressed to fit the tallest element. Each case builds a geometry first and passes it to the
 * functions for scroll position, thumb, drag, painted lines and marks, which have to agree with
 * one another. The strip over several file sizes is tested by properties that hold at any size,
 * the smaller cases by exact pixels.
 */
import { describe, expect, it } from 'vitest';
import { MAX_ELEMENT_HEIGHT_PX } from '../text/large-file-limits.ts';
import {
  describeMinimap,
  landmarksInView,
  lineFromThumbTop,
  minimapGeometry,
  minimapScrollTop,
  minimapWindow,
  viewportRect,
  yToLine,
} from './geometry.ts';

const SCREEN = 41;
/**
 * Passing undefined picks the default line height of 3 px.
 */
const geometryOf = (lines: number, height: number) =>
  minimapGeometry(lines, height, undefined, MAX_ELEMENT_HEIGHT_PX);

describe('the column of lines', () => {
  // 11,000,000 lines of 3 px make 33,000,000 px, so the second row holds only while the limit is
  // exactly that.
  it.each([
    ['a log of 1 GB', 9_117_696, 27_353_088],
    ['the longest text without compression', 11_000_000, MAX_ELEMENT_HEIGHT_PX],
  ])('%s is drawn in full height', (_, lines, contentHeight) => {
    expect(geometryOf(lines, 900)).toMatchObject({ contentHeight, scale: 1 });
  });

  // The last row needs 66,000,000 px and is halved to 1.5 px a line, which is 0.67 lines a pixel,
  // shown as 0.7.
  it.each([
    [200, true, '概览图：逐行绘制，每行 3px'],
    [9_117_696, true, '概览图：逐行绘制，每行 3px，随阅读位置滚动'],
    [22_000_000, false, '概览图：22,000,000 行超出浏览器高度上限，已压缩到每像素约 0.7 行'],
  ])('of %i lines describes itself', (lines, exactClaim, label) => {
    expect(describeMinimap(lines, geometryOf(lines, 900))).toEqual({ exactClaim, label });
  });
});

// Even the shortest file, 400 lines or 1200 px, is taller than the strip, so all four sizes
// scroll.
describe.each([400, 3000, 9_117_696, 120_000_000])('a strip over %i lines', (lines) => {
  const height = 900;
  const geometry = geometryOf(lines, height);
  const lastStart = lines - SCREEN;
  const thumbAt = (line: number) => viewportRect(line, SCREEN, lines, geometry, height);

  it('shows both ends of the file at its own ends', () => {
    expect(minimapScrollTop(0, SCREEN, lines, geometry, height)).toBe(0);
    // For 400 lines the last start, 359, stands at 1077 px and the thumb at 900 − 123 = 777, which
    // leaves 300 = 1200 − 900.
    expect(minimapScrollTop(lastStart, SCREEN, lines, geometry, height)).toBe(
      geometry.contentHeight - height,
    );
    expect(thumbAt(0).top).toBe(0);
    const { top, height: thumbHeight } = thumbAt(lastStart);
    expect(top + thumbHeight).toBeCloseTo(height, 6);
  });

  it('has the thumb where a drag to the same line puts it', () => {
    for (const share of [0, 0.1, 0.5, 0.77, 1]) {
      const line = Math.round(share * lastStart);
      const { top } = thumbAt(line);
      const dragged = lineFromThumbTop(top, SCREEN, lines, height, geometry);
      // The strip scrolls by whole pixels.
      expect(Math.abs(thumbAt(dragged).top - top)).toBeLessThanOrEqual(1);
      // Half a pixel of rounding on a track of 777 px is about 1/1554 of the file. With 400 lines
      // a single line off would already be 1/359, so there the drag must return the very same
      // line.
      expect(Math.abs(dragged - line) / lastStart).toBeLessThan(1 / 700);
    }
    expect(lineFromThumbTop(-50, SCREEN, lines, height, geometry)).toBe(0);
    expect(lineFromThumbTop(5000, SCREEN, lines, height, geometry)).toBe(lastStart);
  });

  it('paints all lines in sight', () => {
    for (const line of [0, Math.floor(lines / 3), lastStart]) {
      const scrollTop = minimapScrollTop(line, SCREEN, lines, geometry, height);
      const { start, end } = minimapWindow(scrollTop, height, geometry, lines);
      expect(start).toBeLessThanOrEqual(yToLine(scrollTop, geometry, lines));
      // `end` is exclusive, so it must lie beyond the line under the strip's bottom pixel.
      expect(end).toBeGreaterThan(yToLine(scrollTop + height - 1, geometry, lines));
    }
  });
});

it('a file that fits the strip gives every line its own place', () => {
  const geometry = geometryOf(100, 800);
  expect(minimapScrollTop(77, SCREEN, 100, geometry, 800)).toBe(0);
  expect(lineFromThumbTop(151, SCREEN, 100, 800, geometry)).toBe(50);
  expect(viewportRect(50, SCREEN, 100, geometry, 800)).toEqual({ top: 150, height: 123 });
});

it('the window begins above the strip', () => {
  expect(minimapWindow(100, 800, geometryOf(10_000, 800), 10_000)).toMatchObject({ start: 25, offsetY: -25 });
});

it('marks in one row of pixels make one band, and those out of sight none', () => {
  const uncompressed = geometryOf(3000, 800);
  expect(landmarksInView([{ line: 10 }, 10.4, 12, 900, Number.NaN], uncompressed, 0, 800)).toEqual([
    { top: 30, height: 3, count: 2 },
    { top: 36, height: 3, count: 1 },
  ]);
  const compressed = geometryOf(120_000_000, 800);
  // At 0.275 px a line the three marks stand at 2.75, 3.03 and 3.3, which all round to 3. The band
  // keeps a height of 2, since a rounded line height would be 0.
  expect(landmarksInView([10, 11, 12], compressed, 0, 800)).toEqual([{ top: 3, height: 2, count: 3 }]);
});

it('numbers that are none count as nothing', () => {
  const empty = minimapGeometry(Number.NaN, 800);
  // With no lines the scale is set to 1 instead of dividing 0 by 0.
  expect(empty).toMatchObject({ contentHeight: 0, scrollable: false, scale: 1 });
  expect(viewportRect(3, 0, Number.NaN, empty, 800)).toEqual({ top: 0, height: 0 });
  expect(minimapWindow(0, 800, empty, Number.NaN)).toEqual({ start: 0, end: 0, count: 0, offsetY: 0 });
  expect(yToLine(50, empty, 0)).toBe(0);
});
