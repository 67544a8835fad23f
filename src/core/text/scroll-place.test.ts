/*
 * Checks the conversions between a pixel offset in the drawn rows, a row with the pixels inside
 * it, and a position of the scroll bar. Most cases share one set of five uneven rows, numbered
 * from 100, with edges at 0, 70, 100, 1110, 1122 and 1192. The later ones use rows of one height
 * to compare the bar with plain arithmetic.
 */
import { describe, expect, it } from 'vitest';
import {
  barAt,
  type DrawnRows,
  fillsViewport,
  keepInText,
  lineTop,
  nextPageOffset,
  offsetOf,
  placeAt,
  placeOnBar,
} from './scroll-place.ts';

const LINE = 20;
/**
 * Turns heights into running edges, one more than there are rows: 70 and 30 give 0, 70, 100.
 */
const rows = (start: number, ...heights: number[]): DrawnRows => {
  const edges = [0];
  for (const height of heights) edges.push(edges.at(-1)! + height);
  return { start, edges };
};
/** Paragraphs of 3, 1 and 50 lines with a gap of half a line below each, and a blank one. */
const text = rows(100, 70, 30, 1010, 12, 70);

describe('a place among rows of different heights', () => {
  it('is a row and the pixels inside it, there and back', () => {
    // Both sides of the edges are tried, since an offset on an edge belongs to the row that begins
    // there.
    for (const offset of [0, 69, 70, 99, 100, 700, 1109, 1110, 1121, 1122, 1191]) {
      expect(offsetOf(placeAt(offset, text), text)).toBe(offset);
    }
    expect(placeAt(700, text)).toEqual({ row: 102, inside: 600 });
    // A position that the page reports a fraction too small still means the row.
    expect(placeAt(99.7, text).row).toBe(102);
    expect(placeAt(-30, text)).toEqual({ row: 100, inside: -30 });
    expect(offsetOf({ row: 99, inside: 0 }, text)).toBeNull();
  });

  it('stays within the text, and knows when rows are missing', () => {
    expect(keepInText(-30, rows(0, 70, 30), 60, 9)).toBe(0);
    // Rows 7 and 8 are the last of 9, so the lowest offset is 100 - 60 = 40. Without the text's
    // end among the drawn rows there is no lower bound.
    expect(keepInText(80, rows(7, 70, 30), 60, 9)).toBe(40);
    expect(keepInText(80, rows(0, 20), 60, 1)).toBe(0);
    expect(fillsViewport(-30, text, 400, 500)).toBe(false);
    // The viewport would reach 1300, past the bottom at 1192, which is only right if the text ends
    // at row 105.
    expect(fillsViewport(900, text, 400, 500)).toBe(false);
    expect(fillsViewport(900, text, 400, 105)).toBe(true);
  });
});

describe('pages of wrapped text', () => {
  it('begin at the first line that was not shown whole', () => {
    const next = (offset: number) => nextPageOffset(offset, text, LINE, 190);
    // The viewport ends in the fifth line of the long paragraph, then between two of them.
    expect(next(0)).toBe(100 + 4 * LINE);
    // The bottom at 200 is 100 pixels into the paragraph, exactly five lines, so the sixth begins
    // the page.
    expect(next(10)).toBe(100 + 5 * LINE);
    // It ends in the gap below a paragraph: nothing is cut.
    expect(nextPageOffset(0, text, LINE, 65)).toBe(70);
    // 1002 + 190 reaches the bottom at 1192, so no page follows.
    expect(next(1002)).toBeNull();
    // A line taller than the viewport moves on all the same.
    expect(nextPageOffset(100, text, LINE, 15)).toBe(115);
  });

  it('end before a line that was shown, going back', () => {
    expect(lineTop(185, text, LINE, Math.ceil)).toBe(200);
    // The first row has three whole lines in its 70 pixels. A fourth would start in the gap, so
    // the next row's top is taken.
    expect(lineTop(62, text, LINE, Math.ceil)).toBe(70);
    expect(lineTop(1113, text, LINE, Math.ceil)).toBe(1122);
  });
});

describe('the scroll bar', () => {
  const request = { totalRows: 1000, lineHeight: LINE, viewportHeight: 400, heightLimit: 1e9 };
  const even = rows(300, ...Array<number>(40).fill(LINE));

  it('stands at row × line height where every row has one line', () => {
    expect(barAt(8 * LINE + 7, even, request)).toEqual({ height: 20_000, scrollTop: 308 * LINE + 7 });
    expect(placeOnBar({ height: 20_000, scrollTop: 308 * LINE }, request)).toEqual({ row: 308, inside: 0 });
  });

  it('keeps room to scroll on both sides while there is text, and none at the ends', () => {
    const paragraphs = Array<number>(40).fill(200);
    const nearTop = barAt(1400, rows(0, ...paragraphs), request);
    // Row 7 alone would put the bar at 140, but 1400 pixels lie above, so it keeps two viewports
    // of room, 800.
    expect(nearTop.scrollTop).toBe(800);
    expect(barAt(0, rows(0, ...paragraphs), request).scrollTop).toBe(0);
    const end = barAt(8000 - 400, rows(960, ...paragraphs), request);
    expect(end).toEqual({ height: 20_000, scrollTop: 19_600 });
    // Only 600 pixels remain below, less than two viewports, so the bar stops just that far from
    // its end.
    expect(barAt(7000, rows(960, ...paragraphs), request).scrollTop).toBe(19_600 - 600);
  });

  it('is exact for a text that is drawn whole', () => {
    const whole = { ...text, start: 0 };
    expect(barAt(640, whole, { ...request, totalRows: 5 })).toEqual({ height: 1192, scrollTop: 640 });
  });

  it('reaches both ends of more lines than it has pixels', () => {
    // The rows would need 2,000,000,000 pixels, so one pixel of the bar stands for about three
    // rows and the middle is compared as a ratio.
    const many = { ...request, totalRows: 100_000_000, heightLimit: 33_000_000 };
    const bar = (scrollTop: number) => placeOnBar({ height: 33_000_000, scrollTop }, many);
    expect(bar(0)).toEqual({ row: 0, inside: 0 });
    expect(bar(33_000_000 - 400)).toEqual({ row: 100_000_000, inside: -400 });
    expect(bar(16_500_000 - 200).row / 50_000_000).toBeCloseTo(1, 5);
  });
});
