// Fog progress as it is stored: rows of whole numbers, a head and then pairs of range starts and ends. The head is
// the key in an unlock row and -(key + 1) in a cover row, so that key 0 can be covered too. The same progress always
// gives the same rows; reading never fails, it skips what it can't understand.
import { isIndex } from './fog-keys.ts';
import { createFogState, type FogState, relock, unlock } from './progress.ts';
import type { RangeList } from './ranges.ts';

export type FogBlob = readonly (readonly number[])[];

/** Unlock rows by ascending key, then cover rows by ascending key. */
export function serializeFog(state: FogState): FogBlob {
  return [...rowsOf(state.lines, (key) => key), ...rowsOf(state.veils, (key) => -(key + 1))];
}

function rowsOf(layer: ReadonlyMap<number, RangeList>, headOf: (key: number) => number): number[][] {
  return [...layer].sort(([a], [b]) => a - b).map(([key, ranges]) => [headOf(key), ...ranges.flat()]);
}

/**
 * Replays the rows as if the reader had made the same sweeps. Covers come after all unlocks: a character that the
 * rows call both ends covered, whatever their order.
 */
export function deserializeFog(blob: unknown): FogState {
  const state = createFogState();
  const rows: readonly unknown[] = Array.isArray(blob) ? blob : [];
  for (const row of rows) replay(row, (head, from, to) => head >= 0 && unlock(state, head, from, to));
  for (const row of rows) replay(row, (head, from, to) => head < 0 && relock(state, -head - 1, from, to));
  state.revision = 0;
  return state;
}

function replay(row: unknown, apply: (head: number, from: number, to: number) => void): void {
  if (!Array.isArray(row) || !Number.isInteger(row[0])) return;
  for (let i = 1; i + 1 < row.length; i += 2) {
    const [from, to] = [row[i], row[i + 1]];
    if (isIndex(from) && Number.isInteger(to) && to > from) apply(row[0], from, to);
  }
}
