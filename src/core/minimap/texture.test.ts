/*
 * Checks the ink that `lineInk` gives to the cells of a line, the verdict of `checkTexture` and
 * the room left for text. Lines are cut to 6 cells, so each expected row is complete. Most
 * verdicts start from hand-made statistics; the empty picture goes through `textureStats` first.
 */
import { describe, expect, it } from 'vitest';
import { checkTexture, fitsWithoutBreakingMeasure, MINIMAP_COLS } from './minimap-numbers.ts';
import { lineInk, textureStats } from './texture.ts';

describe('the ink of a line', () => {
  // A tab moves to the next multiple of 4, so the b of the third row lands on cell 4. A carriage
  // return takes a cell without ink, while a no-break space counts as a letter.
  it.each([
    ['letters and signs', 'a,b', [0.75, 0.45, 0.75, 0, 0, 0]],
    ['a tab, up to the next stop', '\tab', [0, 0, 0, 0, 0.75, 0.75]],
    ['a tab after text', 'a\tb', [0.75, 0, 0, 0, 0.75, 0]],
    ['wide characters', '字 あ', [1, 1, 0, 1, 1, 0]],
    ['a wide character on the last cell', 'aaaaa字', [0.75, 0.75, 0.75, 0.75, 0.75, 1]],
    ['spaces of other kinds', '\r\u00a0\u3000', [0, 0.75, 1, 1, 0, 0]],
    ['more than fits', 'abcdefghij', [0.75, 0.75, 0.75, 0.75, 0.75, 0.75]],
  ])('%s', (_, text, ink) => {
    expect(lineInk(text, 6)).toEqual(ink);
  });

  it('costs no more for a line of millions of characters', () => {
    // Has only a length and `charCodeAt`, so reading must stop once the columns are full and may
    // use no other string method.
    const endless = { length: 1e9, charCodeAt: () => 0x61 } as unknown as string;
    expect(lineInk(endless)).toHaveLength(MINIMAP_COLS);
  });
});

describe('the verdict on a picture', () => {
  const stats = (inkRatio: number) => ({ inkRatio, blankRatio: 0, cv: 0, rows: 300 });

  it.each([
    ['dense text', checkTexture(stats(0.93)), true, ''],
    ['no gap between rows', checkTexture(stats(0.93), 3), false, '0.620 超过 0.52'],
    ['more ink than paper', checkTexture(stats(1), 2, 3, 0.7), false, '视觉覆盖率 47% 超过 45%'],
    ['next to no ink', checkTexture(stats(0.05)), false, '视觉覆盖率 2.1% 低于 3%'],
    ['no rows', checkTexture(textureStats([])), false, '没有任何行被渲染'],
  ])('%s', (_, verdict, ok, reason) => {
    expect(verdict.ok).toBe(ok);
    expect(verdict.reason).toContain(reason);
  });

  it('rests on ink, blank rows and how much rows differ', () => {
    const texture = [
      [1, 0],
      [0, 0],
    ];
    // One of 4 cells has ink and one of 2 rows is blank. The row sums 1 and 0 have mean 0.5 and
    // deviation 0.5, hence a cv of 1.
    expect(textureStats(texture)).toEqual({ inkRatio: 0.25, blankRatio: 0.5, cv: 1, rows: 2 });
  });
});

it('says how much room the text would have left', () => {
  expect(fitsWithoutBreakingMeasure(1200, 449)).toEqual({ ok: true, reason: '' });
  expect(fitsWithoutBreakingMeasure(718, 759)).toEqual({
    ok: false,
    reason: '开启概览图后正文仅剩 608px，不足行长下限所需的 759px',
  });
});
