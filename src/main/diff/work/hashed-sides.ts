/**
 * Aligns what is left of two files between their common ends, by the hashes of its lines. Only lines that have changed are
 * read as text, to find out which of them belong together.
 */

import type { HashedLines, Stretch } from '../../../bigfile/line-hashes.ts';
import { type AlignSide, alignSides } from '../../../core/diff/align.ts';
import { MAX_ALIGN_CHARS, MAX_ALIGN_WORK, MAX_UNCUT_LINES } from '../../../core/diff/alignment-limits.ts';
import { MAX_GRAM_LINES } from '../../../core/diff/anchors.ts';
import { matchBlocks } from '../../../core/diff/blocks.ts';
import type { LineComparison } from '../../../core/diff/comparison.ts';
import { commonStretches } from '../../../core/diff/cut.ts';
import { numberHashes } from '../../../core/diff/hash-numbers.ts';
import { NO_PAIRS, type Pairs, type Range } from '../../../core/diff/matching.ts';
import type { RunWriter } from '../../../core/diff/runs.ts';
import type { Both } from './job.ts';
import { LineTexts } from './line-texts.ts';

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
  const [a, b] = [sides[0].lines.hashes, sides[1].lines.hashes];
  const isLong = Math.max(countA, countB) > MAX_UNCUT_LINES;
  const common = isLong ? commonStretches(a.subarray(0, 2 * countA), b.subarray(0, 2 * countB)) : [];
  const rest = new RangeAligner(sides, keyOf, write, from);
  let [atA, atB] = [0, 0];
  for (const stretch of common) {
    rest.align({ aLo: atA, aHi: stretch.a, bLo: atB, bHi: stretch.b });
    write.equal(from + stretch.a, from + stretch.b, stretch.count);
    [atA, atB] = [stretch.a + stretch.count, stretch.b + stretch.count];
  }
  rest.align({ aLo: atA, aHi: countA, bLo: atB, bHi: countB });
  const { truncated, blockAligned } = rest;
  return { truncated, coarse: blockAligned, blockAligned };
}

/** Aligns one range after the other, within one limit for all of them. */
class RangeAligner {
  truncated = false;
  blockAligned = false;
  readonly #sides: Both<HashedSide>;
  readonly #keyOf: (text: string) => string;
  readonly #write: RunWriter;
  readonly #from: number;
  readonly #texts: Both<LineTexts>;
  readonly #work = { remaining: MAX_ALIGN_WORK };

  constructor(sides: Both<HashedSide>, keyOf: (text: string) => string, write: RunWriter, from: number) {
    const all = { left: MAX_ALIGN_CHARS };
    this.#sides = sides;
    this.#keyOf = keyOf;
    this.#write = write;
    this.#from = from;
    this.#texts = [new LineTexts(sides[0], all), new LineTexts(sides[1], all)];
  }

  align({ aLo, aHi, bLo, bHi }: Range): void {
    const [write, from] = [this.#write, this.#from];
    if (aLo === aHi || bLo === bHi) {
      write.removed(from + aLo, aHi - aLo);
      write.added(from + bLo, bHi - bLo);
      return;
    }
    const [a, b] = this.#sides;
    const numbers = numberHashes(
      a.lines.hashes.subarray(2 * aLo, 2 * aHi),
      b.lines.hashes.subarray(2 * bLo, 2 * bHi),
    );
    const inA = this.#side(0, aLo, numbers.a);
    const inB = this.#side(1, bLo, numbers.b);
    const options = { work: this.#work, giveUp: this.#matchLong };
    const { runs, truncated } = alignSides(inA, inB, numbers.count, options);
    write.append(runs, from + aLo, from + bLo);
    this.truncated ||= truncated;
  }

  #side(side: 0 | 1, from: number, numbers: Int32Array): AlignSide {
    const { blank } = this.#sides[side].lines;
    const texts = this.#texts[side];
    return {
      numbers,
      isBlank: (line) => blank[from + line] === 1,
      keyOf: (line) => this.#keyOf(texts.read(from + line)),
    };
  }

  /** Pairs the lines of a stretch that is beyond the limits of the search. */
  readonly #matchLong = (range: Range, a: Int32Array, b: Int32Array): Pairs => {
    if (Math.max(range.aHi - range.aLo, range.bHi - range.bLo) <= MAX_GRAM_LINES) return NO_PAIRS;
    this.blockAligned = true;
    return matchBlocks(range, a, b);
  };
}
