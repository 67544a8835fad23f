// The fog progress of one file: which characters of each line, paragraph or picture circle the reader has unlocked,
// and which were covered again. No character is both. A key's list is replaced exactly when its contents change, so
// whoever kept the earlier list tells by identity whether to repaint.
import { type FogKey, REGION_KEY_BASE } from './fog-keys.ts';
import { lengthOf, mergeRange, NO_RANGES, type RangeList, subtractRange } from './ranges.ts';

export interface FogState {
  /** Unlocked ranges; a key without any is absent. */
  readonly lines: Map<FogKey, RangeList>;
  /** Ranges covered again; a key without any is absent. */
  readonly veils: Map<FogKey, RangeList>;
  /** Characters of text unlocked. Radius steps of picture circles are no characters and don't count. */
  unlockedChars: number;
  /**
   * Changes since this state was made or read. Tells whether there is something to save: a cover over text that
   * was never unlocked changes the progress and leaves every count alone.
   */
  revision: number;
}

export function createFogState(): FogState {
  return { lines: new Map(), veils: new Map(), unlockedChars: 0, revision: 0 };
}

/** The key's own list, not a copy. */
export const unlockedOf = (state: FogState, key: FogKey): RangeList => state.lines.get(key) ?? NO_RANGES;

/** The key's own list, not a copy. */
export const veiledOf = (state: FogState, key: FogKey): RangeList => state.veils.get(key) ?? NO_RANGES;

/** Clears [from, to) for good; returns how many characters were not clear before. */
export function unlock(state: FogState, key: FogKey, from: number, to: number): number {
  const before = unlockedOf(state, key);
  const { ranges, added } = mergeRange(before, from, to);
  const covered = veiledOf(state, key);
  const stillCovered = subtractRange(covered, from, to);
  if (stillCovered !== covered) install(state, state.veils, key, stillCovered);
  if (added === 0 && ranges.length === before.length) return 0;
  install(state, state.lines, key, ranges);
  countChars(state, key, added);
  return added;
}

/**
 * Puts the fog back on [from, to); returns how many clear characters that took away. The cover is recorded even
 * where nothing was clear: covered text shows no preview.
 */
export function relock(state: FogState, key: FogKey, from: number, to: number): number {
  if (!(to > from)) return 0;
  const before = unlockedOf(state, key);
  const after = subtractRange(before, from, to);
  const removed = lengthOf(before) - lengthOf(after);
  if (after !== before) install(state, state.lines, key, after);
  countChars(state, key, -removed);
  const { ranges, added } = mergeRange(veiledOf(state, key), from, to);
  if (added > 0) install(state, state.veils, key, ranges);
  return removed;
}

/** Forgets the cover of a key without unlocking anything. */
export function dropVeil(state: FogState, key: FogKey): void {
  if (state.veils.has(key)) install(state, state.veils, key, NO_RANGES);
}

/** Puts the fog back on [from, to) as if nobody had touched it. */
export function forget(state: FogState, key: FogKey, from: number, to: number): void {
  relock(state, key, from, to);
  install(state, state.veils, key, subtractRange(veiledOf(state, key), from, to));
}

export function resetFog(state: FogState): void {
  if (state.lines.size > 0 || state.veils.size > 0) state.revision++;
  state.lines.clear();
  state.veils.clear();
  state.unlockedChars = 0;
}

function install(state: FogState, layer: Map<FogKey, RangeList>, key: FogKey, ranges: RangeList): void {
  if (ranges.length > 0) layer.set(key, ranges);
  else layer.delete(key);
  state.revision++;
}

function countChars(state: FogState, key: FogKey, change: number): void {
  if (key < REGION_KEY_BASE) state.unlockedChars += change;
}
