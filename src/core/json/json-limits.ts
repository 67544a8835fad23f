/**
 * Every limit of the JSON view. Formatting is the one change that turns a single file line into many view lines:
 * each number here bounds a consequence of that.
 */

import { V8_MAX_STRING_CHARS } from '../text/large-file-limits.ts';

// Hard limits: the format and other features rest on them.

/** Spaces per level. With `MAX_EXPAND_DEPTH` it keeps the deepest level inside the text column (64 columns). */
export const INDENT_WIDTH = 2;
/** The deepest level written line by line; a deeper container becomes one summary line. */
export const MAX_EXPAND_DEPTH = 32;
/** The deepest level that is read at all. */
export const MAX_PARSE_DEPTH = 4 * MAX_EXPAND_DEPTH;
/** View lines that one formatting, of a whole text or of one row, may produce. */
export const MAX_VIEW_LINES_PER_SOURCE = 200_000;
/** File rows in one block of the block window. */
export const JSON_WINDOW_BLOCK_ROWS = 512;
/** Rows that must have been expanded before their mean of view lines counts as known. */
export const JSON_WINDOW_MIN_SAMPLE_ROWS = 64;
/** Blocks that keep their expanded text. */
export const JSON_WINDOW_MAX_BLOCKS = 48;
/** Errors, and separately notes, that a check of line-wise JSON collects before it stops. */
export const MAX_LINT_ENTRIES = 500;
/**
 * The largest file, in bytes, that is read into one text to be expanded or checked as a whole. Formatted text is 1.4
 * to 2.6 times its source: an eighth of the longest string leaves room for it.
 */
export const MAX_WHOLE_EXPAND_BYTES = Math.floor(V8_MAX_STRING_CHARS / 8);

// Thresholds of detection.

/** Share of the sampled rows that must each look like one JSON value. */
export const JSONL_HIT_RATE = 0.8;
/** Rows looked at: those of the first screen, so that detection reads nothing. */
export const SNIFF_LINES = 200;
/** The shortest piece of a row that counts as JSON inside other text. */
export const MIN_EMBEDDED_CHARS = 24;

export function canExpandWhole(byteSize: number): boolean {
  return byteSize >= 0 && byteSize <= MAX_WHOLE_EXPAND_BYTES;
}

export function fitsViewLineBudget(viewLineCount: number): boolean {
  return viewLineCount <= MAX_VIEW_LINES_PER_SOURCE;
}
