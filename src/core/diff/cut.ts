/**
 * Cuts two long texts at the stretches that both have: what is left between them is short, and is compared by itself. Lines
 * that stand exactly once on each side lead to the stretches. Every so many-th of them is enough, chosen by what it says, so
 * that both sides choose the same.
 */

import { Anchors } from './anchors.ts';
import { type Hashes, numberHashes } from './hash-numbers.ts';

/** Lines that are equal, one after the other. */
export interface CommonStretch {
  readonly a: number;
  readonly b: number;
  readonly count: number;
}

/** A power of two: of so many lines one leads. */
const LEADING_SHARE = 32;
/** Shorter stretches are left to the comparison of what lies around them. */
const LEAST_STRETCH = 256;

/** Rising on both sides. None where no line stands once. */
export function commonStretches(a: Hashes, b: Hashes): CommonStretch[] {
  const [leadA, leadB] = [leadingLines(a), leadingLines(b)];
  const numbers = numberHashes(hashesOf(a, leadA), hashesOf(b, leadB));
  const whole = { aLo: 0, aHi: leadA.length, bLo: 0, bHi: leadB.length };
  const anchors = new Anchors(numbers.a, numbers.b, numbers.count).find(whole);
  const areEqual = (i: number, j: number) => a[2 * i] === b[2 * j] && a[2 * i + 1] === b[2 * j + 1];

  const stretches: CommonStretch[] = [];
  const [countA, countB] = [a.length / 2, b.length / 2];
  /** Behind the last stretch. */
  let [atA, atB] = [0, 0];
  for (const [at, place] of anchors.a.entries()) {
    let [i, j] = [leadA[place]!, leadB[anchors.b[at]!]!];
    if (i < atA || j < atB) continue;
    let [endA, endB] = [i, j];
    while (endA < countA && endB < countB && areEqual(endA, endB)) {
      endA++;
      endB++;
    }
    while (i > atA && j > atB && areEqual(i - 1, j - 1)) {
      i--;
      j--;
    }
    if (endA - i < LEAST_STRETCH) continue;
    stretches.push({ a: i, b: j, count: endA - i });
    [atA, atB] = [endA, endB];
  }
  return stretches;
}

function leadingLines(hashes: Hashes): Int32Array {
  const lines: number[] = [];
  for (let line = 0; 2 * line < hashes.length; line++) {
    if ((hashes[2 * line + 1]! & (LEADING_SHARE - 1)) === 0) lines.push(line);
  }
  return Int32Array.from(lines);
}

function hashesOf(hashes: Hashes, lines: Int32Array): Hashes {
  const found = new Int32Array(2 * lines.length);
  for (const [at, line] of lines.entries()) {
    found[2 * at] = hashes[2 * line]!;
    found[2 * at + 1] = hashes[2 * line + 1]!;
  }
  return found;
}
