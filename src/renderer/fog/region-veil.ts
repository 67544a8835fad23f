// Binds fog progress to the veils of pictures: a PDF page, an opened picture, a book's figure. A pointer step cuts
// out or covers single circles; the whole veil is painted anew only when covers fell, and the picture is blurred
// again only when its size, the density or the paper changed.
import { REGION_GRID } from '../../core/fog/fog-keys.ts';
import type { FogState } from '../../core/fog/progress.ts';
import {
  quantizeRegionPoint,
  quantizeRegionRadius,
  regionLayersOfUnit,
  unlockRegion,
  veilRegion,
} from '../../core/fog/regions.ts';
import type { Point } from './gestures.ts';
import {
  aspectOf,
  buildFogBase,
  coverInto,
  ensureFogCanvas,
  type FogTint,
  paintFog,
  paperColor,
  punchInto,
  stampsAlong,
} from './region-fog.ts';

/** Density of fog on pictures: opacity of the paper over the blurred content, and the blur in CSS px. */
const PDF_FOG_TINT = {
  light: { alpha: 0.62, blur: 2 },
  medium: { alpha: 0.82, blur: 3 },
  heavy: { alpha: 0.94, blur: 5 },
} as const;

/** One picture on the page. */
export interface FogPicture {
  /** Its number in the progress; null for a figure without a place in the book, which stays veiled. */
  readonly unit: number | null;
  /** The positioned element around the picture that holds the veil. */
  readonly wrap: HTMLElement;
  readonly canvasClass: string;
  /** The picture itself, or the canvas a page was drawn on. */
  readonly source: HTMLImageElement | HTMLCanvasElement;
  /** In px, where the blur is as strong as its density says: it grows with the letters of a page. Otherwise at any width. */
  readonly plainWidth?: number;
}

/** The tint of an option value of `fogDensity`: medium, unless it names another. */
const tintOf = (density: unknown): FogTint =>
  density === 'light' || density === 'heavy' ? PDF_FOG_TINT[density] : PDF_FOG_TINT.medium;

const bases = new WeakMap<HTMLElement, { readonly key: string; readonly canvas: HTMLCanvasElement }>();

/** Paints the whole veil. A picture that hasn't loaded or has no size gets none yet: paint it when it has. */
export function paintPicture(state: FogState, picture: FogPicture, density: unknown): void {
  const { unit, wrap, source, canvasClass, plainWidth } = picture;
  const [w, h] = [source.clientWidth, source.clientHeight];
  const ready = source instanceof HTMLCanvasElement || (source.complete && source.naturalWidth > 0);
  if (!ready || w === 0 || h === 0) return;
  const canvas = ensureFogCanvas(wrap, w, h, canvasClass);
  const { alpha, blur } = tintOf(density);
  const tint = { alpha, blur: blur * (plainWidth ? w / plainWidth : 1) };
  const paper = paperColor();
  const key = [w, h, tint.alpha, tint.blur, paper].join('|');
  let base = bases.get(wrap);
  if (base?.key !== key) {
    base = { key, canvas: buildFogBase(source, w, h, tint, paper) };
    bases.set(wrap, base);
  }
  paintFog(canvas, base.canvas, regionLayersOfUnit(state, unit ?? Number.NaN), REGION_GRID);
}

/** For fog switched off. */
export function hidePictureFog(wrap: HTMLElement, canvasClass: string): void {
  const canvas = veilOf(wrap, canvasClass);
  if (canvas) canvas.style.display = 'none';
}

const veilOf = (wrap: HTMLElement, canvasClass: string) =>
  wrap.querySelector<HTMLCanvasElement>(`canvas.${canvasClass}`);

export interface FogStroke {
  /** Moves the pointer (viewport px) over a picture; returns whether the fog changed. */
  to(picture: FogPicture, pointer: Point, ratio: number, cover: boolean): boolean;
  /** Ends the stroke: the next circle is joined to none before it. */
  lift(): void;
}

/** The stroke of one pointer over a view's pictures. It never runs from one picture to the next. */
export function createFogStroke(stateNow: () => FogState, densityNow: () => unknown): FogStroke {
  let last: { readonly unit: number; readonly at: Point } | null = null;

  return {
    to(picture, pointer, ratio, cover) {
      const { unit, source } = picture;
      const box = source.getBoundingClientRect();
      if (unit === null || !(box.width > 0 && box.height > 0)) return false;
      const at = {
        x: fraction((pointer.x - box.left) / box.width),
        y: fraction((pointer.y - box.top) / box.height),
      };
      const stamps = stampsAlong(last?.unit === unit ? last.at : null, at, ratio, box);
      if (stamps.length === 0) return false;
      last = { unit, at };

      const state = stateNow();
      const revision = state.revision;
      const canvas = shownVeil(picture);
      const radius = quantizeRegionRadius(ratio);
      let coversFell = false;
      for (const { x, y } of stamps) {
        const centre = { qx: quantizeRegionPoint(x), qy: quantizeRegionPoint(y) };
        if (cover) {
          veilRegion(state, unit, x, y, ratio);
          if (canvas)
            coverInto(
              canvas,
              bases.get(picture.wrap)?.canvas,
              { ...centre, from: 0, to: radius },
              REGION_GRID,
            );
          continue;
        }
        const { added, veilsDropped } = unlockRegion(state, unit, x, y, ratio, aspectOf(box));
        coversFell ||= veilsDropped > 0;
        if (added > 0 && canvas) punchInto(canvas, { ...centre, radius }, REGION_GRID);
      }
      if (coversFell && canvas) paintPicture(state, picture, densityNow());
      return state.revision !== revision;
    },
    lift() {
      last = null;
    },
  };
}

const fraction = (value: number) => Math.min(1, Math.max(0, value));

function shownVeil({ wrap, canvasClass }: FogPicture): HTMLCanvasElement | null {
  const canvas = veilOf(wrap, canvasClass);
  return canvas?.style.display === 'block' ? canvas : null;
}
