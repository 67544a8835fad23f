/**
 * A block of bytes that is searched sixteen at a time: for line feeds, and for texts with or without regard to the
 * case of their ASCII letters. Whole-file passes read into such blocks; JavaScript alone takes several times as
 * long for the same work. A block belongs to one user from `borrowBlock` to `returnBlock`.
 */

import { SCAN_CHUNK_BYTES } from '../../core/text/budgets.ts';
import { assemble } from './assembler.ts';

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

const SOURCE = `
  ;; The position after the n-th line feed from $at on; where there are fewer, minus their number, minus 1.
  (func $skipLines (param $at i32) (param $end i32) (param $n i32) (result i32)
    (local $left i32) (local $found i32) (local $count i32) (local $lineFeeds v128)
    (local.set $left $n)
    (local.set $lineFeeds (i8x16.splat 10))
    (block $searched
      (loop $next
        (br_if $searched (i32.ge_s $at $end))
        (local.set $found (i8x16.bitmask (i8x16.eq (v128.load $at) $lineFeeds)))
        (if (i32.gt_s (i32.add $at 16) $end) (then
          (local.set $found (i32.and $found (i32.sub (i32.shl 1 (i32.sub $end $at)) 1)))))
        (local.set $count (i32.popcnt $found))
        (if (i32.ge_s $count $left) (then
          (loop $drop
            (if (i32.gt_s (local.tee $left (i32.sub $left 1)) 0) (then
              (local.set $found (i32.and $found (i32.sub $found 1)))
              (br $drop))))
          (return (i32.add (i32.add $at (i32.ctz $found)) 1))))
        (local.set $left (i32.sub $left $count))
        (local.set $at (i32.add $at 16))
        (br $next)))
    (i32.sub (i32.sub $left $n) 1))

  ;; Whether the needle stands at this place. Folds are set in the text before comparing.
  (func $standsAt (param $place i32) (param $needle i32) (param $folds i32) (param $length i32) (result i32)
    (local $i i32)
    (loop $compare
      (if (i32.ne
            (i32.load8_u (i32.add $needle $i))
            (i32.or (i32.load8_u (i32.add $place $i)) (i32.load8_u (i32.add $folds $i)))) (then
        (return 0)))
      (br_if $compare (i32.lt_s (local.tee $i (i32.add $i 1)) $length)))
    1)

  ;; Finds the needle wherever it lies wholly in [$at, $end), without overlaps, up to $room times. By place it
  ;; writes two numbers to $hits: the place and how many line feeds stand between $at and it. Behind them it writes
  ;; where to search on, and the line feeds up to there. Answers the number of places. Two of the needle's bytes
  ;; are compared at sixteen places at once, all of them where both agree.
  (func $find (param $at i32) (param $end i32) (param $needle i32) (param $folds i32) (param $length i32)
      (param $hits i32) (param $room i32) (result i32)
    (local $probe1 i32) (local $byte1 v128) (local $fold1 v128)
    (local $probe2 i32) (local $byte2 v128) (local $fold2 v128)
    (local $lineFeeds v128) (local $lines i32) (local $ends i32)
    (local $found i32) (local $place i32) (local $free i32) (local $inside i32) (local $hit i32)
    (local.set $probe1 (i32.sub $length 1))
    (local.set $probe2 (i32.shr_u $probe1 1))
    (local.set $byte1 (i8x16.splat (i32.load8_u (i32.add $needle $probe1))))
    (local.set $fold1 (i8x16.splat (i32.load8_u (i32.add $folds $probe1))))
    (local.set $byte2 (i8x16.splat (i32.load8_u (i32.add $needle $probe2))))
    (local.set $fold2 (i8x16.splat (i32.load8_u (i32.add $folds $probe2))))
    (local.set $lineFeeds (i8x16.splat 10))
    (local.set $hit $hits)
    (local.set $room (i32.add $hits (i32.shl $room 3)))
    (local.set $free $at)
    (local.set $end (i32.sub $end $probe1))
    (block $searched
      (loop $next
        (br_if $searched (i32.ge_s $at $end))
        (local.set $ends (i8x16.bitmask (i8x16.eq (v128.load $at) $lineFeeds)))
        (local.set $found (i8x16.bitmask (v128.and
          (i8x16.eq $byte1 (v128.or (v128.load (i32.add $at $probe1)) $fold1))
          (i8x16.eq $byte2 (v128.or (v128.load (i32.add $at $probe2)) $fold2)))))
        (if (i32.gt_s (i32.add $at 16) $end) (then
          (local.set $inside (i32.sub (i32.shl 1 (i32.sub $end $at)) 1))
          (local.set $ends (i32.and $ends $inside))
          (local.set $found (i32.and $found $inside))))
        (block $tried
          (loop $try
            (br_if $tried (i32.eq $found 0))
            (local.set $place (i32.add $at (i32.ctz $found)))
            (local.set $found (i32.and $found (i32.sub $found 1)))
            (br_if $try (i32.lt_s $place $free))
            (br_if $try (i32.eq (call $standsAt $place $needle $folds $length) 0))
            (i32.store $hit $place)
            (i32.store (i32.add $hit 4) (i32.add $lines (i32.popcnt
              (i32.and $ends (i32.sub (i32.shl 1 (i32.sub $place $at)) 1)))))
            (local.set $hit (i32.add $hit 8))
            (local.set $free (i32.add $place $length))
            (if (i32.eq $hit $room) (then
              ;; A needle holds no line feed.
              (i32.store $hit $free)
              (i32.store (i32.add $hit 4) (i32.load (i32.sub $hit 4)))
              (return (i32.shr_u (i32.sub $hit $hits) 3))))
            (br $try)))
        (local.set $lines (i32.add $lines (i32.popcnt $ends)))
        (local.set $at (i32.add $at 16))
        (br $next)))
    (if (i32.gt_s $end $free) (then (local.set $free $end)))
    (i32.store $hit $free)
    (i32.store (i32.add $hit 4) $lines)
    (i32.shr_u (i32.sub $hit $hits) 3))
`;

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

let program: object | undefined;
const spareBlocks: ByteBlock[] = [];

export function borrowBlock(): ByteBlock {
  return spareBlocks.pop() ?? createBlock();
}

export function returnBlock(block: ByteBlock): void {
  if (spareBlocks.length < MAX_SPARE_BLOCKS) spareBlocks.push(block);
}

function createBlock(): ByteBlock {
  program ??= new WebAssembly.Module(assemble(SOURCE, DATA_BYTES / PAGE_BYTES + 2));
  const { memory, skipLines, find } = new WebAssembly.Instance(program).exports as Program;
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
