/**
 * What two stretches have in common where no line stands once and which are too long for a search: blocks of equal lines,
 * and line by line what lies in two blocks that differ, as far as the limit allows.
 */

import { commonLines } from './common-lines.ts';
import type { Pairs, Range } from './matching.ts';

/** Lines of one block. */
const BLOCK_ALIGN_LINES = 1_000;
/** Rows of both sides, in changed blocks, that are aligned line by line. */
const MAX_BLOCK_DETAIL_ROWS = 100_000;

export interface BlockLimits {
  readonly blockLines?: number;
  readonly maxDetailRows?: number;
}

export function matchBlocks(
  { aLo, aHi, bLo, bHi }: Range,
  a: Int32Array,
  b: Int32Array,
  { blockLines = BLOCK_ALIGN_LINES, maxDetailRows = MAX_BLOCK_DETAIL_ROWS }: BlockLimits = {},
): Pairs {
  const blocks = new BlockNumbers(blockLines);
  const [blocksA, blocksB] = [blocks.of(a.subarray(aLo, aHi)), blocks.of(b.subarray(bLo, bHi))];
  const same = commonLines(blocksA, blocksB, blocks.count);
  const shorter = Math.min(aHi - aLo, bHi - bLo);
  const found = { a: new Int32Array(shorter), b: new Int32Array(shorter) };
  let pairs = 0;
  let left = maxDetailRows;
  const linesOf = (lines: Int32Array, lo: number, hi: number, block: number) =>
    lines.subarray(lo + block * blockLines, Math.min(hi, lo + (block + 1) * blockLines));

  function compareLines(i: number, j: number): void {
    const [inA, inB] = [linesOf(a, aLo, aHi, i), linesOf(b, bLo, bHi, j)];
    const isSame = blocksA[i] === blocksB[j];
    const cost = isSame ? 0 : inA.length + inB.length;
    if (cost > left) return;
    left -= cost;
    const places = isSame ? null : commonInFew(inA, inB);
    for (let at = 0; at < (places?.a.length ?? inA.length); at++) {
      found.a[pairs] = aLo + i * blockLines + (places ? places.a[at]! : at);
      found.b[pairs++] = bLo + j * blockLines + (places ? places.b[at]! : at);
    }
  }

  let [atA, atB] = [0, 0];
  for (let at = 0; at <= same.a.length; at++) {
    const [toA, toB] = [same.a[at] ?? blocksA.length, same.b[at] ?? blocksB.length];
    while (atA < toA && atB < toB) compareLines(atA++, atB++);
    if (at < same.a.length) compareLines(toA, toB);
    [atA, atB] = [toA + 1, toB + 1];
  }
  return { a: found.a.slice(0, pairs), b: found.b.slice(0, pairs) };
}

/** Common lines under new, small numbers, since a comparison takes room for each. */
function commonInFew(a: Int32Array, b: Int32Array): Pairs {
  const known = new Map<number, number>();
  const renumbered = (lines: Int32Array) =>
    lines.map((line) => {
      const number = known.get(line) ?? known.size;
      known.set(line, number);
      return number;
    });
  const [inA, inB] = [renumbered(a), renumbered(b)];
  return commonLines(inA, inB, known.size);
}

/** Gives blocks of the same lines the same number. */
class BlockNumbers {
  readonly #blockLines: number;
  /** By hash, the blocks that have it. */
  readonly #known = new Map<number, { readonly lines: Int32Array; readonly number: number }[]>();
  count = 0;

  constructor(blockLines: number) {
    this.#blockLines = blockLines;
  }

  of(lines: Int32Array): Int32Array {
    const blocks = new Int32Array(Math.ceil(lines.length / this.#blockLines));
    return blocks.map((_, block) =>
      this.#numberOf(lines.subarray(block * this.#blockLines, (block + 1) * this.#blockLines)),
    );
  }

  #numberOf(lines: Int32Array): number {
    let hash = lines.length;
    for (const line of lines) hash = Math.imul(hash ^ line, 0x01000193) ^ (hash >>> 15);
    const alike = this.#known.get(hash) ?? [];
    this.#known.set(hash, alike);
    const same = alike.find(
      (each) => each.lines.length === lines.length && each.lines.every((line, i) => line === lines[i]),
    );
    if (same) return same.number;
    alike.push({ lines, number: this.count });
    return this.count++;
  }
}
