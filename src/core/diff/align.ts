/**
 * Which line of one text corresponds to which of another. Every line of both stands in exactly one row, in its own order,
 * whatever the limits: where a stretch differs too much, its old lines are removed and its new ones added, and the result
 * says so.
 */

import { alignLimitMessage, MAX_ALIGN_LINES } from './alignment-limits.ts';
import { type CommonLinesOptions, commonLines } from './common-lines.ts';
import { type DiffIgnore, normalizeLine } from './ignore.ts';
import { Numbering } from './matching.ts';
import { type PairingOptions, pairChanges } from './pairing.ts';
import type { AlignStatus } from './rows.ts';
import { type DiffRun, type DiffRuns, RunWriter, runsFrom } from './runs.ts';

export interface AlignOptions extends PairingOptions, CommonLinesOptions {
  readonly ignore?: DiffIgnore;
  /** "content": blank lines are compared like any other. */
  readonly blankLines?: 'separator' | 'content';
}

export interface LineAlignment {
  readonly runs: DiffRuns;
  /** A stretch is shown as replaced, since it was beyond a limit. */
  readonly truncated: boolean;
}

/** One text, ready to be compared. */
export interface AlignSide {
  /** By line, a number below `count` that is the same for equal keys of both sides. */
  readonly numbers: Int32Array;
  isBlank(line: number): boolean;
  /** Asked for lines that have changed. */
  keyOf(line: number): string;
}

const isBlankLine = (line: string) => line.trim() === '';

export function alignLines(
  linesA: readonly string[],
  linesB: readonly string[],
  options: AlignOptions = {},
): LineAlignment {
  const most = Math.max(linesA.length, linesB.length);
  if (most > MAX_ALIGN_LINES) throw new RangeError(alignLimitMessage(most));
  const numbering = new Numbering();
  const sideOf = (lines: readonly string[]): AlignSide => {
    const keys = lines.map((line) => normalizeLine(line, options.ignore));
    return {
      numbers: numbering.of(keys),
      isBlank: (line) => isBlankLine(lines[line]!),
      keyOf: (line) => keys[line]!,
    };
  };
  return alignSides(sideOf(linesA), sideOf(linesB), numbering.count, options);
}

/** For lines that have numbers already. */
export function alignSides(
  a: AlignSide,
  b: AlignSide,
  count: number,
  options: AlignOptions = {},
): LineAlignment {
  const separate = options.blankLines !== 'content';
  const inA = contentOf(a, separate);
  const inB = contentOf(b, separate);
  const { runs, truncated } = alignContent(inA.numbers, inB.numbers, count, options);
  const paired = pairChanges(
    runs,
    {
      keyOfA: (place) => a.keyOf(inA.lines[place]!),
      keyOfB: (place) => b.keyOf(inB.lines[place]!),
      areEqual: (i, j) => inA.numbers[i] === inB.numbers[j],
    },
    options,
  );
  if (!separate) return { runs: paired, truncated };
  return { runs: keepBlanksBelow(putBlanksBack(paired, a, b, inA.lines, inB.lines), a, b), truncated };
}

interface Content {
  /** The line of each place. */
  readonly lines: Int32Array;
  readonly numbers: Int32Array;
}

function contentOf(side: AlignSide, withoutBlanks: boolean): Content {
  const lines = new Int32Array(side.numbers.length);
  const numbers = new Int32Array(lines.length);
  let places = 0;
  for (let line = 0; line < lines.length; line++) {
    if (withoutBlanks && side.isBlank(line)) continue;
    lines[places] = line;
    numbers[places++] = side.numbers[line]!;
  }
  return { lines: lines.subarray(0, places), numbers: numbers.subarray(0, places) };
}

function alignContent(a: Int32Array, b: Int32Array, count: number, options: AlignOptions): LineAlignment {
  const common = commonLines(a, b, count, options);
  const write = new RunWriter();
  let [atA, atB] = [0, 0];
  const writeUpTo = (toA: number, toB: number) => {
    write.removed(atA, toA - atA);
    write.added(atB, toB - atB);
  };
  for (let pair = 0; pair < common.a.length; pair++) {
    const [i, j] = [common.a[pair]!, common.b[pair]!];
    writeUpTo(i, j);
    write.equal(i, j);
    [atA, atB] = [i + 1, j + 1];
  }
  writeUpTo(a.length, b.length);
  return { runs: write.finish(), truncated: common.truncated };
}

/** Blank lines follow the line that they stood behind in their own text. They are never changed, only there or not. */
function putBlanksBack(
  runs: DiffRuns,
  a: AlignSide,
  b: AlignSide,
  linesOfA: Int32Array,
  linesOfB: Int32Array,
): DiffRuns {
  const write = new RunWriter();
  /** The next line of each side. */
  let [atA, atB] = [0, 0];

  function blanks(toA: number, toB: number): void {
    while (atA < toA && atB < toB && a.numbers[atA] === b.numbers[atB]) write.equal(atA++, atB++);
    write.removed(atA, toA - atA);
    write.added(atB, toB - atB);
    [atA, atB] = [toA, toB];
  }
  /** The number of the line in a place; behind the last one the end of the text. */
  const lineOf = (lines: Int32Array, place: number, { numbers }: AlignSide) =>
    place < lines.length ? lines[place]! : numbers.length;

  blanks(lineOf(linesOfA, 0, a), lineOf(linesOfB, 0, b));
  for (const run of runsFrom(runs)) {
    for (let at = 0; at < run.count; at++) {
      if (run.status === 'equal') write.equal(atA, atB);
      else if (run.status === 'changed') write.changed(atA, atB);
      else if (run.status === 'removed') write.removed(atA);
      else write.added(atB);
      if (run.a >= 0) atA++;
      if (run.b >= 0) atB++;
      blanks(
        run.a >= 0 ? lineOf(linesOfA, run.a + at + 1, a) : atA,
        run.b >= 0 ? lineOf(linesOfB, run.b + at + 1, b) : atB,
      );
    }
  }
  return write.finish();
}

/** Where both texts have blank lines below what was added or removed, these have stayed: only what stands above them is new. */
function keepBlanksBelow(runs: DiffRuns, a: AlignSide, b: AlignSide): DiffRuns {
  const write = new RunWriter();
  /** Since the last row that both sides have. */
  let gap: DiffRun[] = [];

  function writeGap(endA: number, endB: number): void {
    const linesOf = (status: AlignStatus) =>
      gap.reduce((sum, run) => sum + (run.status === status ? run.count : 0), 0);
    let [removed, added, kept] = [linesOf('removed'), linesOf('added'), 0];
    while (
      removed > 0 &&
      added > 0 &&
      a.isBlank(endA - kept - 1) &&
      a.numbers[endA - kept - 1] === b.numbers[endB - kept - 1]
    ) {
      [removed, added, kept] = [removed - 1, added - 1, kept + 1];
    }
    for (const run of gap) {
      const count = Math.min(run.count, run.status === 'removed' ? removed : added);
      if (run.status === 'removed') {
        write.removed(run.a, count);
        removed -= count;
      } else {
        write.added(run.b, count);
        added -= count;
      }
    }
    write.equal(endA - kept, endB - kept, kept);
    gap = [];
  }

  for (const run of runsFrom(runs)) {
    if (run.status === 'removed' || run.status === 'added') {
      gap.push(run);
      continue;
    }
    writeGap(run.a, run.b);
    write[run.status](run.a, run.b, run.count);
  }
  writeGap(a.numbers.length, b.numbers.length);
  return write.finish();
}
