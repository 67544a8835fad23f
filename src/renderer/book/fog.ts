/**
 * Fog over a book. Paragraphs are veiled and clear for good where the pointer passes; pictures clear in circles. Progress is
 * kept for characters of the book, so no change of the look touches it, and it is saved a moment after each change.
 */

import type { KoviReader } from '../../bridge/api.ts';
import type { ParagraphPlace } from '../../core/book/document.ts';
import { encodeParagraphAnchor } from '../../core/fog/fog-keys.ts';
import { unlockedOf, veiledOf } from '../../core/fog/progress.ts';
import { radiusEmOf, radiusPxOf, regionRadiusRatioOf } from '../../core/fog/radius.ts';
import { NO_RANGES, type RangeList } from '../../core/fog/ranges.ts';
import { fogSegments } from '../../core/fog/segments.ts';
import { touchText } from '../../core/fog/touch.ts';
import { grainOf } from '../../core/fog/units.ts';
import type { OptionSet } from '../../core/view/display-options.ts';
import { bindFogGestures, type Point } from '../fog/gestures.ts';
import { motionCharRanges, visibleArea } from '../fog/hit.ts';
import { createFogPath, leavePointOf } from '../fog/path.ts';
import { createFogProgress, type FogProgress } from '../fog/progress.ts';
import { createFogStroke, type FogPicture, hidePictureFog, paintPicture } from '../fog/region-veil.ts';
import { hideFogRing, showFogRing } from '../fog/ring.ts';
import { appendFogged } from '../fog/text-veil.ts';
import { placeOf } from './places.ts';

/** What fog needs of the reader it lies over. */
export interface FoggedReader {
  /** Takes the pointer. */
  readonly viewport: HTMLElement;
  readonly options: OptionSet;
  readonly fontSize: number;
  /** In reading order. */
  paragraphsOnScreen(): readonly HTMLElement[];
  /** Gives them their text anew. */
  repaint(paragraphs: readonly HTMLElement[]): void;
  setOptions(patch: OptionSet): unknown;
}

export interface BookFog {
  readonly isOn: boolean;
  readonly progress: FogProgress;
  textOf(text: string, place: ParagraphPlace): DocumentFragment;
  /** After its picture came, its size or the paper changed. */
  paintFigure(image: HTMLImageElement): void;
  /** Clears a stretch, widened to the grain. False when it was clear already. */
  reveal(paragraph: HTMLElement, from: number, to: number): boolean;
  /** Another book, or other options: gestures end, and the pointer shows as it should. */
  reset(): void;
  /** A click that ended the sizing of the circle means nothing else. */
  takesClick(): boolean;
  onRadius(listener: (value: string) => void): void;
}

const VEIL = 'fig-fog';
/** A release that ends the sizing is followed by a click at once. */
const CLICK_DELAY_MS = 400;

