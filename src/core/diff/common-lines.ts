/**
 * What two texts have in common, line by line, in order. From cheap to dear: their common beginning and end, lines that
 * anchor the rest, and between two anchors a search within limits among those that both texts have.
 */

import { MAX_ALIGN_EDIT_DISTANCE, MAX_ALIGN_WORK } from './alignment-limits.ts';
import { Anchors } from './anchors.ts';
import { matchNumbers, NO_PAIRS, type Pairs, type Range, type Work } from './matching.ts';
import { SharedLines } from './shared-lines.ts';

const MAX_ANCHOR_DEPTH = 64;

export interface CommonLinesOptions {
  readonly maxDistance?: number;
  /** Shared by the comparisons that get the same record. */
  readonly work?: Work;
  /** What belongs together where a stretch is beyond the limits; by default nothing does. */
  readonly giveUp?: (range: Range, a: Int32Array, b: Int32Array) => Pairs;
}

export interface CommonLines extends Pairs {
  /** A stretch was beyond the limits. */
  readonly truncated: boolean;
}

/** Lines are numbers below `count`, the same for lines that count as equal. */
export function commonLines(
  a: Int32Array,
  b: Int32Array,
  count: number,
  options: CommonLinesOptions = {},
): CommonLines {
  const {
    maxDistance = MAX_ALIGN_EDIT_DISTANCE,
    work = { remaining: MAX_ALIGN_WORK },
    giveUp = () => NO_PAIRS,
  } = options;
  const shorter = Math.min(a.length, b.length);
  const found = { a: new Int32Array(shorter), b: new Int32Array(shorter) };
  let pairs = 0;
  let truncated = false;
  const put = (i: number, j: number) => {
    found.a[pairs] = i;
    found.b[pairs++] = j;
  };

  let start = 0;
  for (; start < shorter && a[start] === b[start]; start++) put(start, start);
  let tail = 0;
  while (tail < shorter - start && a[a.length - 1 - tail] === b[b.length - 1 - tail]) tail++;

  const anchors = new Anchors(a, b, count);
  const shared = new SharedLines(a, b, count);

  function matchesIn(range: Range): Pairs | null {
    const places = shared.find(range);
    const [inA, inB] = [places.a.map((i) => a[i]!), places.b.map((j) => b[j]!)];
    const matches = matchNumbers(inA, inB, maxDistance, work);
    return matches && { a: matches.a.map((at) => places.a[at]!), b: matches.b.map((at) => places.b[at]!) };
  }

  function search(range: Range, depth: number): void {
    const { aLo, aHi, bLo, bHi } = range;
    if (aLo === aHi || bLo === bHi) return;
    if (aHi - aLo === 1 && bHi - bLo === 1) {
      if (a[aLo] === b[bLo]) put(aLo, bLo);
      return;
    }
    const fixed = depth < MAX_ANCHOR_DEPTH ? anchors.find(range) : NO_PAIRS;
    if (fixed.a.length > 0) {
      let [atA, atB] = [aLo, bLo];
      for (let at = 0; at < fixed.a.length; at++) {
        const [i, j] = [fixed.a[at]!, fixed.b[at]!];
        // Most anchors follow each other: nothing lies between them.
        if (i > atA && j > atB) search({ aLo: atA, aHi: i, bLo: atB, bHi: j }, depth + 1);
        put(i, j);
        [atA, atB] = [i + 1, j + 1];
      }
      search({ aLo: atA, aHi, bLo: atB, bHi }, depth + 1);
      return;
    }
    const matches = matchesIn(range);
    truncated ||= matches === null;
    const together = matches ?? giveUp(range, a, b);
    for (let at = 0; at < together.a.length; at++) put(together.a[at]!, together.b[at]!);
  }

  search({ aLo: start, aHi: a.length - tail, bLo: start, bHi: b.length - tail }, 0);
  for (let left = tail; left > 0; left--) put(a.length - left, b.length - left);
  return { a: found.a.slice(0, pairs), b: found.b.slice(0, pairs), truncated };
}
