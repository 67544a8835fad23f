/**
 * Hashes lines where they were read to, several gigabytes a second. Carriage returns at the end of a line count for
 * nothing. Two different lines get the same 64 bits once in some 10^19 pairs.
 */

import { SCAN_CHUNK_BYTES } from '../../core/text/large-file-limits.ts';
import program from './line-hash.wat';

export interface LineHasher {
  /** Lines are read to here: `HASH_BLOCK_BYTES` and a line feed behind them. */
  readonly bytes: Buffer;
  /** Hashes the lines that end in [from, to), at most `HASHES_AT_ONCE`, and answers their number. */
  hashLines(from: number, to: number): number;
  /** Two numbers a line, until the next call. */
  readonly hashes: Int32Array;
  /** For each line the place behind its line feed. */
  readonly ends: Int32Array;
  /** For a line that is longer than the block: takes in what stands in [0, to), and answers how much of it. */
  hashPart(to: number): number;
  /** Ends such a line with [0, to), as if `hashLines` had found it alone. */
  endPart(to: number): void;
}

export const HASH_BLOCK_BYTES = SCAN_CHUNK_BYTES;
const PAGE_BYTES = 64 * 1024;
const HASHES_AT_ONCE = PAGE_BYTES;
const HASHES_AT = HASH_BLOCK_BYTES + PAGE_BYTES;
const ENDS_AT = HASHES_AT + 8 * HASHES_AT_ONCE;

/** The part of the platform's WebAssembly interface used here. */
declare const WebAssembly: {
  readonly Module: new (bytes: Uint8Array<ArrayBuffer>) => object;
  readonly Instance: new (module: object) => { readonly exports: unknown };
};

interface Program {
  readonly memory: { readonly buffer: ArrayBuffer };
  readonly seed: { readonly value: bigint };
  lines(at: number, end: number, hashes: number, ends: number, room: number): number;
  words(at: number, end: number, hash: bigint): bigint;
  last(at: number, end: number, hash: bigint): bigint;
  withoutReturns(at: number, end: number): number;
}

export function createLineHasher(): LineHasher {
  const instance = new WebAssembly.Instance(new WebAssembly.Module(program));
  const { memory, seed, lines, words, last, withoutReturns } = instance.exports as Program;
  const ends = new Int32Array(memory.buffer, ENDS_AT, HASHES_AT_ONCE);
  let part = seed.value;
  return {
    bytes: Buffer.from(memory.buffer, 0, HASHES_AT),
    hashes: new Int32Array(memory.buffer, HASHES_AT, 2 * HASHES_AT_ONCE),
    ends,
    hashLines: (from, to) => lines(from, to, HASHES_AT, ENDS_AT, HASHES_AT_ONCE),
    hashPart(to) {
      // Returns may turn out to be the end of the line; a block full of them is text.
      const whole = withoutReturns(0, to) & -8 || to & -8;
      part = words(0, whole, part);
      return whole;
    },
    endPart(to) {
      new BigInt64Array(memory.buffer, HASHES_AT, 1)[0] = last(0, withoutReturns(0, to), part);
      part = seed.value;
    },
  };
}
