/** The tasks that find something in a slice: hits, matching lines, their texts, the lines a replacement changes. */

import { findMatches, replaceInLine, testLine } from '../../core/text/query.ts';
import { makeByteScanner } from '../byte-scanner.ts';
import { bytePositions } from '../character-bytes.ts';
import { lineStartFrom } from '../line-pieces.ts';
import type { RawLine } from '../line-walker.ts';
import { exactNeedle } from '../needles.ts';
import { endsWithLineFeed, type FileSource } from '../reads.ts';
import type { Needle } from '../simd/byte-block.ts';
import { fileOffsets, lineNumbers } from './number-list.ts';
import { packTexts } from './packed-texts.ts';
import { type Heartbeat, matcherOf, type SliceWork, sliceStart, visitSlice } from './slices.ts';
import type { Changes, Hits, Rows, Slice, SliceResult, Task } from './tasks.ts';

/**
 * Each task is prepared once and then answers slice by slice with line numbers, byte offsets or
 * texts. Where the query comes down to one exact needle, hits and matching lines are found in the
 * raw bytes by `scanRaw`; otherwise, and for rows and changes in any case, `visitSlice` decodes
 * the lines that may match. The lists are made anew for each slice, and limits hold for a slice,
 * not for the whole pass. Line numbers count on from `slice.line`.
 */
export function findHits(task: Task<'hits'>, beat: Heartbeat): SliceWork<Hits> {
  const matcher = matcherOf(task, beat);
  const { query, encoding } = matcher;
  const needle = exactNeedle(query, encoding);
  if (needle) return findRawHits(needle, task.limit);

  return (source, slice) => {
    const lines = lineNumbers();
    const bytes = fileOffsets();
    const nextLines = fileOffsets();
    const visit = (text: string, line: number, start: number, raw: RawLine) => {
      // Asked before a line, never within one, so its hits are taken whole: with a limit of 10 and
      // 9 hits so far, a line with 5 more makes 14, and the next line put to the visitor ends the
      // walk.
      if (lines.count >= task.limit) return false;
      const matches = findMatches(text, query);
      if (matches.length === 0) return true;
      const positionOf = bytePositions(raw, text.length, encoding);
      const next = nextLineStart(start, raw, source.size);
      for (const match of matches) {
        lines.push(line);
        bytes.push(start + positionOf(match.start) - raw.from);
        nextLines.push(next);
      }
      return true;
    };
    const found = () => ({ lines: lines.take(), bytes: bytes.take(), nextLines: nextLines.take() });
    return visitSlice(source, slice, matcher, visit, found);
  };
}

function findRawHits(needle: Needle, limit: number): SliceWork<Hits> {
  return (source, slice) => {
    const lines = lineNumbers();
    const bytes = fileOffsets();
    const collect = (byte: number, line: number) => {
      // Lets one hit more than the limit in: with a limit of 10, the eleventh is kept and the
      // twelfth stops the scan.
      if (lines.count > limit) return false;
      lines.push(line);
      bytes.push(byte);
      return true;
    };
    return scanRaw(source, slice, needle, collect, () => ({
      lines: lines.take(),
      bytes: bytes.take(),
      nextLines: null,
    }));
  };
}

export function findLines(task: Task<'lines'>, beat: Heartbeat): SliceWork<Uint32Array<ArrayBuffer>> {
  const matcher = matcherOf(task, beat);
  const needle = exactNeedle(matcher.query, matcher.encoding);
  return (source, slice) => {
    const lines = lineNumbers();
    if (needle) {
      let last = -1;
      const collect = (_byte: number, line: number) => {
        if (line !== last) lines.push(line);
        last = line;
      };
      const result = scanRaw(source, slice, needle, collect, lines.take);
      // A scan counts line feeds, and the file's last line may have none.
      const unterminated = result?.next === source.size && !endsWithLineFeed(source);
      // A slice with "a", a line feed and "b" at the end of the file has one line feed but two
      // lines. A null result passes through unchanged.
      return unterminated ? { ...result, lines: result.lines + 1 } : result;
    }
    const visit = (text: string, line: number) => {
      if (testLine(text, matcher.query)) lines.push(line);
    };
    return visitSlice(source, slice, matcher, visit, lines.take);
  };
}

