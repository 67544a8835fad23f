/*
 * Checks the range algebra, the progress record built on it, and the rows in which that record is
 * stored. Ranges are tested as pure functions, then the record through unlock and relock, whose
 * effect is read back with unlockedOf, veiledOf, the character count and the revision. The stored
 * form is tested by writing a state, reading it again and comparing rows. Where toBe is used on a
 * list it checks identity, since callers rely on getting the very same list when nothing changed.
 */
import { describe, expect, it } from 'vitest';
import { deserializeFog, serializeFog } from './blob.ts';
import { encodeRegionAnchor } from './fog-keys.ts';
import { createFogState, type FogState, relock, resetFog, unlock, unlockedOf, veiledOf } from './progress.ts';
import { mergeRange, type RangeList, subtractRange } from './ranges.ts';

/**
 * Replays the steps in the order given through the real functions, so a later step wins where two
 * overlap, and each one that changes something has already raised the revision.
 */
const stateOf = (...steps: readonly (readonly ['clear' | 'cover', number, number, number])[]): FogState => {
  const state = createFogState();
  for (const [step, key, from, to] of steps) (step === 'clear' ? unlock : relock)(state, key, from, to);
  return state;
};

describe('range lists', () => {
  // Each row holds the list, the range to join, the result and the newly held count. Joining [3,
  // 12) to [0, 5) and [10, 15) spans 15 characters, 10 of them held before, so 5 are added.
  it.each<[RangeList, [number, number], RangeList, number]>([
    [[[0, 5]], [5, 8], [[0, 8]], 3],
    [
      [
        [0, 5],
        [10, 15],
      ],
      [3, 12],
      [[0, 15]],
      5,
    ],
    [
      [
        [0, 5],
        [10, 15],
      ],
      [6, 9],
      [
        [0, 5],
        [6, 9],
        [10, 15],
      ],
      3,
    ],
    [[[0, 5]], [4, 4], [[0, 5]], 0],
  ])('%j joined with %j gives %j', (ranges, [from, to], expected, added) => {
    expect(mergeRange(ranges, from, to)).toEqual({ ranges: expected, added });
  });

  it('subtracts by splitting, and hands back the same list when nothing had to go', () => {
    const ranges: RangeList = [
      [0, 20],
      [30, 40],
    ];
    expect(subtractRange(ranges, 5, 8)).toEqual([
      [0, 5],
      [8, 20],
      [30, 40],
    ]);
    // The range [20, 30) touches both neighbours but overlaps neither, because the ends are
    // half-open.
    expect(subtractRange(ranges, 20, 30)).toBe(ranges);
  });
});

describe('fog progress', () => {
  it('agrees with a flag for every character, whatever the order of clearing and covering', () => {
    const length = 40;
    const state = createFogState();
    const flags = new Array<'clear' | 'cover' | undefined>(length).fill(undefined);
    // A fixed seed makes every run take the same 500 steps, so a failure can be repeated.
    let seed = 7;
    const next = (below: number) => (seed = (seed * 1103515245 + 12345) % 2147483648) % below;
    const held = (ranges: RangeList, at: number) => ranges.some(([from, to]) => from <= at && at < to);
    for (let step = 0; step < 500; step++) {
      const from = next(length);
      // The end can equal the start or the full length, so empty ranges and the last character are
      // covered too.
      const to = from + next(length - from + 1);
      const cover = next(3) === 0;
      // Must be counted before the flags are filled below. For six characters of which two are
      // clear, a cover returns 2 and a clearing returns 4.
      const cleared = flags.slice(from, to).filter((flag) => flag === 'clear').length;
      const count = (cover ? relock : unlock)(state, 1, from, to);
      expect(count).toBe(cover ? cleared : to - from - cleared);
      flags.fill(cover ? 'cover' : 'clear', from, to);
      // A flag still undefined must be in neither list, which keeps untouched text distinct from
      // covered text.
      expect(flags.map((_, at) => held(unlockedOf(state, 1), at))).toEqual(flags.map((f) => f === 'clear'));
      expect(flags.map((_, at) => held(veiledOf(state, 1), at))).toEqual(flags.map((f) => f === 'cover'));
      expect(state.unlockedChars).toBe(flags.filter((flag) => flag === 'clear').length);
    }
  });

  it('trims the edge of a cover although the number of ranges stays the same', () => {
    const state = stateOf(['cover', 1, 7, 22]);
    // One range remains before and after, so comparing list lengths would miss the change; unlock
    // compares the lists by identity instead.
    expect(unlock(state, 1, 7, 15)).toBe(8);
    expect(veiledOf(state, 1)).toEqual([[15, 22]]);
  });

  it('replaces a list, and counts a revision, only when something changed', () => {
    const state = stateOf(['clear', 1, 0, 9], ['cover', 1, 20, 30]);
    const [clear, covered, revision] = [unlockedOf(state, 1), veiledOf(state, 1), state.revision];
    // Here mergeRange does build a new list, but with nothing added and the same length unlock
    // returns before installing it.
    unlock(state, 1, 2, 5);
    relock(state, 1, 22, 25);
    expect(unlockedOf(state, 1)).toBe(clear);
    expect(veiledOf(state, 1)).toBe(covered);
    expect(state.revision).toBe(revision);
  });

  it('tells by its revision that text never unlocked was covered', () => {
    const state = stateOf(['clear', 1, 0, 4]);
    const { revision } = state;
    // Nothing was clear, so the result is 0, yet installing the new cover still raises the
    // revision.
    expect(relock(state, 1, 10, 12)).toBe(0);
    expect(state.unlockedChars).toBe(4);
    expect(state.revision).toBeGreaterThan(revision);
  });

  it('counts characters, not the radius steps of picture circles', () => {
    const state = stateOf(['clear', 1, 0, 4]);
    // The call itself returns 26 here; only the running total skips keys from REGION_KEY_BASE on.
    unlock(state, encodeRegionAnchor(0, 5, 5)!, 0, 26);
    expect(state.unlockedChars).toBe(4);
  });

  it('resets in place', () => {
    const state = stateOf(['clear', 1, 0, 10], ['cover', 2, 0, 3]);
    resetFog(state);
    expect([serializeFog(state), state.unlockedChars]).toEqual([[], 0]);
  });
});

