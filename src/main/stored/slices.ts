/** Long work in the main process is done in slices, so that no request of any window waits for its end. */

import { setImmediate as nextTurn } from 'node:timers/promises';

const SLICE_MS = 8;

/** Called between the pieces of one work: lets other requests run once a slice of time is over. */
export function turns(): () => Promise<void> {
  let sliceEnd = performance.now() + SLICE_MS;
  return async () => {
    if (performance.now() < sliceEnd) return;
    await nextTurn();
    sliceEnd = performance.now() + SLICE_MS;
  };
}