/** Finds a plain text without decoding a line. */
function scanRaw<Found>(
  source: FileSource,
  slice: Slice,
  needle: Needle,
  onHit: (byte: number, line: number) => unknown,
  found: () => Found,
): SliceResult<Found> | null {
  const from = sliceStart(source, slice);
  if (from < 0) return null;
  // The scan runs on to the first line start from `slice.to` on, where a following slice that
  // isn't exact begins. With lines starting at 90 and 130, a slice up to 100 ends at 130, so no
  // hit is missed or found twice. Without such a start it ends with the file.
  const end = lineStartFrom(source, slice.to, source.size);
  const size = end < 0 ? source.size : end;
  const scanner = makeByteScanner({ fd: source.fd, size }, needle, { byte: from, line: slice.line });
  try {
    // The work is done in the condition: step by step until the scanner is through or `onHit`
    // returns false.
    while (!scanner.done && !scanner.step(onHit).stopped);
    const { byte: next, line } = scanner.resumePoint();
    const lines = line - slice.line;
    // Only a scan that is through can be shortened; one that a hit stopped also ends before
    // `size`.
    return { next, lines, shortened: scanner.done && next < size, tooLong: -1, found: found() };
  } finally {
    scanner.close();
  }
}

export function findRows(task: Task<'rows'>, beat: Heartbeat): SliceWork<Rows> {
  const matcher = matcherOf(task, beat);
  return (source, slice) => {
    const lines = lineNumbers();
    const texts: string[] = [];
    let units = 0;
    let total = 0;
    const visit = (text: string, line: number) => {
      if (!testLine(text, matcher.query)) return;
      total++;
      // Stands after the count, so `total` covers lines that aren't collected too. The caps are
      // checked before a text is added, so the last one may go beyond: at 990 of 1000 units a line
      // of 500 still gets in.
      if (slice.countOnly || texts.length >= task.limit || units >= task.maxUnits) return;
      lines.push(line);
      texts.push(text);
      units += text.length;
    };
    const found = () => ({ ...packTexts(texts), lines: lines.take(), total });
    return visitSlice(source, slice, matcher, visit, found);
  };
}

export function findChanges(task: Task<'changes'>, beat: Heartbeat): SliceWork<Changes> {
  const matcher = matcherOf(task, beat);
  return (source, slice) => {
    const lines = lineNumbers();
    const counts = lineNumbers();
    const nextLines = fileOffsets();
    const texts: string[] = [];
    let total = 0;
    let occurrences = 0;
    const visit = (before: string, line: number, start: number, raw: RawLine) => {
      const { text: after, count } = replaceInLine(before, matcher.query, task.replacement);
      if (count === 0) return;
      total++;
      occurrences += count;
      // Totals are already counted here; only the samples are limited.
      if (slice.countOnly || lines.count >= task.limit) return;
      lines.push(line);
      counts.push(count);
      nextLines.push(nextLineStart(start, raw, source.size));
      // A count above 0 guarantees a first match. Up to its start both texts are the same, so one
      // index serves for both excerpts.
      const change = findMatches(before, matcher.query, 1)[0]!.start;
      // Two texts for each line: those of `lines[i]` are at 2i before the change and at 2i + 1
      // after it.
      texts.push(excerpt(before, change), excerpt(after, change));
    };
    const found = () => ({
      ...packTexts(texts),
      lines: lines.take(),
      counts: counts.take(),
      nextLines: nextLines.take(),
      total,
      occurrences,
    });
    return visitSlice(source, slice, matcher, visit, found);
  };
}

/** A line that is longer is shown from a little before its first change: whole, it would hold up the window. */
const LONGEST_SAMPLE = 16 * 1024;
const BEFORE_CHANGE = 100;

/**
 * A change at 20000 in a text of 50000 units shows 19900 to 36284 with an ellipsis on both sides;
 * a change at 50 starts from 0 and has one only at the end. The texts before and after are
 * measured separately, so one may be cut and the other whole.
 */
function excerpt(text: string, change: number): string {
  if (text.length <= LONGEST_SAMPLE) return text;
  const from = Math.max(0, change - BEFORE_CHANGE);
  const to = from + LONGEST_SAMPLE;
  return `${from > 0 ? '…' : ''}${text.slice(from, to)}${to < text.length ? '…' : ''}`;
}

/**
 * `to` excludes the line feed, hence the 1. A last line without one would end up past the file: 5
 * bytes from 15 in a file of 20 give 21, held to 20.
 */
function nextLineStart(start: number, { from, to }: RawLine, size: number): number {
  return Math.min(size, start + to - from + 1);
}
