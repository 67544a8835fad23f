// What one pointer step does to one line or paragraph once its touched characters are known.
import type { FogKey } from './fog-keys.ts';
import { type FogState, relock, unlock } from './progress.ts';
import type { CharRange } from './ranges.ts';
import { expandToUnits, type Grain } from './units.ts';

/**
 * Clears the touched ranges, or covers them again, each widened to whole units of the grain. Returns the change in
 * clear characters, negative when covering. A cover may change the picture and return 0: compare revisions.
 */
export function touchText(
  state: FogState,
  key: FogKey,
  text: string,
  touched: readonly CharRange[],
  grain: Grain,
  cover = false,
): number {
  let change = 0;
  for (const [from, to] of touched) {
    for (const [start, end] of expandToUnits(text, grain, from, to)) {
      change += cover ? -relock(state, key, start, end) : unlock(state, key, start, end);
    }
  }
  return change;
}
