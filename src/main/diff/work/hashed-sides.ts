/**
 * Aligns what is left of two files between their common ends, by the hashes of its lines. Only lines that have changed are
 * read as text, to find out which of them belong together.
 */

import { decode } from '../../../bigfile/decoder.ts';
import type { HashedLines, Stretch } from '../../../bigfile/line-hashes.ts';
import { readAt } from '../../../bigfile/reads.ts';
import { type AlignSide, alignSides } from '../../../core/diff/align.ts';
import { matchBlocks } from '../../../core/diff/blocks.ts';
import {
  MAX_ALIGN_CHARS,
  MAX_ALIGN_WORK,
  MAX_GRAM_LINES,
  MAX_PAIR_CHARS,
  MAX_UNCUT_LINES,
} from '../../../core/diff/budget.ts';
import type { LineComparison } from '../../../core/diff/comparison.ts';
import { commonStretches } from '../../../core/diff/cut.ts';
import { numberHashes } from '../../../core/diff/hash-numbers.ts';
import { NO_PAIRS, type Range } from '../../../core/diff/matching.ts';
import type { RunWriter } from '../../../core/diff/runs.ts';
import type { Both } from './job.ts';

export interface HashedSide {
  readonly stretch: Stretch;
  readonly lines: HashedLines;
}

/** Writes the rows of the first lines of both sides, `from` being their number in the files. */
export function alignHashed(
  sides: Both<HashedSide>,
  [countA, countB]: Both<number>,
  keyOf: (text: string) => string,
  write: RunWriter,
  from: number,
): Omit<LineComparison, 'runs'> {
  const [a, b] = sides.map(({ lines }) => lines.hashes) as [Int32Array, Int32Array];
  const texts = { left: MAX_ALIGN_CHARS };
  const readers = sides.map(({ stretch, lines }) => new LineTexts(stretch, lines, texts)) as [
    LineTexts,
    LineTexts,
  ];
  const work = { remaining: MAX_ALIGN_WORK };
  let [truncated, blockAligned] = [false, false];
  const giveUp = (range: Range, inA: Int32Array, inB: Int32Array) => {
    if (Math.max(range.aHi - range.aLo, range.bHi - range.bLo) <= MAX_GRAM_LINES) return NO_PAIRS;
    blockAligned = true;
    return matchBlocks(range, inA, inB);
  };

  function alignRange({ aLo, aHi, bLo, bHi }: Range): void {
    if (aLo === aHi || bLo === bHi) {
      write.removed(from + aLo, aHi - aLo);
      write.added(from + bLo, bHi - bLo);
      return;
    }
    const numbers = numberHashes(a.subarray(2 * aLo, 2 * aHi), b.subarray(2 * bLo, 2 * bHi));
    const sideOf = (side: 0 | 1, lo: number, numbersOfSide: Int32Array): AlignSide => ({
      numbers: numbersOfSide,
      isBlank: (line) => sides[side].lines.blank[lo + line] === 1,
      keyOf: (line) => keyOf(readers[side].read(lo + line)),
    });
    const aligned = alignSides(sideOf(0, aLo, numbers.a), sideOf(1, bLo, numbers.b), numbers.count, {
      work,
      giveUp,
    });
    write.append(aligned.runs, from + aLo, from + bLo);
    truncated ||= aligned.truncated;
  }

  let [atA, atB] = [0, 0];
  const isLong = Math.max(countA, countB) > MAX_UNCUT_LINES;
  const common = isLong ? commonStretches(a.subarray(0, 2 * countA), b.subarray(0, 2 * countB)) : [];
  for (const stretch of common) {
    alignRange({ aLo: atA, aHi: stretch.a, bLo: atB, bHi: stretch.b });
    write.equal(from + stretch.a, from + stretch.b, stretch.count);
    [atA, atB] = [stretch.a + stretch.count, stretch.b + stretch.count];
  }
  alignRange({ aLo: atA, aHi: countA, bLo: atB, bHi: countB });
  return { truncated, coarse: blockAligned, blockAligned };
}

/** No character takes more than four bytes. */
const MOST_LINE_BYTES = 4 * MAX_PAIR_CHARS;
/** Lines that follow each other closely are read together. */
const READ_AHEAD_BYTES = 64 * 1024;

/** The beginnings of lines, or "" once too much was read: such lines are paired by their places. */
class LineTexts {
  readonly #stretch: Stretch;
  readonly #lines: HashedLines;
  readonly #all: { left: number };
  #bytes = Buffer.alloc(0);
  /** The file offset of the first of them. */
  #from = 0;

  constructor(stretch: Stretch, lines: HashedLines, all: { left: number }) {
    this.#stretch = stretch;
    this.#lines = lines;
    this.#all = all;
  }

  read(line: number): string {
    const start = this.#lines.startOf(line);
    const end = Math.min(this.#lines.startOf(line + 1), start + MOST_LINE_BYTES);
    this.#all.left -= end - start;
    if (this.#all.left < 0) return '';
    const heldTo = this.#from + this.#bytes.length;
    if (start < this.#from || end > heldTo) {
      const { fd, to } = this.#stretch;
      const isNear = start >= this.#from && start <= heldTo + READ_AHEAD_BYTES;
      const length = Math.min(to - start, Math.max(end - start, isNear ? READ_AHEAD_BYTES : 0));
      this.#bytes = Buffer.allocUnsafe(length);
      this.#from = start;
      readAt(fd, this.#bytes, 0, length, start);
    }
    const bytes = this.#bytes.subarray(start - this.#from, end - this.#from);
    return decode(bytes, this.#stretch.encoding).replace(/\n$/, '');
  }
}
