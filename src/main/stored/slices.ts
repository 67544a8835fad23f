/** Long work in the main process is done in slices, so that no request of any window waits for its end. */

import { setImmediate as nextTurn } from 'node:timers/promises';

const SLICE_MS = 8;

/**
 * Lets other requests run. What goes on after an answer from the disk finds its first turn still before them, and only the
 * second one behind them.
 */
export async function otherRequests(): Promise<void> {
  await nextTurn();
  await nextTurn();
}

/** Called between the pieces of one work: lets other requests run once a slice of time is over. */
export function turns(): () => Promise<void> {
  let sliceEnd = performance.now() + SLICE_MS;
  return async () => {
    if (performance.now() < sliceEnd) return;
    await otherRequests();
    sliceEnd = performance.now() + SLICE_MS;
  };
}
