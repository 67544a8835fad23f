/**
 * Where a window stays on a desktop that places it, fits it into its screen and puts a frame around it. Whatever we set
 * there may undo that, so we set as little as can be.
 */
import type { Bounds, Step } from '../types.ts';
import { roomOf } from './screens.ts';

/** The window from which another one came, and how far apart they are to be. */
export interface Beside extends Step {
  readonly parent: Bounds;
}

/** Left free beside and below a window for the edges of its frame, which only the desktop knows. */
const FRAME_EDGE = 8;

/** The window as the desktop has put it, but for a step from the one it came from. */
export function settledPlace(window: Bounds, beside: Beside | null, rooms: readonly Bounds[]): Bounds {
  const whole = endOnScreen(window, rooms);
  return beside ? stepFrom(beside, whole, rooms) : whole;
}

/** Some desktops leave a window as high as it wants to be, however low the screen is. */
function endOnScreen(window: Bounds, rooms: readonly Bounds[]): Bounds {
  const room = roomOf(window, rooms);
  if (!room) return window;
  const { right, bottom } = endsOf(room);
  const { left, top, width, height } = window;
  return {
    left,
    top,
    width: left + width > right ? right - FRAME_EDGE - left : width,
    height: top + height > bottom ? bottom - FRAME_EDGE - top : height,
  };
}

/** Right and down, as far as there is room. A window that would cover the other one or not be whole doesn't move. */
function stepFrom({ parent, dx, dy }: Beside, window: Bounds, rooms: readonly Bounds[]): Bounds {
  const room = roomOf(parent, rooms);
  if (!room) return window;
  const { right, bottom } = endsOf(room);
  const moved = {
    ...window,
    left: away(parent.left, dx, window.left, right - window.width),
    top: away(parent.top, dy, window.top, bottom - window.height),
  };
  const isWhole = roomOf(moved, [room]) && endsOf(moved).right <= right && endsOf(moved).bottom <= bottom;
  const covers = moved.left === parent.left && moved.top === parent.top;
  return isWhole && !covers ? moved : window;
}

/** Where one of the two windows lies, there is room for the title bar above and the edge on the left. */
const away = (parent: number, step: number, own: number, last: number): number =>
  Math.max(Math.min(parent, own), Math.min(parent + step, last - FRAME_EDGE));

const endsOf = ({ left, top, width, height }: Bounds) => ({ right: left + width, bottom: top + height });
