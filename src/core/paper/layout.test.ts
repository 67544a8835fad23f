/*
 * Checks how a window width and a font size become columns, and when a wish for one or two columns
 * is granted. The tables fix exact pixels on both sides of each switch, and a sweep over all whole
 * widths up to 5120 px guards the limits between them. Automatic layout gives a result even where
 * the shortest line has no room; an explicit wish is refused there.
 */
import { describe, expect, it } from 'vitest';
import {
  columnWidthRange,
  computeLayout,
  fitColumns,
  LINE_LENGTH,
  MARGIN,
  minWindowWidth,
} from './layout.ts';

describe('columnWidthRange', () => {
  it.each([
    [12, 414, 456, 420],
    [13, 449, 494, 455],
    [15, 518, 570, 525],
    [17, 587, 646, 595],
    [19, 656, 722, 665],
    [21, 725, 798, 735],
    [22, 759, 836, 770],
  ])('at %d px', (fontSize, min, max, ideal) => {
    expect(columnWidthRange(fontSize)).toEqual({ min, max, ideal });
  });
});

describe('computeLayout', () => {
  // At 19 px a column needs 656 px. A window of 800 px leaves exactly that beside two margins of
  // 72, so 790 is degraded. Two columns need 2 × 656 + 72 + 2 × 72 = 1528. Padding takes what the
  // content leaves: (1280 − 722) / 2 = 279.
  it.each([
    [700, 1, 656, 656, 24, 24, true],
    [727, 1, 657, 657, 35, 35, true],
    [790, 1, 656, 656, 67, 67, true],
    [800, 1, 656, 656, 72, 72, false],
    [1280, 1, 722, 722, 72, 279, false],
    [1527, 1, 722, 722, 72, 403, false],
    [1528, 2, 656, 1384, 72, 72, false],
    [1600, 2, 692, 1456, 72, 72, false],
    [2560, 3, 722, 2310, 72, 125, false],
  ])('of a %d px window', (width, columns, columnWidth, contentWidth, margin, padding, degraded) => {
    const layout = { columns, columnWidth, contentWidth, margin, padding, degraded };
    expect(computeLayout(width, 19)).toEqual(layout);
  });

  it('keeps the line within the standard and the content within the window at every width', () => {
    for (const fontSize of [17, 19, 21]) {
      const { min, max } = columnWidthRange(fontSize);
      // Starts where the shortest line fits between the smallest margins; below that the column
      // keeps its minimum and overflows, as at 700 px.
      for (let width = min + 2 * MARGIN.MIN; width <= 5120; width++) {
        const { columns, columnWidth, contentWidth, margin } = computeLayout(width, fontSize);
        // Each column may be rounded up by half a pixel, so the content may exceed its room by
        // that much per column.
        const rounding = columns / 2;
        if (columnWidth < min || columnWidth > max || contentWidth + 2 * margin > width + rounding) {
          expect.fail(`${width} px at ${fontSize} px: column ${columnWidth}, content ${contentWidth}`);
        }
      }
      expect(max / fontSize).toBeLessThanOrEqual(LINE_LENGTH.MAX);
    }
  });
});

describe('fitColumns', () => {
  it('grants a wish from the width at which the shortest line fits', () => {
    expect(fitColumns(703, 19, 'one').ok).toBe(false);
    expect(fitColumns(704, 19, 'one')).toMatchObject({ ok: true, columns: 1, columnWidth: 656, margin: 24 });
    expect(fitColumns(1527, 19, 'two').ok).toBe(false);
    expect(fitColumns(1528, 19, 'two')).toMatchObject({
      ok: true,
      columns: 2,
      columnWidth: 656,
      padding: 72,
    });
    expect(fitColumns(2560, 19, 'one')).toMatchObject({
      ok: true,
      columns: 1,
      columnWidth: 722,
      padding: 919,
    });
  });

  it('refuses with the reason to show', () => {
    // The refusal repeats the wish and its column count, and holds no substitute layout.
    expect(fitColumns(790, 19, 'two')).toEqual({
      ok: false,
      requested: 'two',
      columns: 2,
      reason: '当前窗口宽度放不下双栏所需的最短行长（32 字），请加宽窗口或改回「自动」',
    });
  });

  it.each([undefined, null, 'auto', 'three'])('leaves %s to the window', (wanted) => {
    expect(fitColumns(1600, 19, wanted)).toEqual({ ok: true, requested: 'auto', ...computeLayout(1600, 19) });
  });
});

it('scales the narrowest window with the font', () => {
  // `map` also passes the index, so a second parameter of `minWindowWidth` would receive 0, 1 and
  // 2 here.
  expect([17, 19, 21].map(minWindowWidth)).toEqual([707, 790, 874]);
  expect(minWindowWidth()).toBe(790);
});
