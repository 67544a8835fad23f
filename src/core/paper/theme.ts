/**
 * The five papers and the colours laid over them: search hits and the rows of a comparison, in a set for light papers
 * and one for dark. Every change of these tables must keep the bounds stated here; the tests compute them.
 */

/** Red, green and blue from 0 to 255. */
export type Rgb = readonly [number, number, number];

export interface Theme {
  readonly id: string;
  readonly name: string;
  /** Paper and ink, as "#rrggbb". */
  readonly bg: string;
  readonly fg: string;
  readonly dark: boolean;
}

/** Search hits, and the current one that must stand out at a glance. Alphas are opacities over the paper. */
export interface HitColors {
  readonly base: Rgb;
  readonly baseAlpha: number;
  readonly current: Rgb;
  readonly currentAlpha: number;
  /** A complete colour for the outline of the current hit. */
  readonly ring: string;
}

export interface Tint {
  readonly rgb: Rgb;
  readonly alpha: number;
}

export interface DiffColors {
  readonly add: Tint;
  readonly del: Tint;
  readonly chg: Tint;
  /** A changed cell in a changed row: painted on the paper in place of the row's colour, not over it. */
  readonly cell: Tint;
  /** The signs +, - and ~, on the paper and their row's colour. */
  readonly fg: { readonly add: string; readonly del: string; readonly chg: string };
}

/** The paper before preferences arrive, and wherever a stored id names none. */
const DEFAULT_THEME: Theme = { id: 'sepia', name: '米黄', bg: '#F1E7D3', fg: '#292317', dark: false };

/** In the order of the selector. */
export const THEMES: readonly Theme[] = [
  { id: 'daylight', name: '日光纸', bg: '#F4EFE4', fg: '#2A2725', dark: false },
  DEFAULT_THEME,
  { id: 'warm', name: '暖白', bg: '#FBF8F2', fg: '#302E2A', dark: false },
  { id: 'aged', name: '旧纸', bg: '#EAE0CC', fg: '#241E12', dark: false },
  { id: 'night', name: '夜间', bg: '#16150F', fg: '#C6C0B2', dark: true },
];

const HIT_COLORS: { readonly light: HitColors; readonly dark: HitColors } = {
  light: {
    base: [214, 178, 88],
    baseAlpha: 0.32,
    current: [224, 138, 56],
    currentAlpha: 0.72,
    ring: 'rgba(150,82,20,.85)',
  },
  dark: {
    base: [214, 178, 88],
    baseAlpha: 0.26,
    current: [240, 156, 68],
    currentAlpha: 0.82,
    ring: 'rgba(255,206,140,.9)',
  },
};

const DIFF_COLORS: { readonly light: DiffColors; readonly dark: DiffColors } = {
  light: {
    add: { rgb: [90, 165, 90], alpha: 0.2 },
    del: { rgb: [205, 90, 85], alpha: 0.18 },
    chg: { rgb: [222, 176, 66], alpha: 0.24 },
    cell: { rgb: [232, 168, 52], alpha: 0.42 },
    fg: { add: '#1a5f28', del: '#961a1a', chg: '#704600' },
  },
  dark: {
    add: { rgb: [96, 196, 120], alpha: 0.16 },
    del: { rgb: [224, 110, 104], alpha: 0.16 },
    chg: { rgb: [228, 188, 96], alpha: 0.15 },
    cell: { rgb: [240, 190, 96], alpha: 0.16 },
    fg: { add: '#8fe0a2', del: '#ff9d97', chg: '#f2ce7a' },
  },
};

/** Always a theme: the id comes from stored preferences and may be anything. */
export function getTheme(id: string | null | undefined): Theme {
  return THEMES.find((theme) => theme.id === id) ?? DEFAULT_THEME;
}

export function hitColorsOf(theme: Theme): HitColors {
  return theme.dark ? HIT_COLORS.dark : HIT_COLORS.light;
}

export function diffColorsOf(theme: Theme): DiffColors {
  return theme.dark ? DIFF_COLORS.dark : DIFF_COLORS.light;
}

/** The components of "#rrggbb" as "r,g,b", to stand inside an rgba colour; null for any other text. */
export function hexToRgb(hex: string): string | null {
  if (!/^#[\da-f]{6}$/i.test(hex)) return null;
  return [1, 3, 5].map((at) => Number.parseInt(hex.slice(at, at + 2), 16)).join(',');
}

export function rgbaOf(rgb: Rgb, alpha: number): string {
  return `rgba(${rgb.join(',')},${alpha})`;
}
