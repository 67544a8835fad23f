// The pointer's path over fogged text. However many moves a frame brings, one step settles them: from the earliest
// point not yet settled to the last. Points are viewport px, so a page that scrolls under a resting pointer draws no
// line; nor does entering the view, or a right press that may still become a click.
import type { FogMode, Point } from './gestures.ts';

export interface FogPath {
  /** Where the pointer is; null while it is not over the view. */
  readonly at: Point | null;
  move(to: Point, mode: FogMode): void;
  /** Settles a circle where the pointer rests: covering has begun, or the radius has changed. */
  rest(cover: boolean): void;
  /** Settles at once what is left, up to `end` when it is known: a frame comes too late for a stroke out of the view. */
  leave(end: Point | null, mode: FogMode): void;
  /** Forgets the pointer without settling anything: another file, or fog switched off. */
  forget(): void;
}

interface Stretch {
  readonly from: Point;
  readonly to: Point;
  readonly cover: boolean;
}

export function createFogPath(settle: (from: Point, to: Point, cover: boolean) => void): FogPath {
  let at: Point | null = null;
  let pending: Stretch | null = null;
  let frameAsked = false;

  function flush(): void {
    const stretch = pending;
    pending = null;
    if (stretch) settle(stretch.from, stretch.to, stretch.cover);
  }

  function append(from: Point, to: Point, cover: boolean): void {
    // Clearing and covering, or what lay on two sides of a held press, are strokes of their own.
    if (pending && (pending.cover !== cover || pending.to !== from)) flush();
    pending = { from: pending?.from ?? from, to, cover };
    if (frameAsked) return;
    frameAsked = true;
    requestAnimationFrame(() => {
      frameAsked = false;
      flush();
    });
  }

  function move(to: Point, mode: FogMode): void {
    const from = at ?? to;
    at = to;
    if (mode !== 'held') append(from, to, mode === 'cover');
  }

  function forget(): void {
    at = pending = null;
  }

  return {
    get at() {
      return at;
    },
    move,
    rest(cover) {
      flush();
      if (at) append(at, at, cover);
    },
    leave(end, mode) {
      if (at && end) move(end, mode);
      flush();
      forget();
    },
    forget,
  };
}

/** Where a leaving pointer crossed the edge of `area`; null when the event names no place (it then says 0, 0). */
export function leavePointOf(event: MouseEvent, area: DOMRectReadOnly): Point | null {
  if (event.clientX === 0 && event.clientY === 0) return null;
  return {
    x: Math.min(Math.max(event.clientX, area.left), area.right),
    y: Math.min(Math.max(event.clientY, area.top), area.bottom),
  };
}
