/*
 * Compares strings character by character and shows matches as pairs of places, or null where a
 * limit ends the search.
 */
import { expect, it } from 'vitest';
import { myersMatches } from './matching.ts';

const pairs = (a: string, b: string, ...limits: [number?, { remaining: number }?]) => {
  const found = myersMatches([...a], [...b], ...limits);
  return found && Array.from(found.a, (i, at) => [i, found.b[at]]);
};

it('finds what two sequences have in common within its limits', () => {
  // Either letter could match; on a tie A's `p` is removed first, which leaves `q`.
  expect(pairs('pq', 'qp')).toEqual([[1, 0]]);
  expect(pairs('abcabba', 'cbabac')).toHaveLength(4);
  // Nothing to compare, or nothing different, costs nothing.
  const work = { remaining: 1 };
  expect([pairs('', 'abc', 0, work), pairs('ab', 'ab', 0, work), work.remaining]).toEqual([
    [],
    [
      [0, 0],
      [1, 1],
    ],
    1,
  ]);
  // A replaced character is two differences, a removal and an addition.
  expect([pairs('a', 'b', 0), pairs('abc', 'abd', 1), pairs('abc', 'abd', 2)?.length]).toEqual([
    null,
    null,
    2,
  ]);
  // Several searches share one budget.
  const shared = { remaining: 12 };
  // This search takes 7 of the 12 steps, and the same one again runs out of the 5 left.
  expect(pairs('abc', 'abd', 9, shared)).toHaveLength(2);
  expect([pairs('abc', 'abd', 9, shared), shared.remaining]).toEqual([null, 0]);
});
