import { describe, expect, it } from 'vitest';
import { colorDifference, contrastRatio, type Rgb } from './colour.ts';
import {
  CONTRAST_TARGET,
  DIFF_SIGN_CONTRAST_MIN,
  DIFF_STATUS_DISTINCTION_MIN,
  DIFF_TEXT_CONTRAST_MIN,
  diffColorsOf,
  getTheme,
  hexToRgb,
  hitColorsOf,
  rgbaOf,
  THEMES,
  type Tint,
} from './theme.ts';

const rgbOf = (hex: string) => hexToRgb(hex)!.split(',').map(Number) as unknown as Rgb;

const over = (paper: Rgb, { rgb, alpha }: Tint) =>
  rgb.map((component, i) => component * alpha + paper[i] * (1 - alpha)) as unknown as Rgb;

describe('the colour measures', () => {
  it('agree with known values', () => {
    expect(contrastRatio([0, 0, 0], [255, 255, 255])).toBeCloseTo(21, 5);
    expect(contrastRatio([9, 9, 9], [9, 9, 9])).toBe(1);
    expect(colorDifference([255, 0, 0], [255, 0, 0])).toBe(0);
    expect(colorDifference([0, 0, 0], [255, 255, 255])).toBeCloseTo(100, 1);
  });
});

describe.each(THEMES)('on $name', (theme) => {
  const paper = rgbOf(theme.bg);
  const ink = rgbOf(theme.fg);
  const { fg, ...tints } = diffColorsOf(theme);

  it('ink keeps its band of contrast', () => {
    const { MIN, MAX } = theme.dark ? CONTRAST_TARGET.dark : CONTRAST_TARGET.light;
    const contrast = contrastRatio(ink, paper);
    expect(contrast).toBeGreaterThanOrEqual(MIN);
    expect(contrast).toBeLessThanOrEqual(MAX);
  });

  it('text stays readable under every colour of a comparison', () => {
    for (const tint of Object.values(tints)) {
      expect(contrastRatio(ink, over(paper, tint))).toBeGreaterThanOrEqual(DIFF_TEXT_CONTRAST_MIN);
    }
  });

  it('signs are legible and rows tell added, removed and changed apart', () => {
    const statuses = ['add', 'del', 'chg'] as const;
    for (const status of statuses) {
      const row = over(paper, tints[status]);
      expect(contrastRatio(rgbOf(fg[status]), row)).toBeGreaterThanOrEqual(DIFF_SIGN_CONTRAST_MIN);
      for (const other of statuses.filter((id) => id !== status)) {
        expect(colorDifference(row, over(paper, tints[other]))).toBeGreaterThanOrEqual(
          DIFF_STATUS_DISTINCTION_MIN,
        );
      }
    }
  });

  it('the current hit stands out among the others', () => {
    const { base, baseAlpha, current, currentAlpha } = hitColorsOf(theme);
    const others = over(paper, { rgb: base, alpha: baseAlpha });
    expect(colorDifference(others, over(paper, { rgb: current, alpha: currentAlpha }))).toBeGreaterThan(20);
  });
});

it('gives a theme for any stored id', () => {
  expect(getTheme('night').dark).toBe(true);
  expect([getTheme('no such'), getTheme(null), getTheme('constructor')].map(({ id }) => id)).toEqual([
    'sepia',
    'sepia',
    'sepia',
  ]);
});

it('writes colours that styles accept', () => {
  expect(hexToRgb('#C6C0B2')).toBe('198,192,178');
  expect([hexToRgb('#fff'), hexToRgb('red'), hexToRgb('#12345g')]).toEqual([null, null, null]);
  expect(rgbaOf([224, 138, 56], 0.72)).toBe('rgba(224,138,56,0.72)');
});
