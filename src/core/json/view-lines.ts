/**
 * Turns file rows into the view lines of the JSON mode. Every view line keeps the file line it comes from, so that jumps,
 * marks and reading positions go on working on file lines. What can't be expanded is passed on as it stands: formatting
 * never hides the file.
 */

import { findEmbeddedJson } from './embedded.ts';
import { type FormatError, formatJson, type JsonFormatResult } from './format.ts';
import type { JsonIssue, SourceRow } from './lint.ts';

export interface ViewLines {
  readonly lines: readonly string[];
  /** The file line of each view line; it never decreases. */
  readonly originalLineNumbers: readonly number[];
  /** The nesting level of each view line; 0 for rows passed on as they stand. */
  readonly depths: readonly number[];
}

export interface JsonProjection extends ViewLines {
  /** On the file lines that failed to expand. */
  readonly errors: readonly JsonIssue[];
  /** On the file lines that their view lines map to; column and offset count within the expanded text. */
  readonly notes: readonly JsonIssue[];
  readonly truncated: boolean;
}

export interface ProjectOptions {
  /** A detected shape; any but "whole", "lines" and "embedded" passes every row on. */
  readonly shape?: string;
  readonly tolerant?: boolean;
}

interface Output {
  readonly lines: string[];
  readonly originalLineNumbers: number[];
  readonly depths: number[];
  readonly errors: JsonIssue[];
  readonly notes: JsonIssue[];
  truncated: boolean;
}

export function projectJson(rows: readonly SourceRow[], options: ProjectOptions = {}): JsonProjection {
  const out: Output = {
    lines: [],
    originalLineNumbers: [],
    depths: [],
    errors: [],
    notes: [],
    truncated: false,
  };
  if (options.shape === 'whole') projectWhole(out, rows, options);
  else if (options.shape === 'lines') for (const row of rows) projectLine(out, row, options);
  else if (options.shape === 'embedded') for (const row of rows) projectEmbedded(out, row, options);
  else for (const row of rows) addLine(out, row.text, row.line);
  return out;
}

/** All view lines map to the first row: exact for one long row, and no table as large as the file is kept for others. */
function projectWhole(out: Output, rows: readonly SourceRow[], options: ProjectOptions): void {
  const base = rows[0]?.line ?? 0;
  const result = formatJson(rows.map((row) => row.text).join('\n'), options);
  if (result.error) {
    for (const row of rows) addLine(out, row.text, row.line);
    out.errors.push(issueAt(base + result.error.line - 1, result.error));
    return;
  }
  addFormatted(out, result, base);
}

function projectLine(out: Output, { text, line }: SourceRow, options: ProjectOptions): void {
  const result = text.trim() === '' ? null : formatJson(text, options);
  if (!result?.ok) addLine(out, text, line);
  if (result?.error) out.errors.push(issueAt(line, result.error));
  if (!result?.ok) return;
  addFormatted(out, result, line);
}

/** Only the first fragment is expanded: several would give one row two separate runs of view lines. */
function projectEmbedded(out: Output, { text, line }: SourceRow, options: ProjectOptions): void {
  const fragment = findEmbeddedJson(text)[0];
  const result = fragment && formatJson(fragment.text, options);
  if (!result?.ok) {
    addLine(out, text, line);
    return;
  }
  const head = text.slice(0, fragment!.start).trimEnd();
  const tail = text.slice(fragment!.end).trimStart();
  if (head !== '') addLine(out, head, line);
  addFormatted(out, result, line);
  if (tail !== '') addLine(out, tail, line);
}

function addLine(out: Output, text: string, line: number, depth = 0): void {
  out.lines.push(text);
  out.originalLineNumbers.push(line);
  out.depths.push(depth);
}

function addFormatted(out: Output, { lines, notes, truncated }: JsonFormatResult, line: number): void {
  for (const { text, depth } of lines) addLine(out, text, line, depth);
  for (const note of notes) out.notes.push({ ...note, line });
  out.truncated ||= truncated;
}

const issueAt = (line: number, { col, message, code }: FormatError): JsonIssue => ({
  line,
  col,
  message,
  code,
});
