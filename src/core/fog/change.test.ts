/*
 * Checks that a recorded fog change, laid over stored progress, has the effect of the strokes
 * themselves. The first test compares both ways on random strokes, with and without a reset. The
 * second applies a change to a state that another window has altered, where only the touched keys
 * may differ.
 */
import { expect, it } from 'vitest';
import { deserializeFog, type FogBlob, serializeFog } from './blob.ts';
import { applyFogChange, changedFog, fogChangeSince, fogLayersOf } from './change.ts';
import { encodeRegionAnchor } from './fog-keys.ts';
import { dropVeil, type FogState, relock, resetFog, unlock } from './progress.ts';

it('leads from any state to the one that the strokes have made', () => {
  let seed = 7;
  // The product stays far below 2 ** 53, so the sequence is exact and the same on each run.
  const roll = (limit: number) => (seed = (seed * 48_271) % 2_147_483_647) % limit;
  const strokeOn = (state: FogState) => {
    // Four keys and short ranges make strokes overlap often; a length of 0 gives an empty stroke.
    const [key, from] = [roll(4), roll(30)];
    const stroke = [unlock, relock][roll(2)]!;
    if (roll(12) === 0) dropVeil(state, key);
    else stroke(state, key, from, from + roll(12));
  };
  for (let round = 0; round < 300; round++) {
    const state = deserializeFog([]);
    for (let n = roll(20); n > 0; n--) strokeOn(state);
    // Both are taken before the later strokes: `before` has its own maps, `stored` is plain rows.
    const [before, stored] = [fogLayersOf(state), serializeFog(state)];
    const isReset = roll(5) === 0;
    if (isReset) resetFog(state);
    for (let n = roll(8); n > 0; n--) strokeOn(state);
    // After a reset the change is measured from empty fog, otherwise a stroke that repeats earlier
    // progress would be left out and lost.
    const change = fogChangeSince(isReset ? deserializeFog([]) : before, state, isReset);
    // The JSON round trip shows that a change can travel as plain data.
    expect(changedFog(stored, JSON.parse(JSON.stringify(change)))).toEqual(serializeFog(state));
  }
});

const figure = encodeRegionAnchor(0, 5, 5)!;

it.each<[string, (state: FogState) => void, stored: FogBlob, result: FogBlob]>([
  [
    'clearing',
    (state) => unlock(state, 1, 0, 9),
    [
      [2, 0, 5],
      [-2, 3, 6],
    ],
    [
      [1, 0, 9],
      [2, 0, 5],
    ],
  ],
  [
    'covering',
    (state) => relock(state, 1, 0, 2),
    [[1, 0, 5]],
    [
      [1, 2, 5],
      [-2, 0, 2],
    ],
  ],
  [
    'a cover that falls',
    (state) => dropVeil(state, figure),
    [
      [1, 0, 5],
      [-figure - 1, 0, 9],
    ],
    [[1, 0, 5]],
  ],
])('%s leaves what another window has done elsewhere', (_what, stroke, stored, result) => {
  // The reader starts with a cover on the figure. In the first two cases it is untouched and so
  // must not show up in the other state; in the third its fall must remove it there.
  const state = deserializeFog([[-figure - 1, 0, 9]]);
  const before = fogLayersOf(state);
  stroke(state);
  const other = deserializeFog(stored);
  applyFogChange(other, fogChangeSince(before, state));
  expect(serializeFog(other)).toEqual(result);
});
