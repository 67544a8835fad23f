// Every fixed number of fog. The first group describes how people read Chinese and may not be tuned; the second was
// measured here and may change after measuring again; the rest is look and preference.

/**
 * The shortest band of half-veiled characters after the reading frontier: a skilled reader of Chinese takes in two to
 * three characters behind the one looked at. Not an option: less would slow reading.
 */
export const PREVIEW_MIN_CHARS = 3;

/** How long the right button is held before a press covers instead of being a click. */
export const COVER_HOLD_MS = 320;

/** The levels of the reveal radius, in em of the body font. Medium covers what is read finely on each side. */
export const FOG_RADIUS_EM = { small: 1.2, medium: 2.0, large: 3.0 } as const;

/** Turns em into a fraction of a picture's width. */
export const REGION_RADIUS_RATIO_PER_EM = 0.025;

/** Density of fog on pictures: opacity of the paper over the blurred content, and the blur in CSS px. */
export const PDF_FOG_TINT = {
  light: { alpha: 0.62, blur: 2 },
  medium: { alpha: 0.82, blur: 3 },
  heavy: { alpha: 0.94, blur: 5 },
} as const;
