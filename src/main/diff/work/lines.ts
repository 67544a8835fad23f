/**
 * Compares two files line by line, whatever their size: by their bytes from both ends, then what lies between by the hashes
 * of its lines. Only lines that have changed are read as text.
 */

import { commonEnds } from '../../../bigfile/common-ends.ts';
import { HashedLines, hashBytes, hashTexts, type Stretch } from '../../../bigfile/line-hashes.ts';
import { MAX_HASHED_ALIGN_LINES } from '../../../core/diff/alignment-limits.ts';
import type { LineComparison } from '../../../core/diff/comparison.ts';
import { type DiffIgnore, normalizeLine } from '../../../core/diff/ignore.ts';
import { haveOtherEnds } from '../../../core/diff/passed-over.ts';
import { RunWriter } from '../../../core/diff/runs.ts';
import type { EncodingId } from '../../../core/text/encodings.ts';
import { withFiles } from './compared-files.ts';
import { alignHashed, type HashedSide } from './hashed-sides.ts';
import { type Both, type ComparedFile, type DiffResult, resultOf } from './job.ts';
import { hasOpenEnd, isAllCommon, passedOverIn } from './passed-over.ts';
import type { Report } from './report.ts';

/**
 * `lineEnds` and `areSame` don't go into the result themselves but decide what `passedOver` says.
 * `possible` is told only where no row differs and nothing else was found, though the bytes do
 * differ.
 */
export function compareLineFiles(files: Both<ComparedFile>, ignore: DiffIgnore, report: Report): DiffResult {
  const { lineEnds, areSame, ...lines } = withFiles(files, (a, b) => compareLines(a, b, ignore, report));
  const result = resultOf('text', lines);
  const found = lineEnds ? (['line-ends'] as const) : [];
  const possible = [ignore === 'none' ? ('line-ends' as const) : ignore];
  return { ...result, passedOver: passedOverIn(files, result.stats, found, possible, areSame) };
}

export interface ComparedLines extends LineComparison {
  /** Equal lines end differently. */
  readonly lineEnds: boolean;
  /** Whether the bytes are the same, where that was looked at. */
  readonly areSame: boolean | undefined;
}

export function compareLines(a: Stretch, b: Stretch, ignore: DiffIgnore, report: Report): ComparedLines {
  // A byte-order mark changes nothing in the bytes after it, so UTF-8 with and without one can be
  // compared by bytes.
  const haveSameBytes = withoutMark(a.encoding) === withoutMark(b.encoding);
  const largest = Math.max(a.to - a.from, b.to - b.from);
  // Bytes of different encodings say nothing about equal lines, so then no ends are cut off and
  // every line goes through the hashes. `prefix` and `suffix` count lines.
  const ends = haveSameBytes
    ? commonEnds(a, b, (bytes) => report('trim', bytes, largest, 0, 0.45))
    : { prefix: 0, suffix: 0, a, b };
  const areSame = haveSameBytes ? isAllCommon(a, b, ends) : undefined;
  const keyOf = (text: string) => normalizeLine(text, ignore);
  const sideOf = (stretch: Stretch): HashedSide => {
    // Bytes are hashed only where equal bytes and equal lines mean the same; otherwise each line
    // is decoded and normalized first.
    const hashes = haveSameBytes && ignore === 'none' ? hashBytes(stretch) : hashTexts(stretch, keyOf);
    return { stretch, lines: new HashedLines(stretch.from, hashes) };
  };
  const sides = [sideOf(ends.a), sideOf(ends.b)] as const;
  const [inA, inB] = [sides[0].lines, sides[1].lines];

  const write = new RunWriter();
  // From here on, line i of `inA` and `inB` is line `prefix + i` of its file, and whatever is
  // written must add `prefix`.
  const prefix = ends.prefix + dropCommonStart(inA, inB);
  write.equal(0, 0, prefix);
  // A function, since the runs may be finished only after the last one is written, and the line
  // ends are asked for only once both sides have been read.
  const finish = () => ({
    runs: write.finish(),
    lineEnds: hasOpenEnd(a) !== hasOpenEnd(b) || haveOtherEnds(inA.lineEnds, inB.lineEnds),
    areSame,
  });
  const isShortA = readOn(sides[0], (done, total) => report('read-a', done, total, 0.45, 0.2));
  const isShortB = readOn(sides[1], (done, total) => report('read-b', done, total, 0.65, 0.2));
  report('align', 0, 1, 0.85, 0);
  // With too many lines on either side, everything between the common ends becomes one removed and
  // one added block. `countAll` is needed because `count` covers only the lines read so far.
  if (!isShortA || !isShortB) {
    const [linesA, linesB] = [inA.countAll(), inB.countAll()];
    write.removed(prefix, linesA);
    write.added(prefix, linesB);
    write.equal(prefix + linesA, prefix + linesB, ends.suffix);
    return { ...finish(), truncated: true, coarse: true, blockAligned: false };
  }
  // Comparing from the last line backwards needs both sides read to their end. With 10 and 12
  // lines and a tail of 3, 7 and 9 are left to align, and the tail follows at `prefix + 7` and
  // `prefix + 9`.
  const tail = commonTail(inA, inB);
  const counts = [inA.count - tail, inB.count - tail] as const;
  const aligned = alignHashed(sides, counts, keyOf, write, prefix);
  write.equal(prefix + counts[0], prefix + counts[1], tail + ends.suffix);
  return { ...finish(), ...aligned };
}

/** Answers whether there are few enough lines to be compared. */
function readOn(
  { lines, stretch: { from, to } }: HashedSide,
  onRead: (done: number, total: number) => void,
): boolean {
  // Reading stops as soon as the limit is passed, so the rest of a huge file isn't hashed here.
  while (lines.count <= MAX_HASHED_ALIGN_LINES && lines.readOn()) {
    onRead(lines.startOf(lines.count) - from, to - from);
  }
  return lines.count <= MAX_HASHED_ALIGN_LINES;
}

const withoutMark = (encoding: EncodingId) => (encoding === 'utf8-bom' ? 'utf8' : encoding);

function areEqual(a: HashedLines, i: number, b: HashedLines, j: number): boolean {
  return a.hashes[2 * i] === b.hashes[2 * j] && a.hashes[2 * i + 1] === b.hashes[2 * j + 1];
}

/** Keeps nothing of what is equal, so that two whole files may be. */
function dropCommonStart(a: HashedLines, b: HashedLines): number {
  let dropped = 0;
  for (;;) {
    // Only an empty side reads on. With 3 and 5 equal lines ready, 3 are dropped from both, and
    // the 2 left over wait for the next lines of the other side.
    if (a.count === 0) a.readOn();
    if (b.count === 0) b.readOn();
    const ready = Math.min(a.count, b.count);
    let equal = 0;
    while (equal < ready && areEqual(a, equal, b, equal)) equal++;
    a.drop(equal);
    b.drop(equal);
    dropped += equal;
    // Stops at the first difference, or when a side has no line even after reading on.
    if (ready === 0 || equal < ready) return dropped;
  }
}

function commonTail(a: HashedLines, b: HashedLines): number {
  const shorter = Math.min(a.count, b.count);
  let equal = 0;
  // The bound keeps a line of the shorter side from being matched twice.
  while (equal < shorter && areEqual(a, a.count - 1 - equal, b, b.count - 1 - equal)) equal++;
  return equal;
}
