// Where the reveal circle, or the capsule that it sweeps in one pointer step, meets lines of text. Plane geometry in
// CSS px of the window, y downward; a line costs the same however long the step was.

/** The largest gap between two rectangles of one run of text, and the largest difference of their tops. */
const BAND_GAP_PX = 2;
const BAND_TOP_TOLERANCE_PX = 1.5;
const MIN_RECT_PX = 0.5;

/** A shorter capsule is a circle. */
const MIN_LENGTH_PX = 1e-9;

export interface Box {
  readonly left: number;
  readonly right: number;
  readonly top: number;
  readonly bottom: number;
}

/** One visual line of text. */
export type TextBand = Box;

export interface ClientRectLike extends Box {
  readonly width?: number;
  readonly height?: number;
}

export interface FogCircle {
  readonly x: number;
  readonly y: number;
  readonly r: number;
}

/** The way from the last pointer position to this one, thickened by the radius. */
export interface FogMotion {
  readonly x0: number;
  readonly y0: number;
  readonly x1: number;
  readonly y1: number;
  readonly r: number;
}

export type FogShape = FogCircle | FogMotion;

/** The part of a band inside the shape, at half the band's height, where the carets are asked for. */
export interface FogChord {
  readonly left: number;
  readonly right: number;
  readonly centerY: number;
}

/**
 * Joins the pieces of a line (marks and fog cut it up) into one band. Pieces apart stay apart: between two columns a
 * chord would catch the other column's text.
 */
export function lineBands(rects?: Iterable<ClientRectLike | null | undefined> | null): TextBand[] {
  const bands: OpenBand[] = [];
  // A paragraph may have thousands of lines: bands above the current one by more than the tolerance are done.
  let open: OpenBand[] = [];
  for (const line of linesOf(rects ?? [])) {
    open = open.filter((band) => line[0]!.top - band.top <= BAND_TOP_TOLERANCE_PX);
    for (const { left, right, top, bottom } of line) {
      const band = open.find(
        (known) =>
          Math.abs(known.top - top) <= BAND_TOP_TOLERANCE_PX &&
          left <= known.right + BAND_GAP_PX &&
          known.left <= right + BAND_GAP_PX,
      );
      if (band) {
        band.left = Math.min(band.left, left);
        band.right = Math.max(band.right, right);
        band.top = Math.min(band.top, top);
        band.bottom = Math.max(band.bottom, bottom);
      } else {
        const started = { left, right, top, bottom };
        bands.push(started);
        open.push(started);
      }
    }
  }
  return bands;
}

type OpenBand = { -readonly [Side in keyof TextBand]: number };

export function bandChord(
  band: TextBand | null | undefined,
  circle: FogCircle | null | undefined,
): FogChord | null {
  if (!band || !circle || !(circle.r > 0)) return null;
  const { x, y, r } = circle;
  if (band.bottom < y - r || band.top > y + r) return null;
  const centerY = (band.top + band.bottom) / 2;
  const half = halfChord(centerY - y, r);
  return half > 0 ? clip(band, x - half, x + half, centerY) : null;
}

/** The one form of a circle or capsule; null when a number is missing or the radius is not positive. */
export function toMotion(shape: FogShape | null | undefined): FogMotion | null {
  const given: Partial<FogCircle & FogMotion> = shape ?? {};
  const x0 = finite(given.x0) ?? finite(given.x);
  const y0 = finite(given.y0) ?? finite(given.y);
  const r = finite(given.r);
  if (x0 === undefined || y0 === undefined || r === undefined || r <= 0) return null;
  return { x0, y0, x1: finite(given.x1) ?? x0, y1: finite(given.y1) ?? y0, r };
}

export function motionBounds(shape: FogShape | null | undefined): Box | null {
  const motion = toMotion(shape);
  if (!motion) return null;
  const { x0, y0, x1, y1, r } = motion;
  return {
    left: Math.min(x0, x1) - r,
    right: Math.max(x0, x1) + r,
    top: Math.min(y0, y1) - r,
    bottom: Math.max(y0, y1) + r,
  };
}

export function motionChord(
  band: TextBand | null | undefined,
  shape: FogShape | null | undefined,
): FogChord | null {
  const motion = toMotion(shape);
  const bounds = motionBounds(motion);
  if (!band || !motion || !bounds || band.bottom < bounds.top || band.top > bounds.bottom) return null;
  const centerY = (band.top + band.bottom) / 2;
  if (centerY < bounds.top || centerY > bounds.bottom) return null;
  const { x0, y0, x1, y1, r } = motion;
  if (Math.hypot(x1 - x0, y1 - y0) <= MIN_LENGTH_PX) return bandChord(band, { x: x0, y: y0, r });
  const ends = [
    ...capPoints(x0, y0, r, centerY),
    ...capPoints(x1, y1, r, centerY),
    ...edgePoints(motion, centerY),
  ];
  const [low, high] = [Math.min(...ends), Math.max(...ends)];
  return high > low ? clip(band, low, high, centerY) : null;
}

/**
 * From top to bottom, each line from left to right. Lines are cut first, since "tops within the tolerance are equal" orders nothing:
 * two neighbours may each be equal to a third and not to one another.
 */
function linesOf(rects: Iterable<ClientRectLike | null | undefined>): ClientRectLike[][] {
  const visible = [...rects].filter((rect): rect is ClientRectLike => !!rect && isVisible(rect));
  const lines: ClientRectLike[][] = [];
  for (const rect of visible.sort((a, b) => a.top - b.top)) {
    const line = lines.at(-1);
    if (line && rect.top - line[0]!.top <= BAND_TOP_TOLERANCE_PX) line.push(rect);
    else lines.push([rect]);
  }
  return lines.map((line) => line.sort((a, b) => a.left - b.left));
}

function isVisible({ left, right, top, bottom, width, height }: ClientRectLike): boolean {
  return (finite(width) ?? right - left) > MIN_RECT_PX && (finite(height) ?? bottom - top) > MIN_RECT_PX;
}

/** Where the circle around one end crosses the line. */
function capPoints(x: number, y: number, r: number, lineY: number): number[] {
  const half = halfChord(lineY - y, r);
  return half > 0 ? [x - half, x + half] : [];
}

/** Where the two straight edges cross the line. Those of a level capsule meet it only where its ends do. */
function edgePoints({ x0, y0, x1, y1, r }: FogMotion, lineY: number): number[] {
  const [dx, dy] = [x1 - x0, y1 - y0];
  if (dy === 0) return [];
  const length = Math.hypot(dx, dy);
  return [1, -1].flatMap((side) => {
    const along = (lineY - y0 + (side * r * dx) / length) / dy;
    return along >= 0 && along <= 1 ? [x0 + along * dx + (side * r * dy) / length] : [];
  });
}

const halfChord = (distance: number, r: number): number =>
  Math.abs(distance) < r ? Math.sqrt(r * r - distance * distance) : 0;

function clip(band: TextBand, low: number, high: number, centerY: number): FogChord | null {
  const [left, right] = [Math.max(band.left, low), Math.min(band.right, high)];
  return right > left ? { left, right, centerY } : null;
}

const finite = (value: number | undefined): number | undefined =>
  Number.isFinite(value) ? value : undefined;
