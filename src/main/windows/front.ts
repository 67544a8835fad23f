/** Brings a window to the front and sees to it that it stays there. */
import type { AppWindow } from '../../platform/types.ts';

/**
 * After the first time: a system may take the focus away again when the launch that asked for the window ends, a few
 * hundred milliseconds later.
 */
const RETRIES_MS = [400, 900, 1500];

/** Waits for the window's first frame. Never takes the focus from another window of ours. */
export async function bringWindowToFront(window: AppWindow, all: () => readonly AppWindow[]): Promise<void> {
  await window.firstFrame;
  void window.focus();
  for (const delay of RETRIES_MS) {
    setTimeout(() => {
      const isWanted = !window.closed && window.state !== 'minimized';
      if (isWanted && !all().some(({ focused }) => focused)) void window.focus();
    }, delay).unref();
  }
}