export function createBookFog(reader: FoggedReader, store: KoviReader['project']): BookFog {
  const { viewport } = reader;
  const progress = createFogProgress(store);
  const canHover = !matchMedia('(hover: none)').matches;
  const stroke = createFogStroke(
    () => progress.state,
    () => reader.options.fogDensity,
  );
  /** The picture under the pointer. */
  let pictured: HTMLImageElement | null = null;
  let sizedAt = Number.NEGATIVE_INFINITY;
  let radiusListener: (value: string) => void = () => {};

  const isOn = () => reader.options.fog === 'on';

  function touch(
    paragraphs: Iterable<HTMLElement>,
    rangesOf: (paragraph: HTMLElement) => RangeList,
    cover: boolean,
  ): void {
    const grain = grainOf(reader.options.fogGrain);
    const { revision } = progress.state;
    const touched: HTMLElement[] = [];
    for (const paragraph of paragraphs) {
      const key = keyOf(placeOf(paragraph));
      const ranges = key === null ? NO_RANGES : rangesOf(paragraph);
      if (key === null || ranges.length === 0) continue;
      touchText(progress.state, key, paragraph.textContent, ranges, grain, cover);
      touched.push(paragraph);
    }
    if (progress.state.revision === revision) return;
    progress.changed();
    reader.repaint(touched);
  }

  const path = createFogPath((from, to, cover) => {
    const motion = { x0: from.x, y0: from.y, x1: to.x, y1: to.y, r: radiusPx() };
    const area = visibleArea(viewport);
    touch(reader.paragraphsOnScreen(), (paragraph) => motionCharRanges(paragraph, motion, area), cover);
  });

  function strokeFigure(image: HTMLImageElement, at: Point, cover: boolean): void {
    const ratio = regionRadiusRatioOf(gestures.radiusEm());
    if (stroke.to(pictureOf(image), at, ratio, cover)) progress.changed();
  }

  const gestures = bindFogGestures({
    area: [viewport],
    fogOn: isOn,
    optionEm: () => radiusEmOf(reader.options.fogRadius),
    onCover(covering) {
      showPointer();
      if (!covering || !path.at) return;
      stroke.lift();
      if (pictured) strokeFigure(pictured, path.at, true);
      else path.rest(true);
    },
    onPreview: showPointer,
    onRadius(value) {
      sizedAt = performance.now();
      reader.setOptions({ fogRadius: value });
      radiusListener(value);
      if (!pictured) path.rest(false);
    },
  });

  const radiusPx = () =>
    pictured
      ? regionRadiusRatioOf(gestures.radiusEm()) * pictured.clientWidth
      : radiusPxOf(gestures.radiusEm(), reader.fontSize);

  function showPointer(): void {
    const at = isOn() ? path.at : null;
    viewport.classList.toggle('ringed', at !== null);
    if (at) showFogRing(at.x, at.y, radiusPx(), { cover: gestures.covering });
    else hideFogRing();
  }

  function move(event: PointerEvent): void {
    if (!isOn()) return;
    const mode = gestures.modeOf(event);
    const at = { x: event.clientX, y: event.clientY };
    const { target } = event;
    const image = target instanceof HTMLImageElement && target.matches('.fig-image') ? target : null;
    if (image !== pictured) stroke.lift();
    pictured = image;
    // Over a picture the way counts for no text: the path only learns where the pointer is.
    path.move(at, image ? 'held' : mode);
    if (image && mode !== 'held') strokeFigure(image, at, mode === 'cover');
    showPointer();
  }

  viewport.addEventListener('pointermove', move, { passive: true });
  viewport.addEventListener(
    'pointerdown',
    (event) => {
      // A finger doesn't hover: it clears where it taps.
      if (event.button === 0 && !canHover) move(event);
    },
    { passive: true },
  );
  viewport.addEventListener(
    'pointerleave',
    (event) => {
      if (!isOn()) return;
      const end = pictured ? null : leavePointOf(event, viewport.getBoundingClientRect());
      path.leave(end, gestures.modeOf(event));
      stroke.lift();
      pictured = null;
      gestures.endCover();
      showPointer();
    },
    { passive: true },
  );

  return {
    progress,
    get isOn() {
      return isOn();
    },
    textOf(text, place) {
      const key = keyOf(place);
      const [clear, covered] =
        key === null
          ? [NO_RANGES, NO_RANGES]
          : [unlockedOf(progress.state, key), veiledOf(progress.state, key)];
      const content = document.createDocumentFragment();
      appendFogged(content, text, fogSegments(text, clear, covered));
      return content;
    },
    paintFigure(image) {
      // One within the text is veiled with it.
      if (!image.matches('.fig-image')) return;
      if (isOn()) paintPicture(progress.state, pictureOf(image), reader.options.fogDensity);
      else hidePictureFog(image.parentElement!, VEIL);
    },
    reveal(paragraph, from, to) {
      const before = progress.state.unlockedChars;
      touch([paragraph], () => [[from, to]], false);
      return progress.state.unlockedChars > before;
    },
    reset() {
      path.forget();
      stroke.lift();
      gestures.cancel();
      pictured = null;
      showPointer();
    },
    takesClick() {
      const isRecent = performance.now() - sizedAt < CLICK_DELAY_MS;
      sizedAt = Number.NEGATIVE_INFINITY;
      return isRecent;
    },
    onRadius(listener) {
      radiusListener = listener;
    },
  };
}

const keyOf = ({ chapter, paragraph }: ParagraphPlace) => encodeParagraphAnchor(chapter, paragraph);

function pictureOf(source: HTMLImageElement): FogPicture {
  const paragraph = source.closest<HTMLElement>('p')!;
  return {
    unit: keyOf(placeOf(paragraph)),
    wrap: source.parentElement!,
    canvasClass: VEIL,
    source,
  };
}
