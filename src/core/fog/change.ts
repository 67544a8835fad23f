// What a reader has done to the fog of one file since some moment. Laid over any state of that file, such as another
// window has left it, it changes only what the reader has touched: the later stroke counts.
import { deserializeFog, type FogBlob, serializeFog } from './blob.ts';
import type { FogKey } from './fog-keys.ts';
import { createFogState, type FogState, forget, relock, resetFog, unlock } from './progress.ts';
import { NO_RANGES, type RangeList, subtractRange } from './ranges.ts';

export type FogLayers = Pick<FogState, 'lines' | 'veils'>;

export interface FogChange {
  /** Everything was veiled again before the strokes. */
  readonly isReset: boolean;
  /** What was cleared and covered, in the stored form. */
  readonly strokes: FogBlob;
  /** What is neither any more, as rows of a key and its ranges: covers on pictures fall when a stroke comes near. */
  readonly forgotten: FogBlob;
}

export const NO_FOG_LAYERS: FogLayers = createFogState();

/** The layers as they are now. Lists are never changed in place, so only the maps are copied. */
export const fogLayersOf = ({ lines, veils }: FogState): FogLayers => ({
  lines: new Map(lines),
  veils: new Map(veils),
});

export function fogChangeSince(before: FogLayers, now: FogLayers, isReset = false): FogChange {
  const strokes = createFogState();
  const forgotten = createFogState();
  for (const [layer, stroke] of [
    ['lines', unlock],
    ['veils', relock],
  ] as const) {
    for (const [key, ranges] of now[layer]) {
      for (const [from, to] of without(ranges, before[layer].get(key))) stroke(strokes, key, from, to);
    }
    for (const [key, ranges] of before[layer]) {
      if (ranges === now[layer].get(key)) continue;
      const rest = without(without(ranges, now.lines.get(key)), now.veils.get(key));
      for (const [from, to] of rest) unlock(forgotten, key, from, to);
    }
  }
  return { isReset, strokes: serializeFog(strokes), forgotten: serializeFog(forgotten) };
}

export function applyFogChange(state: FogState, { isReset, strokes, forgotten }: FogChange): void {
  if (isReset) resetFog(state);
  const { lines, veils } = deserializeFog(strokes);
  for (const [key, from, to] of rangesOf(lines)) unlock(state, key, from, to);
  for (const [key, from, to] of rangesOf(veils)) relock(state, key, from, to);
  for (const [key, from, to] of rangesOf(deserializeFog(forgotten).lines)) forget(state, key, from, to);
}

/** For progress in the stored form. Rows of other keys stay as they are: there may be very many. */
export function changedFog(blob: unknown, change: FogChange): FogBlob {
  const rows: FogBlob = Array.isArray(blob) && !change.isReset ? blob.filter(Array.isArray) : [];
  const touched = new Set([...change.strokes, ...change.forgotten].map(keyOf));
  const state = deserializeFog(rows.filter((row) => touched.has(keyOf(row))));
  applyFogChange(state, change);
  const others = rows.filter((row) => !touched.has(keyOf(row)));
  return [...others, ...serializeFog(state)].sort((a, b) => isCover(a) - isCover(b) || keyOf(a) - keyOf(b));
}

const keyOf = ([head = 0]: FogBlob[number]): FogKey => (head < 0 ? -head - 1 : head);

const isCover = ([head = 0]: FogBlob[number]): number => Number(head < 0);

function without(ranges: RangeList, others: RangeList = NO_RANGES): RangeList {
  if (ranges === others) return NO_RANGES;
  return others.reduce((rest, [from, to]) => subtractRange(rest, from, to), ranges);
}

function* rangesOf(layer: FogLayers['lines']): Generator<readonly [key: FogKey, from: number, to: number]> {
  for (const [key, ranges] of layer) for (const [from, to] of ranges) yield [key, from, to];
}
