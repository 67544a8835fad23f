/** How much of a file one request for lines to edit may bring. */

export const EDIT_INITIAL = {
  /** UTF-16 units, one more for each line. */
  chars: 700_000,
  lines: 20_000,
} as const;
