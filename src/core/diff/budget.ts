/**
 * Every limit of the text comparison. Beyond one the result gets coarser and says so; no pair of files is ever refused for
 * it. "Over" a limit means above it: the value itself is allowed. An interval is what is left of both files between their
 * common beginning and their common end.
 */

// Aligning lines

/** Inserted and deleted lines that one search may find: its memory grows with the square, to 4 MB. */
export const MAX_ALIGN_EDIT_DISTANCE = 1_000;
/** Steps of all searches of one alignment: below half a second. */
export const MAX_ALIGN_WORK = 20_000_000;
/** Of each side, where lines are held as texts. */
export const MAX_ALIGN_LINES = 500_000;
/** UTF-16 units of the lines of both sides that are held as texts: catches few, very long ones. */
export const MAX_ALIGN_CHARS = 64_000_000;
/** Of each side, where 64 bits stand for each line: all that is known of them takes 1 GB. */
export const MAX_HASHED_ALIGN_LINES = 12_000_000;
/** Of each side: longer texts are cut where they have a stretch in common. */
export const MAX_UNCUT_LINES = 100_000;
export const MAX_ANCHOR_DEPTH = 64;

/** Windows of lines serve as anchors where no single line is unique, as in dialogues. */
export const GRAM_WINDOW = 8;
/** Lines of each side of a range: below, the search alone is cheap enough; above, the windows cost too much. */
export const MIN_GRAM_RANGE = 512;
export const MAX_GRAM_LINES = 300_000;

// Longer ranges in which no line is unique are compared in blocks

export const BLOCK_ALIGN_LINES = 1_000;
/** Of both sides, in changed blocks that are aligned line by line. */
export const MAX_BLOCK_DETAIL_ROWS = 100_000;

// Pairing removed with added lines

/** Removed times added lines of one run. */
export const MAX_PAIR_CANDIDATES = 4_096;
export const MIN_PAIR_SIMILARITY = 0.3;
/** UTF-16 units of a line. Its beginning tells as well which line it is, in a thousandth of the time. */
export const MAX_PAIR_CHARS = 10_000;

// Words within a changed line

/** UTF-16 units of each side. */
export const MAX_INLINE_DIFF_CHARS = 600;
export const MAX_INLINE_EDIT_DISTANCE = 256;
export const MAX_INLINE_WORK = 2_000_000;
/** The share of common text from which both sides are shown as one line. */
export const INLINE_INTERLEAVE_MIN_RATE = 0.34;
/** Characters of each side where old and new stand beside each other. */
export const INLINE_ARROW_SIDE_MAX_CHARS = 240;

// Finding, and telling the page

export const MAX_STATUS_ROWS = 200_000;
export const MAX_SEARCH_MATCHES = 5_000;
export const MAX_SEARCH_SCAN_ROWS = 2_000_000;
export const SEARCH_SCAN_WINDOW = 512;
export const SEARCH_BATCH_MATCHES = 200;
/** Windows without a hit after which the progress is told all the same. */
export const SEARCH_PROGRESS_WINDOWS = 16;

export function alignLimitMessage(count: number): string {
  return `对比差异区间单侧上限 ${MAX_ALIGN_LINES} 行，当前 ${count} 行`;
}
