// Binds the fog's two press gestures to a host: the right button held covers, the left button with the wheel sizes
// the circle. Every fog host follows this one protocol; what a host draws and stores stays its own.
import { radiusValueOf } from '../../core/fog/radius.ts';
import { createFogCoverGesture, type FogCoverGesture } from './cover.ts';
import { createFogSizeGesture } from './size.ts';

export interface Point {
  readonly x: number;
  readonly y: number;
}

export interface FogGestureHost {
  /** The elements that take the pointer: the host, and whatever lies over its text. */
  readonly area: readonly HTMLElement[];
  readonly fogOn: () => boolean;
  /** The radius in em that the host's option stands for. */
  readonly optionEm: () => number;
  /** Cover mode began or ended; `press` is where the right button went down, in viewport px. */
  readonly onCover: (covering: boolean, press: Point) => void;
  /** The radius shown has changed: redraw the ring. */
  readonly onPreview: () => void;
  /** A radius was chosen, as a value of the option `fogRadius`. */
  readonly onRadius: (value: string) => void;
}

/** What a pointer move does: clear, cover, or neither while a right press may still become a click. */
export type FogMode = 'reveal' | 'cover' | 'held';

export interface FogGestures {
  readonly covering: boolean;
  /** The radius in em that counts now: the preview while the wheel sizes it, else the option's. */
  radiusEm(): number;
  /** To be asked with every pointer move over the host. */
  modeOf(move: PointerEvent): FogMode;
  /** Keeps a radius being previewed, as the release of the button would. */
  commitRadius(): void;
  /** Ends covering, for a pointer that left. */
  endCover(): void;
  /** Drops both gestures: another file, or fog switched off. */
  cancel(): void;
  dispose(): void;
}

const RIGHT_BUTTON_HELD = 2;

export function bindFogGestures(host: FogGestureHost): FogGestures {
  let press: Point = { x: 0, y: 0 };
  const size = createFogSizeGesture();
  const cover = createFogCoverGesture({
    onChange(covering) {
      if (covering) menu.covering();
      host.onCover(covering, press);
    },
  });
  const menu = createMenuGate(cover, host.fogOn);

  function commitRadius(): void {
    if (!size.armed) return;
    const em = size.end();
    if (em === null) host.onPreview();
    else host.onRadius(radiusValueOf(em));
  }

  function releaseCover(): void {
    cover.end();
    menu.released();
  }

  function interrupt(): void {
    cover.end();
    commitRadius();
  }

  /** True when the wheel belongs to the fog; the host then neither scrolls nor turns a page. */
  function handleWheel(event: WheelEvent): boolean {
    if (!host.fogOn()) return false;
    if (cover.armed) return true;
    if (!size.armed) return false;
    size.wheel(event.deltaY, event.deltaMode);
    host.onPreview();
    return true;
  }

  const listening = new AbortController();
  const { signal } = listening;
  for (const element of host.area) {
    element.addEventListener(
      'pointerdown',
      (event) => {
        if (!host.fogOn()) return;
        if (event.button === 2) {
          press = { x: event.clientX, y: event.clientY };
          menu.pressed();
          cover.begin();
        } else if (event.button === 0 && event.pointerType !== 'touch' && !cover.covering) {
          size.begin(host.optionEm());
        }
      },
      { signal, passive: true },
    );
    element.addEventListener(
      'wheel',
      (event) => {
        if (!handleWheel(event)) return;
        event.preventDefault();
        event.stopPropagation();
      },
      { signal, passive: false },
    );
    element.addEventListener('contextmenu', menu.onMenu, { signal, capture: true });
  }
  // The pointer is up when its last button is: a second button pressed meanwhile sends no event of its own.
  window.addEventListener(
    'pointerup',
    () => {
      releaseCover();
      commitRadius();
    },
    { signal, passive: true },
  );
  window.addEventListener('pointercancel', interrupt, { signal, passive: true });
  window.addEventListener('blur', interrupt, { signal });

  return {
    get covering() {
      return cover.covering;
    },
    radiusEm: () => (size.engaged ? size.em : host.optionEm()),
    modeOf(move) {
      if (cover.armed && !(move.buttons & RIGHT_BUTTON_HELD)) releaseCover();
      if (!cover.armed) return 'reveal';
      return cover.progress() ? 'cover' : 'held';
    },
    commitRadius,
    endCover: cover.end,
    cancel() {
      cover.end();
      size.cancel();
    },
    dispose() {
      listening.abort();
      cover.end();
      size.cancel();
    },
  };
}

/**
 * Keeps right clicks and covering apart. Linux and macOS ask for the context menu at the press, before anyone knows
 * whether the press will cover: the request is held back, and made again after the release if it did not. Windows
 * asks after the release, when covering has ended: the request is dropped if this press covered.
 */
function createMenuGate(cover: FogCoverGesture, fogOn: () => boolean) {
  let heldBack: MouseEvent | null = null;
  let hasCovered = false;
  return {
    pressed(): void {
      heldBack = null;
      hasCovered = false;
    },
    covering(): void {
      hasCovered = true;
    },
    released(): void {
      const request = heldBack;
      if (!request) return;
      const wanted = !hasCovered;
      heldBack = null;
      hasCovered = false;
      if (wanted) request.target?.dispatchEvent(new MouseEvent(request.type, request));
    },
    onMenu(event: MouseEvent): void {
      if (!fogOn() || !(cover.armed || hasCovered)) return;
      if (cover.armed) heldBack = event;
      else hasCovered = false;
      event.preventDefault();
      event.stopImmediatePropagation();
    },
  };
}
