/**
 * How much of two texts is aligned line by line. Beyond a limit the result gets coarser and says so; no pair of files is ever
 * refused for it. "Over" a limit means above it: the value itself is allowed. An interval is what is left of both files
 * between their common beginning and their common end.
 */

/** Inserted and deleted lines that one search may find: its memory grows with the square, to 4 MB. */
export const MAX_ALIGN_EDIT_DISTANCE = 1_000;
/** Steps of all searches of one alignment: below half a second. */
export const MAX_ALIGN_WORK = 20_000_000;
/** Lines of each side, where they are held as texts. */
export const MAX_ALIGN_LINES = 500_000;
/** UTF-16 units of the lines of both sides that are held as texts: catches few, very long ones. */
export const MAX_ALIGN_CHARS = 64_000_000;
/** Lines of each side, where 64 bits stand for each: all that is known of them takes 1 GB. */
export const MAX_HASHED_ALIGN_LINES = 12_000_000;
/** Lines of each side: longer texts are cut where they have a stretch in common. */
export const MAX_UNCUT_LINES = 100_000;

export function alignLimitMessage(count: number): string {
  return `对比差异区间单侧上限 ${MAX_ALIGN_LINES} 行，当前 ${count} 行`;
}
