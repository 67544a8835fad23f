// Every fixed number of fog. The first group describes how people read Chinese and may not be tuned; the second was
// measured here and may change after measuring again; the rest is look and preference.

/** How far a skilled reader takes in text around the character looked at, in characters. */
export const PERCEPTUAL_SPAN_CJK = {
  LEFT: 1,
  RIGHT: 3,
  RIGHT_FINE: 2,
  source: 'Moving-window studies of skilled readers of Chinese',
} as const;

/** The shortest band of half-veiled characters after the reading frontier. Not an option: less would slow reading. */
export const PREVIEW_MIN_CHARS = PERCEPTUAL_SPAN_CJK.RIGHT;

/** Fog reading is slower by nature, so its worth is not measured by speed. */
export const READING_COST = {
  ENGLISH_SPEED_DROP_AT_7CHAR: 0.6,
  optimizesForSpeed: false,
  metrics: ['读完率', '次日继续使用率'],
  note: '迷雾阅读必然更慢：它换来的是专注，不以速度衡量。',
} as const;

/** How long the right button is held before a press covers instead of being a click. */
export const COVER_HOLD_MS = 320;

/** Time for the hit testing of one frame. Only the rows on screen are looked at, so it may not grow with the file. */
export const FOG_HIT_TEST_BUDGET_MS = 4;

/** Text swept by the pointer clears in the next frame. */
export const FOG_REVEAL_MAX_FRAMES = 1;

/** More stored ranges than any book yields. A warning only: progress is never dropped. */
export const FOG_RANGE_COUNT_WARN = 5000;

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

export function isValidPreview(chars: number): { readonly ok: boolean; readonly reason: string } {
  if (!Number.isFinite(chars) || chars < 0) return { ok: false, reason: '预读带字数必须是非负数' };
  if (chars >= PREVIEW_MIN_CHARS) return { ok: true, reason: '' };
  const finding = '中文知觉广度为注视字右侧 2–3 字，剥夺预视会显著拖慢阅读（移动窗口范式结论）';
  return { ok: false, reason: `预读带不得少于 ${PREVIEW_MIN_CHARS} 字：${finding}` };
}

export const clampPreview = (chars: number): number =>
  Number.isFinite(chars) ? Math.max(PREVIEW_MIN_CHARS, Math.round(chars)) : PREVIEW_MIN_CHARS;

export const checkHitTest = (ms: number): { readonly ok: boolean; readonly level: 'safe' | 'over' } =>
  ms <= FOG_HIT_TEST_BUDGET_MS ? { ok: true, level: 'safe' } : { ok: false, level: 'over' };
