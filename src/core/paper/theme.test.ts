/*
 * Holds every theme to measured limits, so that a changed colour can't make text or marks hard to
 * see. The colour measures are first checked against known values. Each theme's colours are then
 * parsed, its translucent tints are laid over the paper, and the results are compared by contrast
 * for text and by perceptual difference for patches. The last tests cover the lookup of stored ids
 * and the writing of colour strings.
 */
import { describe, expect, it } from 'vitest';
import { colorDifference, contrastRatio } from './test-support.ts';
import {
  diffColorsOf,
  getTheme,
  hexToRgb,
  hitColorsOf,
  type Rgb,
  rgbaOf,
  THEMES,
  type Tint,
} from './theme.ts';

/** The band of contrast that ink keeps on its paper: changing the paper changes its warmth, not its brightness. */
const INK_CONTRAST = { light: { MIN: 12, MAX: 16 }, dark: { MIN: 9, MAX: 11 } };
/** Ink on the paper under any colour of a comparison. */
const TINTED_CONTRAST = 7;
/** Signs are small marks, not running text. */
const SIGN_CONTRAST = 4.5;
/** Between each two of the added, removed and changed colours on a paper. */
const STATUS_DIFFERENCE = 10;

const rgbOf = (hex: string) => hexToRgb(hex)!.split(',').map(Number) as unknown as Rgb;

/**
 * Mixes a tint with the paper by its alpha, as a browser would: 100 at alpha 0.25 over 200 gives
 * 175. Fractions are kept.
 */
const over = (paper: Rgb, { rgb, alpha }: Tint) =>
  rgb.map((component, i) => component * alpha + paper[i]! * (1 - alpha)) as unknown as Rgb;

describe('the colour measures', () => {
  it('agree with known values', () => {
    expect(contrastRatio([0, 0, 0], [255, 255, 255])).toBeCloseTo(21, 5);
    expect(contrastRatio([9, 9, 9], [9, 9, 9])).toBe(1);
    expect(colorDifference([255, 0, 0], [255, 0, 0])).toBe(0);
    // Not exact, because the rounded conversion factors leave white a trace of colour.
    expect(colorDifference([0, 0, 0], [255, 255, 255])).toBeCloseTo(100, 1);
  });
});

describe.each(THEMES)('on $name', (theme) => {
  const paper = rgbOf(theme.bg);
  const ink = rgbOf(theme.fg);
  // `fg` holds the sign colours as hex strings; the rest are tints with an alpha, so a tint added
  // later is tested for readability too.
  const { fg, ...tints } = diffColorsOf(theme);

  it('ink keeps its band of contrast', () => {
    const { MIN, MAX } = theme.dark ? INK_CONTRAST.dark : INK_CONTRAST.light;
    const contrast = contrastRatio(ink, paper);
    expect(contrast).toBeGreaterThanOrEqual(MIN);
    expect(contrast).toBeLessThanOrEqual(MAX);
  });

  it('text stays readable under every colour of a comparison', () => {
    for (const tint of Object.values(tints)) {
      expect(contrastRatio(ink, over(paper, tint))).toBeGreaterThanOrEqual(TINTED_CONTRAST);
    }
  });

  it('signs are legible and rows tell added, removed and changed apart', () => {
    const statuses = ['add', 'del', 'chg'] as const;
    for (const status of statuses) {
      // Signs and differences are measured on the row as it is seen, since a faint alpha brings
      // even distinct colours close together.
      const row = over(paper, tints[status]);
      expect(contrastRatio(rgbOf(fg[status]), row)).toBeGreaterThanOrEqual(SIGN_CONTRAST);
      for (const other of statuses.filter((id) => id !== status)) {
        expect(colorDifference(row, over(paper, tints[other]))).toBeGreaterThanOrEqual(STATUS_DIFFERENCE);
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
  // `constructor` is a name that plain objects inherit, so a lookup that doesn't ask for own keys
  // would return a function instead of the default theme.
  expect([getTheme('no such'), getTheme(null), getTheme('constructor')].map(({ id }) => id)).toEqual([
    'sepia',
    'sepia',
    'sepia',
  ]);
});

it('writes colours that styles accept', () => {
  expect(hexToRgb('#C6C0B2')).toBe('198,192,178');
  // Three-digit hex, colour names and a wrong digit give null, not a partly read colour.
  expect([hexToRgb('#fff'), hexToRgb('red'), hexToRgb('#12345g')]).toEqual([null, null, null]);
  expect(rgbaOf([224, 138, 56], 0.72)).toBe('rgba(224,138,56,0.72)');
});
