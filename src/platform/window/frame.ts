/**
 * Place, size and state of one window on the screen. The browser tells of no change of state: `refresh` asks, when
 * the page notices that something about its window is different.
 */
import { setTimeout as sleep } from 'node:timers/promises';
import { isDeepStrictEqual } from 'node:util';
import type { Session } from '../browser/connection.ts';
import type { TargetId } from '../browser/protocol.ts';
import type { Bounds, WindowState } from '../types.ts';
import { fitOnScreen, roomOnScreens } from './screens.ts';
import { type Beside, settledPlace } from './settled-place.ts';

export interface Frame {
  readonly state: WindowState;
  refresh(): Promise<void>;
  setState(state: WindowState): Promise<void>;
  bounds(): Promise<Bounds>;
  /** Puts the window where it first shows, as far as its screen has room. */
  open(wish: Partial<Bounds>): Promise<void>;
  /** Leaves the window where the desktop has put it, but for a step from the one it came from. */
  settle(beside: Beside | null): Promise<void>;
}

const LONGEST_CONFIRMATION_MS = 500;

export async function findFrame(
  browser: Session,
  targetId: TargetId,
  onStateChange: (state: WindowState) => void,
): Promise<Frame> {
  const [{ windowId, bounds: first }, rooms] = await Promise.all([
    browser.call('Browser.getWindowForTarget', { targetId }),
    roomOnScreens(browser),
  ]);
  let state: WindowState = first.windowState ?? 'normal';
  let told = state;
  let changing = 0;

  const set = (bounds: Partial<Bounds> | { windowState: WindowState }) =>
    browser.call('Browser.setWindowBounds', { windowId, bounds });

  async function read(): Promise<Bounds> {
    const { bounds } = await browser.call('Browser.getWindowBounds', { windowId });
    const { left = 0, top = 0, width = 0, height = 0, windowState = 'normal' } = bounds;
    state = windowState;
    tell();
    return { left, top, width, height };
  }

  /** Says nothing of the states on the way to the one that was asked for. */
  function tell(): void {
    if (changing > 0 || state === told) return;
    told = state;
    onStateChange(state);
  }

  async function reach(wanted: WindowState): Promise<void> {
    if (state === wanted) return;
    await set({ windowState: wanted });
    const until = Date.now() + LONGEST_CONFIRMATION_MS;
    for (await read(); state !== wanted && Date.now() < until; await read()) await sleep(15);
  }

  return {
    get state() {
      return state;
    },
    async refresh() {
      await read();
    },
    async setState(wanted) {
      changing++;
      try {
        await read();
        // The browser takes no other way between two states that are not the normal one.
        if (wanted !== state) await reach('normal');
        await reach(wanted);
      } finally {
        changing--;
        tell();
      }
    },
    bounds: read,
    async open(wish) {
      const { left = 0, top = 0, width = 0, height = 0 } = { ...first, ...wish };
      const place = fitOnScreen({ left, top, width, height }, rooms);
      // Whatever is not set, the desktop chooses.
      await set({
        ...((place.left !== first.left || place.top !== first.top) && { left: place.left, top: place.top }),
        width: place.width,
        height: place.height,
      });
    },
    async settle(beside) {
      const now = await read();
      // Whatever is set, a window that the desktop has maximised would shrink.
      if (state !== 'normal') return;
      const place = settledPlace(now, beside, rooms);
      if (!isDeepStrictEqual(place, now)) await set(place);
    },
  };
}