describe('stored progress', () => {
  it('writes unlock rows, then cover rows headed -(key + 1), each by ascending key', () => {
    const state = stateOf(
      ['cover', 7, 2, 4],
      ['cover', 0, 1, 2],
      ['clear', 9, 0, 1],
      ['clear', 3, 9, 12],
      ['clear', 3, 0, 5],
    );
    const blob = serializeFog(state);
    // The shift by one lets key 0 have a cover row, headed -1, as a plain minus sign could not set
    // it apart.
    expect(blob).toEqual([
      [3, 0, 5, 9, 12],
      [9, 0, 1],
      [-1, 1, 2],
      [-8, 2, 4],
    ]);
    expect(serializeFog(deserializeFog(blob))).toEqual(blob);
    // The count is rebuilt from the ranges, 5 + 3 + 1, and reading leaves the revision at 0
    // because nothing needs saving yet.
    expect(deserializeFog(blob)).toMatchObject({ unlockedChars: 9, revision: 0 });
  });

  it('lets covers win whatever the order of the rows', () => {
    const rows = [
      [3, 0, 5],
      [-4, 2, 4],
    ];
    // Head -4 stands for key 3, so both rows concern one key, and the cover splits [0, 5)
    // whichever row is read first.
    for (const blob of [rows, rows.toReversed()]) {
      const state = deserializeFog(blob);
      expect(unlockedOf(state, 3)).toEqual([
        [0, 2],
        [4, 5],
      ]);
      expect(veiledOf(state, 3)).toEqual([[2, 4]]);
    }
  });

  // Each case names the damage, the stored value and the rows that survive. A bad pair costs only
  // itself: 5 to 2 runs backwards, -1 is negative and 1.5 is no integer, yet [6, 8) is kept.
  it.each([
    ['no list', { 3: [0, 5] }, []],
    ['null', null, []],
    ['a row without a pair', [[3, 5]], []],
    ['a pair without its end', [[3, 0, 5, 9]], [[3, 0, 5]]],
    ['pairs that are no ranges', [[3, 5, 2, -1, 4, 1.5, 3, 6, 8]], [[3, 6, 8]]],
    ['heads that are no keys', [[3.5, 0, 5], ['3', 0, 5], null, [4, 0, 5]], [[4, 0, 5]]],
    ['a head of -0', [[-0, 0, 5]], [[0, 0, 5]]],
    [
      'pairs out of order that touch',
      [
        [3, 5, 9, 0, 5],
        [3, 8, 12],
      ],
      [[3, 0, 12]],
    ],
  ])('reads what it can of %s', (_, blob, expected) => {
    expect(serializeFog(deserializeFog(blob))).toEqual(expected);
  });
});
