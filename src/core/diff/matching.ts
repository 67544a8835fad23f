/**
 * The one search for what two sequences have in common: a longest common subsequence, within a limit of differences and of
 * work. Everything that is compared becomes a number first, the same number for what counts as equal.
 */

import { MAX_ALIGN_EDIT_DISTANCE } from './alignment-limits.ts';

/** Places in A and B that belong together. Both lists rise. */
export interface Pairs {
  readonly a: Int32Array;
  readonly b: Int32Array;
}

/** Steps that are left, shared by the searches that get the same record. */
export interface Work {
  remaining: number;
}

/** A stretch of two sequences; its ends are exclusive. */
export interface Range {
  readonly aLo: number;
  readonly aHi: number;
  readonly bLo: number;
  readonly bHi: number;
}

export const NO_PAIRS: Pairs = { a: new Int32Array(0), b: new Int32Array(0) };

/** Numbers for two lists of texts: from 0, equal for equal texts. */
export class Numbering {
  readonly #numbers = new Map<string, number>();

  of(texts: readonly string[]): Int32Array {
    return Int32Array.from(texts, (text) => {
      const known = this.#numbers.get(text);
      if (known !== undefined) return known;
      this.#numbers.set(text, this.#numbers.size);
      return this.#numbers.size - 1;
    });
  }

  get count(): number {
    return this.#numbers.size;
  }
}

/** Null when the texts differ more than allowed, or the work is used up. */
export function myersMatches(
  a: readonly string[],
  b: readonly string[],
  maxDistance = MAX_ALIGN_EDIT_DISTANCE,
  work: Work | null = null,
): Pairs | null {
  const numbering = new Numbering();
  return matchNumbers(numbering.of(a), numbering.of(b), maxDistance, work);
}

export function matchNumbers(
  a: Int32Array,
  b: Int32Array,
  maxDistance: number,
  work: Work | null,
): Pairs | null {
  const [n, m] = [a.length, b.length];
  if (n === 0 || m === 0) return NO_PAIRS;
  if (n === m && a.every((value, i) => value === b[i])) {
    const all = a.map((_, i) => i);
    return { a: all, b: all };
  }
  const limit = Math.min(maxDistance, n + m);
  if (limit < 1) return null;

  /** By diagonal, how far A has been followed; and a copy of its used middle from before each pass. */
  const reached = new Int32Array(2 * limit + 1).fill(-1);
  const passes: Int32Array[] = [];
  let remaining = work?.remaining ?? Number.POSITIVE_INFINITY;
  const stop = (result: Pairs | null) => {
    if (work) work.remaining = remaining;
    return result;
  };

  for (let d = 0; d <= limit; d++) {
    passes.push(reached.slice(limit - d, limit + d + 1));
    for (let k = -d; k <= d; k += 2) {
      if (--remaining <= 0) return stop(null);
      let x = d === 0 ? 0 : startOf(reached, limit, d, k);
      let y = x - k;
      while (x < n && y < m && a[x] === b[y]) {
        x++;
        y++;
        if (--remaining <= 0) return stop(null);
      }
      reached[limit + k] = x;
      if (x >= n && y >= m) return stop(wayBack(passes, n, m));
    }
  }
  return stop(null);
}

/** On a tie the step to the right is taken: a line of A goes before one of B comes. */
function comesFromAbove(reached: Int32Array, middle: number, d: number, k: number): boolean {
  return k === -d || (k !== d && reached[middle + k - 1]! < reached[middle + k + 1]!);
}

function startOf(reached: Int32Array, middle: number, d: number, k: number): number {
  return comesFromAbove(reached, middle, d, k) ? reached[middle + k + 1]! : reached[middle + k - 1]! + 1;
}

function wayBack(passes: readonly Int32Array[], n: number, m: number): Pairs {
  const a: number[] = [];
  const b: number[] = [];
  let x = n;
  let y = m;
  const follow = (toX: number, toY: number) => {
    while (x > toX && y > toY) {
      x--;
      y--;
      a.push(x);
      b.push(y);
    }
  };
  for (let d = passes.length - 1; d > 0; d--) {
    const before = passes[d]!;
    const k = x - y;
    const from = comesFromAbove(before, d, d, k) ? k + 1 : k - 1;
    const fromX = before[d + from]!;
    follow(fromX, fromX - from);
    x = fromX;
    y = fromX - from;
  }
  follow(0, 0);
  return { a: Int32Array.from(a.reverse()), b: Int32Array.from(b.reverse()) };
}
