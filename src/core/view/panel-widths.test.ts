/*
 * Checks how wide the side and tree panels become for a wanted width, the window and the font
 * size, and how the widths survive storage. The text's least width comes first, then the panel's
 * bounds, then both together.
 */
import { describe, expect, it } from 'vitest';
import {
  clampPanelWidth,
  minBodyWidth,
  parsePanelWidths,
  resolvePanelWidth,
  serializePanelWidths,
} from './panel-widths.ts';

it('keeps the shortest line at any font size', () => {
  expect([12, 13, 15, 17, 19, 21].map(minBodyWidth)).toEqual([462, 497, 566, 635, 704, 773]);
  // Unusable sizes count as 19 px, which gives the same 704.
  expect([0, -3, Number.NaN, undefined].map((size) => minBodyWidth(size))).toEqual([704, 704, 704, 704]);
});

// Rounding follows the bounds 240 to 560; what is no number, a blank string included, gives 320.
it.each([
  [null, 320],
  [undefined, 320],
  ['wide', 320],
  ['  ', 320],
  [true, 320],
  [Number.POSITIVE_INFINITY, 320],
  [' 300 ', 300],
  [300.5, 301],
  [100, 240],
  [999, 560],
])('a wanted width of %j becomes %d', (wanted, width) => {
  expect(clampPanelWidth('side', wanted)).toBe(width);
});

describe('resolvePanelWidth', () => {
  // The first case leaves 1000 − 704 = 296. In the fourth, 790 − 230 − 704 is negative, so the
  // least width holds.
  it.each([
    ['what the text leaves', 320, { viewportWidth: 1000, fontSize: 19 }, 296],
    ['the preference where there is room', 320, { viewportWidth: 1600 }, 320],
    ['no more than its bound', 600, { viewportWidth: 1600 }, 560],
    ['its least where nothing fits', 320, { viewportWidth: 790, otherWidth: 230 }, 240],
    ['the preference without a window', 320, { viewportWidth: 0 }, 320],
  ])('gives %s', (_, wanted, context, width) => {
    expect(resolvePanelWidth('side', wanted, context)).toBe(width);
  });
});

it.each([
  [undefined, 320, 230],
  ['{broken', 320, 230],
  ['[1,2]', 320, 230],
  ['7', 320, 230],
  [{ side: 400, tree: 'x' }, 400, 230],
  ['{"side":100}', 240, 230],
])('reads %j from storage', (raw, side, tree) => {
  expect(parsePanelWidths(raw)).toEqual({ side, tree });
});

it('reads back what it stores', () => {
  // The keys come out in a fixed order, whatever the order given.
  const stored = JSON.stringify(serializePanelWidths({ tree: 300.2, side: 400 }));
  expect(stored).toBe('{"side":400,"tree":300}');
  expect(JSON.stringify(parsePanelWidths(stored))).toBe(stored);
});

it('refuses another panel', () => {
  for (const id of ['left', 'constructor'])
    expect(() => clampPanelWidth(id, 300)).toThrow(`未知的面板：${id}`);
});
