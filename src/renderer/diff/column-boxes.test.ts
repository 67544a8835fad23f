/*
 * Checks that columnWindow picks the columns near the viewport and pads for the rest, so that a
 * row stays as wide as the whole table.
 */
import { expect, it } from 'vitest';
import { columnWindow, startsOf } from './column-boxes.ts';

const widths = (count: number) => Array.from({ length: count }, () => 10);

it('draws the columns around the viewport, and keeps the room of the others', () => {
  const { padRight, ...window } = columnWindow(widths(20), 0, 100);
  // Columns start 11.2 apart: column 11, at 123.2, is still within 100 + 24, while column 12, at
  // 134.4, isn't.
  expect(window).toEqual({ from: 0, to: 12, padLeft: 0 });
  // The whole is 222.8 wide, less the 134.4 at which column 12 starts.
  expect(padRight).toBeCloseTo(88.4);
});

it('keeps every column in its place, wherever the table is scrolled to', () => {
  const all = Array.from({ length: 60 }, (_, column) => 3 + ((column * 7) % 30));
  const starts = startsOf(all);
  for (let left = 0; left < starts[60]!; left += 5) {
    const { from, to, padLeft, padRight } = columnWindow(all, left, 80);
    const drawn = startsOf(all.slice(from, to)).at(-1)!;
    // One separator stands before what is left out on the right.
    expect(padLeft + drawn + (to < 60 ? 1.2 : 0) + padRight).toBeCloseTo(starts[60]!);
    expect(padLeft).toBeLessThanOrEqual(left);
    expect(padLeft + drawn).toBeGreaterThanOrEqual(Math.min(left + 80, starts[60]! - 0.01));
  }
});

it('draws small tables whole, and those of unknown widths', () => {
  // Twelve columns are the most that are drawn whole at any width; a single 0 leaves the sums
  // unknown.
  for (const all of [widths(12), [...widths(20), 0]]) {
    expect(columnWindow(all, 0, 10)).toEqual({ from: 0, to: all.length, padLeft: 0, padRight: 0 });
  }
});
