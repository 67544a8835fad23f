/**
 * Works on one slice of a file by itself. The verdict on a line is always the query's; needles only spare the lines
 * that can't match.
 */

import type { EncodingId } from '../../core/text/encodings.ts';
import { type CompiledQuery, compileQuery, type QuerySpec } from '../../core/text/query.ts';
import { lineStartFrom } from '../line-pieces.ts';
import { type LineVisitor, walkLines } from '../line-walker.ts';
import { needlesOf } from '../needles.ts';
import type { FileSource } from '../reads.ts';
import type { Needle } from '../simd/byte-block.ts';
import type { Slice, SliceResult } from './tasks.ts';

/** Null for a slice in which no line begins. */
export type SliceWork<Found> = (source: FileSource, slice: Slice) => SliceResult<Found> | null;

/**
 * Tells whoever waits for a slice that it gets on. `beat[0]` grows before and after every line that is put to a
 * query: it is odd while an expression runs. `beat[1]` is the length of that line.
 */
export type Heartbeat = Int32Array;
export const HEARTBEAT_LENGTH = 2;

/** What every task with a query is made of. */
export interface Matcher {
  readonly query: CompiledQuery;
  readonly encoding: EncodingId;
  readonly needles: readonly Needle[] | undefined;
  readonly beat: Heartbeat;
}

export function matcherOf(
  { query, encoding }: { readonly query: QuerySpec; readonly encoding: EncodingId },
  beat: Heartbeat,
): Matcher {
  const compiled = compileQuery(query, encoding);
  return { query: compiled, encoding, needles: needlesOf(compiled, encoding), beat };
}

export function sliceStart(source: FileSource, { from, to, exact }: Slice): number {
  return exact ? from : lineStartFrom(source, from, to);
}

/** Puts the lines of a slice that may match to a visitor. */
export function visitSlice<Found>(
  source: FileSource,
  slice: Slice,
  { encoding, needles, beat }: Matcher,
  visit: LineVisitor,
  found: () => Found,
): SliceResult<Found> | null {
  const fromByte = sliceStart(source, slice);
  if (fromByte < 0) return null;
  let tooLong = -1;
  const end = walkLines(
    source,
    (text, line, start, raw) => {
      beat[1] = text.length;
      beat[0]!++;
      const answer = visit(text, line, start, raw);
      beat[0]!++;
      return answer;
    },
    {
      fromByte,
      fromLine: slice.line,
      budgetBytes: slice.to - fromByte,
      encoding,
      needles,
      onTooLong: (line) => {
        if (tooLong < 0) tooLong = line - slice.line;
      },
    },
  );
  const { nextByte: next, nextLine, shortened } = end;
  return { next, lines: nextLine - slice.line, shortened, tooLong, found: found() };
}
