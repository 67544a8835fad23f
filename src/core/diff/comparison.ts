/** What comparing lines answers, and how it is done for texts that are in memory. */

import { alignLines } from './align.ts';
import { MAX_ALIGN_CHARS, MAX_ALIGN_LINES } from './alignment-limits.ts';
import { type DiffIgnore, normalizeLine } from './ignore.ts';
import { type DiffRuns, RunWriter } from './runs.ts';

export interface LineComparison {
  readonly runs: DiffRuns;
  /** Somewhere the texts differ too much: old lines stand there as removed, new ones as added. */
  readonly truncated: boolean;
  /** Not every line was compared with every other one. */
  readonly coarse: boolean;
  readonly blockAligned: boolean;
}

export function compareTexts(a: readonly string[], b: readonly string[], ignore: DiffIgnore): LineComparison {
  const areEqual = (i: number, j: number) =>
    a[i] === b[j] || normalizeLine(a[i]!, ignore) === normalizeLine(b[j]!, ignore);
  const shorter = Math.min(a.length, b.length);
  let prefix = 0;
  while (prefix < shorter && areEqual(prefix, prefix)) prefix++;
  let suffix = 0;
  while (suffix < shorter - prefix && areEqual(a.length - 1 - suffix, b.length - 1 - suffix)) suffix++;

  const restA = a.slice(prefix, a.length - suffix);
  const restB = b.slice(prefix, b.length - suffix);
  const chars = [...restA, ...restB].reduce((sum, line) => sum + line.length, 0);
  const coarse = Math.max(restA.length, restB.length) > MAX_ALIGN_LINES || chars > MAX_ALIGN_CHARS;
  let truncated = coarse;
  const write = new RunWriter();
  write.equal(0, 0, prefix);
  if (coarse) {
    write.removed(prefix, restA.length);
    write.added(prefix, restB.length);
  } else {
    const aligned = alignLines(restA, restB, { ignore });
    write.append(aligned.runs, prefix, prefix);
    truncated = aligned.truncated;
  }
  write.equal(a.length - suffix, b.length - suffix, suffix);
  return { runs: write.finish(), truncated, coarse, blockAligned: false };
}
