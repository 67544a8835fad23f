/**
 * The limits and settings of comparing tables. What is inferred by them is only a default: a person may name the key, or have
 * the lines compared instead.
 */

/** "semantic": 1.0 is 1. "exact": every character counts. */
const DIFF_COMPARE = Object.freeze({ SEMANTIC: 'semantic', EXACT: 'exact' });
export type DiffCompare = (typeof DIFF_COMPARE)[keyof typeof DIFF_COMPARE];
export const DEFAULT_DIFF_COMPARE: DiffCompare = DIFF_COMPARE.SEMANTIC;

/** Keys of each side, beyond which large tables are compared by their lines. */
export const MAX_TABLE_KEYS = 2_000_000;

// Tables that have less in common are better compared as text

/** The share of common columns among all. */
export const MIN_COLUMN_OVERLAP = 0.5;
/** Header rows that one side has more than the other. */
export const MAX_HEADER_DEPTH_GAP = 2;

// Showing a changed cell; values are measured in UTF-16 units

export const CELL_ARROW_SIDE_MAX_CHARS = 60;
/** Columns that the spoken description of a row names. */
export const CELL_SR_MAX_COLS = 2;
export const CELL_SR_VALUE_MAX_CHARS = 24;
