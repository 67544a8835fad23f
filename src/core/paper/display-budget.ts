/**
 * What a change of the text view's display may take. No budget grows with the file: only a window of rows is ever
 * built, and a page count never walks the text.
 */

/** One option, half a frame; the first load of the serif face is not counted. */
export const OPTION_SWITCH_BUDGET_MS = 8;

/** The most a change of geometry may cost, as a multiple of a change of styling. */
export const GEOMETRY_VS_CSS_RATIO_MAX = 3.0;

/** A whole preset, most of it the wait for two frames. */
export const PRESET_SWITCH_BUDGET_MS = 80;

export const PAGE_COUNT_BUDGET_MS = 2;

/**
 * Reference page counts at 1600 × 1000 px and the default size: `plainPages` without wrapping, `wrapRatio` the wrapped
 * rows per line once lines end at 38 characters.
 */
export const MEASURED_PAGES = {
  'log-1gb': { lines: 9117696, plainPages: 212040, wrapRatio: 2.0 },
  'book-100mb': { lines: 739131, plainPages: 17190, wrapRatio: 1.8837 },
  'log-10mb': { lines: 90112, plainPages: 2096, wrapRatio: 2.0 },
} as const;

export function checkOptionSwitch(ms: number): { readonly ok: boolean; readonly level: 'safe' | 'over' } {
  return ms <= OPTION_SWITCH_BUDGET_MS ? { ok: true, level: 'safe' } : { ok: false, level: 'over' };
}
