/**
 * Says what is wrong with JSON text and never changes it. One text has at most one error, its first fault, and all its
 * notes; of line-wise JSON every row is read on its own, so that a broken row hides no other.
 */

import { type JsonErrorCode, type JsonNoteCode, JsonSyntaxError } from './faults.ts';
import { parseJson } from './parser.ts';

/** An error or note at its place in the file. */
export interface JsonIssue {
  /** Line of the file, from 0. */
  readonly line: number;
  /** Column within that line, from 1. */
  readonly col: number;
  readonly message: string;
  readonly code: JsonErrorCode | JsonNoteCode;
  /** Notes only: the offset within the text that was read. */
  readonly pos?: number;
}

export interface JsonLintResult {
  readonly ok: boolean;
  readonly errors: readonly JsonIssue[];
  readonly notes: readonly JsonIssue[];
  /** The number of texts or rows that were read. */
  readonly checked?: number;
  /** The file has rows that were not read. */
  readonly truncated?: boolean;
}

/** A row of the file, its line counted from 0. */
export interface SourceRow {
  readonly line: number;
  readonly text: string;
}

export interface LintOptions {
  readonly tolerant?: boolean;
}

/** `offsetLine` is the file line on which the text begins. */
export function lintJson(
  text: string,
  { offsetLine = 0, tolerant }: LintOptions & { readonly offsetLine?: number } = {},
): JsonLintResult {
  try {
    const { notes } = parseJson(text, { tolerant });
    return {
      ok: true,
      errors: [],
      notes: notes.map((note) => ({ ...note, line: offsetLine + note.line - 1 })),
    };
  } catch (fault) {
    if (!(fault instanceof JsonSyntaxError)) throw fault;
    const { line, col, message, code } = fault;
    return { ok: false, errors: [{ line: offsetLine + line - 1, col, message, code }], notes: [] };
  }
}

/** Blank rows are neither read nor counted. */
export function lintJsonLines(rows: readonly SourceRow[], { tolerant }: LintOptions = {}): JsonLintResult {
  const errors: JsonIssue[] = [];
  const notes: JsonIssue[] = [];
  let checked = 0;
  for (const { line, text } of rows) {
    if (text.trim() === '') continue;
    checked++;
    const result = lintJson(text, { offsetLine: line, tolerant });
    for (const error of result.errors) errors.push(error);
    for (const note of result.notes) notes.push(note);
  }
  return { ok: errors.length === 0, errors, notes, checked };
}
