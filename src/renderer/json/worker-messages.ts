/**
 * What the page and its JSON worker send each other. Long lists travel in pieces, so that no single message holds up the
 * page: it answers input between two of them.
 */

import type { DetectOptions } from '../../core/json/detect.ts';
import type { JsonIssue, JsonLintResult } from '../../core/json/lint.ts';
import type { ViewLines } from '../../core/json/view-lines.ts';
import type { WholeText } from '../../core/json/whole.ts';

/** Reads the text sent before as one JSON value. */
export type JsonJob =
  | { readonly kind: 'read'; readonly firstLine: number; readonly options: DetectOptions }
  | { readonly kind: 'lint'; readonly firstLine: number; readonly strict: boolean };

/** The text, piece by piece, until the job itself. */
export type ToJsonWorker = string | JsonJob;

/** The long lists of the result come first, in pieces, and are empty in the result itself. */
export type FromJsonWorker =
  | { readonly kind: 'lines'; readonly lines: PackedLines }
  | { readonly kind: 'notes'; readonly notes: readonly JsonIssue[] }
  | { readonly kind: 'result'; readonly result: JobResults[keyof JobResults] };

export interface JobResults {
  readonly read: WholeText;
  readonly lint: JsonLintResult;
}

/** View lines as few large values: a line never holds a line feed. */
export interface PackedLines {
  readonly text: string;
  readonly originalLineNumbers: Int32Array;
  readonly depths: Int32Array;
}

export function packLines(lines: ViewLines, from: number, to: number): PackedLines {
  return {
    text: lines.lines.slice(from, to).join('\n'),
    originalLineNumbers: Int32Array.from(lines.originalLineNumbers.slice(from, to)),
    depths: Int32Array.from(lines.depths.slice(from, to)),
  };
}

/** What one message may hold: copying it takes the page a millisecond or two. */
export const PIECE_CHARS = 1 << 18;
const PIECE_ENTRIES = 5000;

/** Cuts a list of texts into such pieces; each ends with the text that fills it, however long that is. */
export function* piecesOf(
  count: number,
  charsOf: (index: number) => number,
): Generator<readonly [from: number, to: number]> {
  for (let from = 0; from < count; ) {
    let to = from;
    for (let chars = 0; to < count && to - from < PIECE_ENTRIES && chars < PIECE_CHARS; to++)
      chars += charsOf(to);
    yield [from, to];
    from = to;
  }
}
