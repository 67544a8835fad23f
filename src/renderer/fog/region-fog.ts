// The pixels of fog on a picture: a canvas over it shows the fog base (the picture blurred under paper colour), with
// the cleared circles cut out and the covered rings painted back. Knows nothing of pointer, options or progress.
// One canvas pixel is one CSS px whatever the screen: a blurred veil gains nothing from more.
import type { FogRegionLayers, RegionCircle, RegionRing } from '../../core/fog/regions.ts';
import type { Point } from './gestures.ts';

/** `alpha` is the opacity of the paper over the picture, `blur` the picture's own in CSS px. */
export type FogTint = Readonly<Record<'alpha' | 'blur', number>>;

interface Size {
  readonly width: number;
  readonly height: number;
}

/**
 * How a circle's rim fades, from outside in: parts of the radius, and the opacity painted that far. Circles half a
 * radius apart would otherwise leave a scalloped edge along the sweep. A cleared circle fades within its radius, a
 * cover beyond it: so a cover hides all of a circle as large as itself.
 */
const RIM = [
  [0.1, 0.2],
  [0.075, 0.25],
  [0.05, 0.34],
  [0.025, 0.5],
  [0, 1],
] as const;
const RIM_WIDTH = RIM[0][0];

const MAX_STAMPS = 64;
const MIN_STEP_PX = 2;

/** The container's veil, made at need, sized and shown. After a change it is empty and must be painted. */
export function ensureFogCanvas(
  container: Element,
  w: number,
  h: number,
  className: string,
): HTMLCanvasElement {
  const existing = container.querySelector<HTMLCanvasElement>(`canvas.${className}`);
  const canvas = existing ?? document.createElement('canvas');
  if (!existing) {
    canvas.className = className;
    container.append(canvas);
  }
  if (canvas.width !== w || canvas.height !== h) {
    canvas.width = w;
    canvas.height = h;
    canvas.style.width = `${w}px`;
    canvas.style.height = `${h}px`;
  }
  canvas.style.display = 'block';
  return canvas;
}

/** The costly step: one blur of the whole picture. */
export function buildFogBase(
  source: CanvasImageSource,
  w: number,
  h: number,
  tint: FogTint,
  paper: string,
): HTMLCanvasElement {
  const base = document.createElement('canvas');
  base.width = w;
  base.height = h;
  const context = contextOf(base);
  // Paper below as well: a blur fades at the edges, and where a picture is transparent it would hide nothing.
  context.fillStyle = paper;
  context.fillRect(0, 0, w, h);
  context.filter = `blur(${tint.blur}px)`;
  context.drawImage(source, 0, 0, w, h);
  context.filter = 'none';
  context.globalAlpha = tint.alpha;
  context.fillRect(0, 0, w, h);
  return base;
}

/** Repaints the whole veil. Rings come last: a cover wins over whatever was cleared below it. */
export function paintFog(
  canvas: HTMLCanvasElement,
  base: HTMLCanvasElement,
  layers: FogRegionLayers,
  grid: number,
): void {
  const context = contextOf(canvas);
  context.clearRect(0, 0, canvas.width, canvas.height);
  context.drawImage(base, 0, 0);
  for (const circle of layers.cleared) punchInto(canvas, circle, grid);
  for (const ring of layers.veiled) coverInto(canvas, base, ring, grid);
}

export function punchInto(canvas: HTMLCanvasElement, circle: RegionCircle, grid: number): void {
  const context = contextOf(canvas);
  context.globalCompositeOperation = 'destination-out';
  punchRegion(context, canvas.width, canvas.height, circle, grid);
  context.globalCompositeOperation = 'source-over';
}

/** Fills the circle with whatever compositing the context has. */
function punchRegion(
  context: CanvasRenderingContext2D,
  w: number,
  h: number,
  { qx, qy, radius }: RegionCircle,
  grid: number,
): void {
  if (!(radius > 0) || !Number.isFinite(qx + qy)) return;
  const [x, y, r] = [(qx / (grid - 1)) * w, (qy / (grid - 1)) * h, (radius / grid) * w];
  for (const [out, opacity] of RIM) {
    context.globalAlpha = opacity;
    context.beginPath();
    context.arc(x, y, r * (1 - RIM_WIDTH + out), 0, 2 * Math.PI);
    context.fill();
  }
}

/** Does nothing without a base: the progress holds the cover, and the next repaint shows it. */
export function coverInto(
  canvas: HTMLCanvasElement,
  base: HTMLCanvasElement | null | undefined,
  ring: RegionRing,
  grid: number,
): void {
  if (base) veilRegion(contextOf(canvas), base, canvas.width, canvas.height, ring, grid);
}

/** Paints one ring back from the base. */
export function veilRegion(
  context: CanvasRenderingContext2D,
  base: HTMLCanvasElement,
  w: number,
  h: number,
  { qx, qy, from, to }: RegionRing,
  grid: number,
): void {
  const outer = (to / grid) * w;
  const inner = Math.max(0, (from / grid) * w);
  if (!(outer > inner) || !Number.isFinite(qx + qy)) return;
  const [x, y] = [(qx / (grid - 1)) * w, (qy / (grid - 1)) * h];
  for (const [out, opacity] of RIM) {
    const ring = new Path2D();
    ring.arc(x, y, outer * (1 + out), 0, 2 * Math.PI);
    if (inner > 0) {
      ring.moveTo(x + inner, y);
      ring.arc(x, y, inner, 0, 2 * Math.PI, true);
    }
    context.save();
    context.globalAlpha = opacity;
    context.clip(ring, 'evenodd');
    context.drawImage(base, 0, 0, w, h);
    context.restore();
  }
}

/**
 * The centres of the circles that a pointer step leaves, `previous` excluded, all normalised to the unit. They lie
 * half a radius apart, so that the sweep is one band and their number follows the way, not the pointer's rate. A
 * shorter step leaves none, and the caller keeps `previous`: the pointer is still over cleared ground.
 */
export function stampsAlong(previous: Point | null, current: Point, ratio: number, unit: Size): Point[] {
  if (!(unit.width > 0 && unit.height > 0)) return [];
  if (!previous) return [current];
  const [dx, dy] = [current.x - previous.x, current.y - previous.y];
  const distance = Math.hypot(dx * unit.width, dy * unit.height);
  const step = Math.max(MIN_STEP_PX, (ratio * unit.width) / 2);
  if (distance < step) return [];
  const count = Math.min(MAX_STAMPS, Math.ceil(distance / step));
  return Array.from({ length: count }, (_, i) => {
    const along = (i + 1) / count;
    return { x: previous.x + dx * along, y: previous.y + dy * along };
  });
}

export const aspectOf = ({ width, height }: Size): number => (width > 0 && height > 0 ? height / width : 1);

/** The theme's paper, never nothing: a transparent fog would hide nothing. */
export const paperColor = (): string =>
  getComputedStyle(document.documentElement).getPropertyValue('--paper').trim() || '#F1E7D3';

function contextOf(canvas: HTMLCanvasElement): CanvasRenderingContext2D {
  const context = canvas.getContext('2d');
  if (!context) throw new TypeError('No 2D drawing context');
  return context;
}
