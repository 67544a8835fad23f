/**
 * Anchors: lines that stand exactly once on each side of a range, or windows of lines where no single line does. They cut
 * a long comparison into short ones, in a time that grows only with the lines.
 */

import { NO_PAIRS, type Pairs, type Range } from './matching.ts';

/** Lines of a window, which serves as an anchor where no single line is unique, as in dialogues. */
const GRAM_WINDOW = 8;
/** Lines of each side of a range: below, the search alone is cheap enough; above, the windows cost too much. */
const MIN_GRAM_RANGE = 512;
export const MAX_GRAM_LINES = 300_000;

const REPEATED = -1;

export class Anchors {
  readonly #a: Int32Array;
  readonly #b: Int32Array;
  /** By number, the only place in the range plus one; 0 for none. Empty between two searches. */
  readonly #onlyInA: Int32Array;
  readonly #onlyInB: Int32Array;

  /** `count`: the numbers run from 0 to below it. */
  constructor(a: Int32Array, b: Int32Array, count: number) {
    this.#a = a;
    this.#b = b;
    this.#onlyInA = new Int32Array(count);
    this.#onlyInB = new Int32Array(count);
  }

  /** Rising on both sides, and as many as possible. */
  find(range: Range): Pairs {
    const lines = this.#uniqueLines(range);
    return lines.a.length > 0 ? lines : this.#uniqueWindows(range);
  }

  #uniqueLines({ aLo, aHi, bLo, bHi }: Range): Pairs {
    if (aHi - aLo < 2 || bHi - bLo < 2) return NO_PAIRS;
    const [a, b, onlyInA, onlyInB] = [this.#a, this.#b, this.#onlyInA, this.#onlyInB];
    for (let i = aLo; i < aHi; i++) onlyInA[a[i]!] = onlyInA[a[i]!] === 0 ? i + 1 : REPEATED;
    for (let j = bLo; j < bHi; j++) onlyInB[b[j]!] = onlyInB[b[j]!] === 0 ? j + 1 : REPEATED;
    const shorter = Math.min(aHi - aLo, bHi - bLo);
    const [inA, inB] = [new Int32Array(shorter), new Int32Array(shorter)];
    let pairs = 0;
    for (let i = aLo; i < aHi; i++) {
      const other = onlyInB[a[i]!]!;
      if (onlyInA[a[i]!] !== i + 1 || other <= 0) continue;
      inA[pairs] = i;
      inB[pairs++] = other - 1;
    }
    for (let i = aLo; i < aHi; i++) onlyInA[a[i]!] = 0;
    for (let j = bLo; j < bHi; j++) onlyInB[b[j]!] = 0;
    return longestIncreasingByB(inA.subarray(0, pairs), inB.subarray(0, pairs));
  }

  #uniqueWindows({ aLo, aHi, bLo, bHi }: Range): Pairs {
    const shorter = Math.min(aHi - aLo, bHi - bLo);
    const longer = Math.max(aHi - aLo, bHi - bLo);
    if (shorter < Math.max(MIN_GRAM_RANGE, 2 * GRAM_WINDOW) || longer > MAX_GRAM_LINES) return NO_PAIRS;
    const inB = windowsOf(this.#b, bLo, bHi);
    const a: number[] = [];
    const b: number[] = [];
    for (const [signature, i] of windowsOf(this.#a, aLo, aHi)) {
      const j = inB.get(signature) ?? REPEATED;
      if (i === REPEATED || j === REPEATED || !this.#areEqual(i, j)) continue;
      a.push(i);
      b.push(j);
    }
    return longestIncreasingByB(Int32Array.from(a), Int32Array.from(b));
  }

  /** Two windows may have the same signature and differ. */
  #areEqual(i: number, j: number): boolean {
    for (let line = 0; line < GRAM_WINDOW; line++) {
      if (this.#a[i + line] !== this.#b[j + line]) return false;
    }
    return true;
  }
}

/** By signature, where its only window begins, in the order of the windows. */
function windowsOf(numbers: Int32Array, from: number, to: number): Map<number, number> {
  const found = new Map<number, number>();
  for (let start = from; start + GRAM_WINDOW <= to; start++) {
    let first = 0x811c9dc5;
    let second = 0x01000193;
    for (let line = start; line < start + GRAM_WINDOW; line++) {
      const hash = Math.imul(numbers[line]! + 1, 0x9e3779b1);
      first = Math.imul(first ^ hash, 16777619);
      second = Math.imul(second + hash, 2246822519);
    }
    // 53 bits: what a number holds exactly.
    const signature = (first >>> 0) * 2 ** 21 + (second >>> 11);
    found.set(signature, found.has(signature) ? REPEATED : start);
  }
  return found;
}

/**
 * The longest chain of pairs that rises in B too, of pairs that rise in A. Of equally long ones, the one that ends with
 * the pair placed last.
 */
function longestIncreasingByB(a: Int32Array, b: Int32Array): Pairs {
  if (a.length === 0) return NO_PAIRS;
  /** The last pair of the best chain of each length, and for each pair the one before it. */
  const tops = new Int32Array(a.length);
  const before = new Int32Array(a.length);
  let longest = 0;
  for (let pair = 0; pair < a.length; pair++) {
    // Mostly the chain just goes on.
    const goesOn = longest === 0 || b[tops[longest - 1]!]! < b[pair]!;
    let low = goesOn ? longest : 0;
    let high = longest;
    while (low < high) {
      const middle = (low + high) >>> 1;
      if (b[tops[middle]!]! < b[pair]!) low = middle + 1;
      else high = middle;
    }
    before[pair] = low > 0 ? tops[low - 1]! : -1;
    tops[low] = pair;
    longest = Math.max(longest, low + 1);
  }
  const chain = { a: new Int32Array(longest), b: new Int32Array(longest) };
  for (let pair = tops[longest - 1]!, place = longest - 1; place >= 0; pair = before[pair]!, place--) {
    chain.a[place] = a[pair]!;
    chain.b[place] = b[pair]!;
  }
  return chain;
}
