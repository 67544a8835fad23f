/**
 * The radius of the reveal circle. It is kept in em, so that it covers as many characters at any size of text, and
 * becomes a share of the width on a picture. As an option value it is a level's name or a decimal number of em;
 * values come from disk, and none of them may fail or silently turn into another radius.
 */

/** The levels of the reveal radius, in em of the body font. Medium covers what is read finely on each side. */
const FOG_RADIUS_EM = { small: 1.2, medium: 2.0, large: 3.0 } as const;
/** Turns em into a fraction of a picture's width. */
const REGION_RADIUS_RATIO_PER_EM = 0.025;
const WHEEL_PX_PER_NOTCH = 100;
const WHEEL_EM_PER_NOTCH = 0.1;
const WHEEL_LINE_PX = 16;
const WHEEL_PAGE_PX = 800;
const LEVEL_TOLERANCE_EM = 0.005;

type Level = keyof typeof FOG_RADIUS_EM;
const LEVELS = Object.keys(FOG_RADIUS_EM) as Level[];
const isLevel = (value: unknown): value is Level => LEVELS.includes(value as Level);

/** A finite number, or plain decimal digits; null for everything else. */
function parseRadiusEm(value: unknown): number | null {
  const em = typeof value === 'string' && /^\d+(\.\d+)?$/.test(value.trim()) ? Number(value) : value;
  return typeof em === 'number' && Number.isFinite(em) ? em : null;
}

const clampRadiusEm = (em: number): number =>
  Number.isFinite(em)
    ? Math.min(FOG_RADIUS_EM.large, Math.max(FOG_RADIUS_EM.small, em))
    : FOG_RADIUS_EM.medium;

/** The option value for a radius: the level it lands on, else at most two decimals. */
export function radiusValueOf(em: number): string {
  const clamped = clampRadiusEm(em);
  const level = LEVELS.find((name) => Math.abs(FOG_RADIUS_EM[name] - clamped) < LEVEL_TOLERANCE_EM);
  return level ?? String(Math.round(clamped * 100) / 100);
}

/** Brings an offered option value into its one written form; null when it is no radius. */
export function coerceRadiusValue(value: unknown): string | null {
  if (isLevel(value)) return value;
  const em = parseRadiusEm(value);
  return em === null ? null : radiusValueOf(em);
}

/** Any value has a radius: what can't be read counts as medium. */
export function radiusEmOf(value: unknown): number {
  if (isLevel(value)) return FOG_RADIUS_EM[value];
  return clampRadiusEm(parseRadiusEm(value) ?? FOG_RADIUS_EM.medium);
}

export const radiusPxOf = (value: unknown, fontPx: number): number =>
  Number.isFinite(fontPx) && fontPx > 0 ? radiusEmOf(value) * fontPx : 0;

/** The radius on a picture, as a fraction of its width. */
export const regionRadiusRatioOf = (value: unknown): number => radiusEmOf(value) * REGION_RADIUS_RATIO_PER_EM;

/** Turning the wheel down shrinks the circle. `deltaMode` counts pixels (0), lines (1) or pages (2). */
export function radiusEmFromWheel(deltaY: number, deltaMode = 0): number {
  const px = deltaMode === 1 ? WHEEL_LINE_PX : deltaMode === 2 ? WHEEL_PAGE_PX : 1;
  return Number.isFinite(deltaY) ? -((deltaY * px) / WHEEL_PX_PER_NOTCH) * WHEEL_EM_PER_NOTCH : 0;
}

export const radiusEmAfterWheel = (currentEm: number, deltaY: number, deltaMode = 0): number =>
  clampRadiusEm(currentEm + radiusEmFromWheel(deltaY, deltaMode));
