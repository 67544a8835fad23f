/**
 * Fog over the text view: rows are veiled, and text clears for good where the pointer passes; on devices without a
 * hovering pointer, whatever scrolls above the reading line. Only lines of the file are fogged: formatted JSON and
 * rendered Markdown stand clear, and the pointer over them is the usual one.
 */

import { type FogBlob, serializeFog } from '../../../core/fog/blob.ts';
import { unlock } from '../../../core/fog/progress.ts';
import { radiusEmOf, radiusPxOf } from '../../../core/fog/radius.ts';
import { touchText } from '../../../core/fog/touch.ts';
import { grainOf } from '../../../core/fog/units.ts';
import { bindFogGestures, type Point } from '../../fog/gestures.ts';
import { createFogPath, leavePointOf } from '../../fog/path.ts';
import { createFogProgress, type FogStore } from '../../fog/progress.ts';
import { hideFogRing, showFogRing } from '../../fog/ring.ts';
import type { FogPart } from '../seams.ts';
import type { TextView } from '../text-view.ts';
import { createFoggedRuns } from './runs.ts';

/** Where the eyes of a reader who only scrolls are taken to be, as a share of the viewport's height. */
const READING_LINE = 0.62;

export interface TextFog extends FogPart {
  /** Brings back what is stored for the open file. Nothing is saved for it before. */
  restoreFog(): Promise<void>;
  /** Saves at once what would be saved in a moment: the window closes, or shows something else. */
  flushFog(): void;
  /** The file was rewritten, and its stored progress moved with the lines: what is shown here must not overwrite it. */
  abandonFog(): void;
  exportFog(): FogBlob;
  importFog(blob: unknown): void;
  readonly fogUnlockedChars: number;
  /** Veils everything again, in the store as well. */
  resetFog(): void;
  /** One listener, for a radius chosen with the wheel. The view's own option has it already. */
  onFogRadiusChange(listener: (value: string) => void): void;
}

export function createTextFog(view: Pick<TextView, 'surface' | 'setOptions'>, store: FogStore): TextFog {
  const { surface } = view;
  const { host, look, parts } = surface;
  const progress = createFogProgress(store);
  const runs = createFoggedRuns(surface, progress);
  let canHover = !matchMedia('(hover: none)').matches;
  let radiusListener: (value: string) => void = () => {};
  let scrollFrame = 0;

  const isOn = () => look.options.fog === 'on' && !surface.rows.formatted && !parts.markdown?.active;

  // Clearing and covering

  const path = createFogPath((from, to, cover) => {
    const motion = { x0: from.x, y0: from.y, x1: to.x, y1: to.y, r: radiusPx() };
    const grain = grainOf(look.options.fogGrain);
    change(() => {
      for (const { run, ranges } of runs.touched(motion)) {
        touchText(progress.state, run.line, run.text, ranges, grain, cover);
      }
    });
  });

  /** Whether anything has changed is told by the revision: a cover over veiled text changes no count. */
  function change(touch: () => void): void {
    const { revision } = progress.state;
    touch();
    if (progress.state.revision === revision) return;
    progress.changed();
    runs.refresh();
  }

  function clearAboveReadingLine(): void {
    scrollFrame = 0;
    if (!isOn()) return;
    const readingLine = host.getBoundingClientRect().top + READING_LINE * host.clientHeight;
    const passed = runs.all().filter(({ element }) => element.getBoundingClientRect().top <= readingLine);
    change(() => {
      for (const { line, from, to } of passed) unlock(progress.state, line, from, to);
    });
  }

  // The pointer

  const gestures = bindFogGestures({
    area: [host],
    fogOn: isOn,
    optionEm: () => radiusEmOf(look.options.fogRadius),
    onCover(covering) {
      showPointer();
      if (covering) path.rest(true);
    },
    onPreview: showPointer,
    onRadius(value) {
      view.setOptions({ fogRadius: value });
      radiusListener(value);
      path.rest(false);
    },
  });

  function radiusPx(): number {
    return radiusPxOf(gestures.radiusEm(), look.metrics.fontSize);
  }

  /** The ring takes the cursor's place, but only once the pointer has moved: before, nobody knows where it is. */
  function showPointer(): void {
    const at = isOn() ? path.at : null;
    host.style.cursor = at ? 'none' : '';
    if (at) showFogRing(at.x, at.y, radiusPx(), { cover: gestures.covering });
    else hideFogRing();
  }

  function forgetPointer(): void {
    path.forget();
    gestures.cancel();
    showPointer();
  }

  const listening = new AbortController();
  const passive = { signal: listening.signal, passive: true };
  host.addEventListener(
    'pointermove',
    (event) => {
      // The system doesn't always know of the mouse: over a remote screen, or when it was plugged in later. The browser, in
      // turn, tells of a mouse at rest where there is none.
      const hasMoved = event.movementX !== 0 || event.movementY !== 0;
      if (event.pointerType === 'mouse' && hasMoved) canHover = true;
      if (isOn()) {
        path.move(pointOf(event), gestures.modeOf(event));
        showPointer();
      } else if (path.at) forgetPointer();
    },
    passive,
  );
  // A drag of the scroll bar sends no moves: after it, the pointer comes in anew.
  host.addEventListener(
    'pointerdown',
    ({ target, offsetX, offsetY }) => {
      if (target === host && (offsetX >= host.clientWidth || offsetY >= host.clientHeight)) forgetPointer();
    },
    passive,
  );
  host.addEventListener(
    'pointerleave',
    (event) => {
      path.leave(leavePointOf(event, host.getBoundingClientRect()), gestures.modeOf(event));
      gestures.endCover();
      showPointer();
    },
    passive,
  );

  return {
    draw: (element, run, line, clear) => runs.draw({ ...run, element, line, clear }),
    reset() {
      progress.open(surface.file.path);
      forgetPointer();
    },
    optionsChanged() {
      if (isOn()) showPointer();
      else forgetPointer();
    },
    scrolled() {
      if (!canHover && isOn()) scrollFrame ||= requestAnimationFrame(clearAboveReadingLine);
    },
    dispose() {
      listening.abort();
      cancelAnimationFrame(scrollFrame);
      progress.flush();
      forgetPointer();
      gestures.dispose();
    },

    async restoreFog() {
      if (await progress.restore()) runs.refresh();
    },
    flushFog: progress.flush,
    abandonFog: progress.abandon,
    get fogUnlockedChars() {
      return progress.state.unlockedChars;
    },
    exportFog: () => serializeFog(progress.state),
    importFog(blob) {
      progress.replace(blob);
      runs.refresh();
    },
    resetFog() {
      progress.clear();
      runs.refresh();
    },
    revealAt(line, from = 0, to = from + 1) {
      const { rows } = surface;
      const text = rows.textOf(rows.rowOf(line));
      if (!text) return false;
      const before = progress.state.unlockedChars;
      const match = [from, Math.max(to, from + 1)] as const;
      change(() => touchText(progress.state, line, text, [match], grainOf(look.options.fogGrain)));
      return progress.state.unlockedChars > before;
    },
    onFogRadiusChange(listener) {
      radiusListener = listener;
    },
  };
}

const pointOf = ({ clientX, clientY }: MouseEvent): Point => ({ x: clientX, y: clientY });
