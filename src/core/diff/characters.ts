/**
 * Two versions of one line, compared as texts are by their lines: the rows of the result are characters. A minified file is a
 * line of millions of them and is read place by place, so each place is found, however far back it lies.
 */

import { commonLines } from './common-lines.ts';
import type { LineComparison } from './comparison.ts';
import { numberHashes } from './hash-numbers.ts';
import { type DiffRuns, RunWriter, runsFrom } from './runs.ts';
import { hashText } from './text-hash.ts';

/** UTF-16 units of each side that are compared, between the common ends. Longer texts differ in one place. */
const MAX_COMPARED_CHARS = 16_000_000;

/** In UTF-16 units. Words are equal or not as a whole. */
export function compareCharacters(a: string, b: string): LineComparison {
  const shorter = Math.min(a.length, b.length);
  let start = 0;
  while (start < shorter && a.charCodeAt(start) === b.charCodeAt(start)) start++;
  let tail = 0;
  const isSameBehind = () => a.charCodeAt(a.length - 1 - tail) === b.charCodeAt(b.length - 1 - tail);
  while (tail < shorter - start && isSameBehind()) tail++;
  const [endA, endB] = [a.length - tail, b.length - tail];

  const write = new RunWriter();
  write.equal(0, 0, start);
  let [atA, atB] = [start, start];
  const writeUpTo = (toA: number, toB: number) => {
    write.removed(atA, toA - atA);
    write.added(atB, toB - atB);
  };
  const isShort = Math.max(endA, endB) - start <= MAX_COMPARED_CHARS;
  if (isShort) {
    const [inA, inB] = [wordsOf(a.slice(start, endA)), wordsOf(b.slice(start, endB))];
    const numbers = numberHashes(inA.hashes, inB.hashes);
    const same = commonLines(numbers.a, numbers.b, numbers.count);
    for (const [at, word] of same.a.entries()) {
      const [from, other] = [start + inA.starts[word]!, start + inB.starts[same.b[at]!]!];
      const length = inA.starts[word + 1]! - inA.starts[word]!;
      writeUpTo(from, other);
      write.equal(from, other, length);
      [atA, atB] = [from + length, other + length];
    }
  }
  writeUpTo(endA, endB);
  write.equal(endA, endB, tail);
  return { runs: write.finish(), truncated: !isShort, coarse: false, blockAligned: false };
}

interface Words {
  readonly hashes: Int32Array;
  /** One more than there are words. */
  readonly starts: Int32Array;
}

/** White space, words of ASCII letters and digits, and every other character by itself. */
function wordsOf(text: string): Words {
  let [hashes, starts, count] = [new Int32Array(2048), new Int32Array(1024), 0];
  for (const { 0: word, index } of text.matchAll(/\s+|\w+|./gsu)) {
    if (count + 1 === starts.length) {
      const old = { hashes, starts };
      [hashes, starts] = [new Int32Array(2 * hashes.length), new Int32Array(2 * starts.length)];
      hashes.set(old.hashes);
      starts.set(old.starts);
    }
    hashText(word, hashes, 2 * count);
    starts[count++] = index;
  }
  starts[count] = text.length;
  return { hashes: hashes.subarray(0, 2 * count), starts: starts.subarray(0, count + 1) };
}

// Places

/** From where to where something stands on each side. */
export interface Place {
  readonly a: number;
  readonly aEnd: number;
  readonly b: number;
  readonly bEnd: number;
}

/** What stands around a place on the screen. Changes that are nearer to each other are one place. */
const AROUND_PLACE = 40;

/** Where two lines differ, in their order. */
export function changedPlaces(runs: DiffRuns): Place[] {
  const places: Place[] = [];
  let [a, b] = [0, 0];
  for (const { status, count } of runsFrom(runs)) {
    const [aEnd, bEnd] = [status === 'added' ? a : a + count, status === 'removed' ? b : b + count];
    if (status !== 'equal') {
      const last = places.at(-1);
      if (last && a - last.aEnd < AROUND_PLACE) places.splice(-1, 1, { ...last, aEnd, bEnd });
      else places.push({ a, aEnd, b, bEnd });
    }
    [a, b] = [aEnd, bEnd];
  }
  return places;
}

/** Where a part of one side's line stands on both sides. */
export function placeOf(places: readonly Place[], side: 'a' | 'b', from: number, to: number): Place {
  const flip = ({ a, aEnd, b, bEnd }: Place): Place => ({ a: b, aEnd: bEnd, b: a, bEnd: aEnd });
  const own = side === 'a' ? places : places.map(flip);
  const across = (at: number, isEnd: boolean) => {
    const before = own.findLast(({ a }) => a <= at);
    if (!before) return at;
    if (at < before.aEnd) return isEnd ? before.bEnd : before.b;
    return before.bEnd + at - before.aEnd;
  };
  const place = { a: from, aEnd: to, b: across(from, false), bEnd: across(to, true) };
  return side === 'a' ? place : flip(place);
}

/** A place with some of the text around it. */
export function withSurroundings({ a, aEnd, b, bEnd }: Place): Place {
  const before = Math.min(AROUND_PLACE, a, b);
  return { a: a - before, aEnd: aEnd + AROUND_PLACE, b: b - before, bEnd: bEnd + AROUND_PLACE };
}
