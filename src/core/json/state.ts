/**
 * What is known of a file's JSON, one record for each text view and emptied for every file. Marks of faults need no more of
 * JSON than this, so every page has it; what shows formatted JSON is loaded with the first.
 */

import type { JsonShapeDetection } from './detect.ts';
import type { FoldRanges } from './fold-ranges.ts';
import type { JsonIssue, JsonLintResult } from './lint.ts';
import type { JsonProjection } from './view-lines.ts';
import type { JsonWindowState } from './window.ts';

export type StoredLint = JsonLintResult & { readonly shape: string };

export interface JsonViewState {
  detect: JsonShapeDetection | null;
  /** The expansion of a whole text. Never set together with `window`. */
  expanded: JsonProjection | null;
  window: JsonWindowState | null;
  /** By file line; a later error of a line replaces the earlier one. */
  errors: Map<number, JsonIssue>;
  notes: Map<number, JsonIssue[]>;
  lint: StoredLint | null;
  /** View lines of the collapsed heads: in a whole text all view lines have the same file line. */
  collapsed: Set<number>;
  /** The folds of `expanded`, found when they are first asked for. */
  foldRanges: FoldRanges | null;
}

export const createJsonState = (): JsonViewState => ({
  detect: null,
  expanded: null,
  window: null,
  errors: new Map(),
  notes: new Map(),
  lint: null,
  collapsed: new Set(),
  foldRanges: null,
});

export function reset(state: JsonViewState): void {
  Object.assign(state, createJsonState());
}

/** Replaces all issues, also those that expanding had found. */
export function storeLint(state: JsonViewState, result: JsonLintResult, shape: string): StoredLint {
  state.lint = { ...result, shape };
  state.errors.clear();
  state.notes.clear();
  addIssues(state, result);
  return state.lint;
}

/** A later error of a line replaces the earlier one. */
export function addIssues(
  { errors, notes }: JsonViewState,
  found: Pick<JsonLintResult, 'errors' | 'notes'>,
): void {
  for (const error of found.errors) errors.set(error.line, error);
  for (const note of found.notes) {
    const known = notes.get(note.line);
    if (known) known.push(note);
    else notes.set(note.line, [note]);
  }
}

export const errorAt = ({ errors }: JsonViewState, line: number): JsonIssue | null =>
  errors.get(line) ?? null;
export const notesAt = ({ notes }: JsonViewState, line: number): readonly JsonIssue[] =>
  notes.get(line) ?? [];
