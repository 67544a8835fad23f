/**
 * The lines of a range that both sides have. Those of one side alone belong together with none: without them a search finds as
 * much in far fewer steps.
 */

import type { Range } from './matching.ts';

export class SharedLines {
  readonly #a: Int32Array;
  readonly #b: Int32Array;
  /** By number, whether it stands in A, B or both. Empty between two searches. */
  readonly #sides: Uint8Array;

  /** `count`: the numbers run from 0 to below it. */
  constructor(a: Int32Array, b: Int32Array, count: number) {
    this.#a = a;
    this.#b = b;
    this.#sides = new Uint8Array(count);
  }

  /** Their places on each side, rising. They are not told to belong together. */
  find({ aLo, aHi, bLo, bHi }: Range): { readonly a: Int32Array; readonly b: Int32Array } {
    const [a, b, sides] = [this.#a, this.#b, this.#sides];
    for (let i = aLo; i < aHi; i++) sides[a[i]!] = IN_A;
    for (let j = bLo; j < bHi; j++) sides[b[j]!]! |= IN_B;
    const found = { a: this.#places(a, aLo, aHi), b: this.#places(b, bLo, bHi) };
    for (let i = aLo; i < aHi; i++) sides[a[i]!] = 0;
    for (let j = bLo; j < bHi; j++) sides[b[j]!] = 0;
    return found;
  }

  #places(lines: Int32Array, from: number, to: number): Int32Array {
    const places = new Int32Array(to - from);
    let count = 0;
    for (let at = from; at < to; at++) if (this.#sides[lines[at]!] === IN_BOTH) places[count++] = at;
    return places.subarray(0, count);
  }
}

const IN_A = 1;
const IN_B = 2;
const IN_BOTH = 3;
