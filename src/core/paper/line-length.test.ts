/*
 * Checks the column widths and layouts that keep a line between 32 and 38 characters. Fixed cases
 * sit on both sides of the widths where the margin or the column count changes, and a sweep tests
 * the limits at every whole width between. `fitColumns` is held to the same numbers, and without a
 * valid wish it must agree with `computeLayout`.
 */
import { describe, expect, it } from 'vitest';
import { columnWidthRange, computeLayout, fitColumns, LINE_LENGTH, MARGIN } from './line-length.ts';

describe('columnWidthRange', () => {
  // The minimum is rounded up and the maximum down, so neither leaves the permitted range: at 19
  // px, 655.4 becomes 656, and 19 × 38 is 722.
  it.each([
    [12, 414, 456],
    [13, 449, 494],
    [15, 518, 570],
    [17, 587, 646],
    [19, 656, 722],
    [21, 725, 798],
    [22, 759, 836],
  ])('at %d px', (fontSize, min, max) => {
    expect(columnWidthRange(fontSize)).toEqual({ min, max });
  });
});

describe('computeLayout', () => {
  // At 727 px the margin is floor((727 − 656) / 2) = 35, which leaves 657 for the column. At 2560
  // px three columns could be 757 px wide but stop at 722, and the margin stays 72 although space
  // is left over.
  it.each([
    [700, 1, 656, 656, 24],
    [727, 1, 657, 657, 35],
    [790, 1, 656, 656, 67],
    [800, 1, 656, 656, 72],
    [1280, 1, 722, 722, 72],
    [1527, 1, 722, 722, 72],
    [1528, 2, 656, 1384, 72],
    [1600, 2, 692, 1456, 72],
    [2560, 3, 722, 2310, 72],
  ])('of a %d px window', (width, columns, columnWidth, contentWidth, margin) => {
    const layout = { columns, columnWidth, contentWidth, margin };
    expect(computeLayout(width, 19)).toEqual(layout);
  });

  it('keeps the line within the standard and the content within the window at every width', () => {
    for (const fontSize of [17, 19, 21]) {
      const { min, max } = columnWidthRange(fontSize);
      for (let width = min + 2 * MARGIN.MIN; width <= 5120; width++) {
        const { columns, columnWidth, contentWidth, margin } = computeLayout(width, fontSize);
        // `columnWidth` is rounded before it is multiplied, so every column can add half a pixel.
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
    // At 703 px the margin can't go below 24, which leaves 655 of the 656 px needed.
    expect(fitColumns(703, 19, 'one').ok).toBe(false);
    expect(fitColumns(704, 19, 'one')).toMatchObject({ ok: true, columns: 1, columnWidth: 656, margin: 24 });
    expect(fitColumns(1527, 19, 'two').ok).toBe(false);
    expect(fitColumns(1528, 19, 'two')).toMatchObject({
      ok: true,
      columns: 2,
      columnWidth: 656,
    });
    expect(fitColumns(2560, 19, 'one')).toMatchObject({
      ok: true,
      columns: 1,
      columnWidth: 722,
    });
  });

  it('refuses with the reason to show', () => {
    expect(fitColumns(790, 19, 'two')).toEqual({
      ok: false,
      reason: '当前窗口宽度放不下双栏所需的最短行长（32 字），请加宽窗口或改回「自动」',
    });
  });

  // Undefined becomes the default, while null reaches the comparison as it is; both end in the
  // automatic choice, here two columns.
  it.each([undefined, null, 'auto', 'three'])('leaves %s to the window', (wanted) => {
    expect(fitColumns(1600, 19, wanted)).toEqual({ ok: true, ...computeLayout(1600, 19) });
  });
});
