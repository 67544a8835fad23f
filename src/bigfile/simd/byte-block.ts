/**
 * A block of bytes that is searched sixteen at a time: for line feeds, and for texts with or without regard to the
 * case of their ASCII letters. Whole-file passes read into such blocks; JavaScript alone takes several times as
 * long for the same work. A block belongs to one user from `borrowBlock` to `returnBlock`.
 */

import { SCAN_CHUNK_BYTES } from '../../core/text/large-file-limits.ts';
import program from './byte-block.wat';

export interface Needle {
  /** At most `MAX_NEEDLE_BYTES`, at least one. */
  readonly bytes: Uint8Array;
  /** ASCII letters match in both cases. Every other byte matches itself. */
  readonly ignoreCase: boolean;
}

export interface ByteBlock {
  /** Room for one chunk behind the kept end of the one before. */
  readonly bytes: Buffer;
  /** How many line feeds stand in [from, to). */
  countLines(from: number, to: number): number;
  /** The position after the n-th line feed of [from, to), n ≥ 1; where there are fewer, −1 − their number. */
  skipLines(from: number, to: number, n: number): number;
  /** What `find` looks for, by index, until the next call. */
  setNeedles(needles: readonly Needle[]): void;
  /** The first place where a needle lies wholly in [from, to), or −1. */
  find(needle: number, from: number, to: number): number;
  /**
   * Finds all places where the first needle lies wholly in [from, to), without overlaps, and answers their number, at
   * most `HITS_AT_ONCE`. `hits` then has two numbers a place, the place itself and the line feeds between `from` and
   * it, and behind them the same two for the place where to search on.
   */
  findAll(from: number, to: number): number;
  readonly hits: Int32Array;
}

export const MAX_NEEDLE_BYTES = 4096;

const PAGE_BYTES = 64 * 1024;
const DATA_BYTES = SCAN_CHUNK_BYTES + PAGE_BYTES;
/** The needles' bytes stand in the first half of a page, their folds at the same places of the second. */
const NEEDLES_AT = DATA_BYTES;
const FOLDS_AT = NEEDLES_AT + PAGE_BYTES / 2;
const HITS_AT = NEEDLES_AT + PAGE_BYTES;
export const HITS_AT_ONCE = PAGE_BYTES / 8 - 1;
const ALL_LINES = 0x7fffffff;
/** Each takes 1.3 MB. */
const MAX_SPARE_BLOCKS = 8;
/** Setting this bit makes an ASCII letter lower case. */
const CASE_BIT = 0x20;

/** The part of the platform's WebAssembly interface used here. */
declare const WebAssembly: {
  readonly Module: new (bytes: Uint8Array<ArrayBuffer>) => object;
  readonly Instance: new (module: object) => { readonly exports: unknown };
};

interface Program {
  readonly memory: { readonly buffer: ArrayBuffer };
  skipLines(at: number, end: number, n: number): number;
  find(
    at: number,
    end: number,
    needle: number,
    folds: number,
    length: number,
    hits: number,
    room: number,
  ): number;
}

let compiled: object | undefined;
const spareBlocks: ByteBlock[] = [];

export function borrowBlock(): ByteBlock {
  return spareBlocks.pop() ?? createBlock();
}

export function returnBlock(block: ByteBlock): void {
  if (spareBlocks.length < MAX_SPARE_BLOCKS) spareBlocks.push(block);
}

function createBlock(): ByteBlock {
  compiled ??= new WebAssembly.Module(program);
  const { memory, skipLines, find } = new WebAssembly.Instance(compiled).exports as Program;
  const all = Buffer.from(memory.buffer);
  const hits = new Int32Array(memory.buffer, HITS_AT, PAGE_BYTES / 4);
  let needles: readonly PlacedNeedle[] = [];
  const findUpTo = (room: number, { at, length }: PlacedNeedle, from: number, to: number) =>
    find(from, to, NEEDLES_AT + at, FOLDS_AT + at, length, HITS_AT, room);

  return {
    bytes: all.subarray(0, DATA_BYTES),
    countLines: (from, to) => -1 - skipLines(from, to, ALL_LINES),
    skipLines: (from, to, n) => skipLines(from, to, Math.min(n, ALL_LINES)),
    setNeedles(wanted) {
      let at = 0;
      needles = wanted.map(({ bytes, ignoreCase }) => {
        const start = at;
        for (const byte of bytes) {
          const fold = ignoreCase && isAsciiLetter(byte) ? CASE_BIT : 0;
          all[NEEDLES_AT + at] = byte | fold;
          all[FOLDS_AT + at] = fold;
          at++;
        }
        return { at: start, length: bytes.length };
      });
    },
    find: (needle, from, to) => (findUpTo(1, needles[needle]!, from, to) > 0 ? hits[0]! : -1),
    findAll: (from, to) => findUpTo(HITS_AT_ONCE, needles[0]!, from, to),
    hits,
  };
}

/** Where a needle stands among the others. */
interface PlacedNeedle {
  readonly at: number;
  readonly length: number;
}

function isAsciiLetter(byte: number): boolean {
  const lower = byte | CASE_BIT;
  return lower >= 0x61 && lower <= 0x7a;
}
