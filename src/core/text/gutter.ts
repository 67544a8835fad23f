/**
 * How many digits the line-number column needs. The basis is the largest number that the view can ever show, not the
 * largest on the screen, so the column keeps its width while the text scrolls.
 */

const MIN_DIGITS = 1;

export interface GutterRequest {
  /** Lines of the view. */
  readonly totalLines?: number;
  /** Lines of the file: a filtered view shows their numbers. */
  readonly sourceLines?: number;
  readonly filtered?: boolean;
}

/** `maxLineNumber` counts from 1, as it is shown: 1,000 lines take four digits. */
export function digitsOf(maxLineNumber: number): number {
  const largest = Math.floor(maxLineNumber);
  return Number.isFinite(largest) && largest >= 1 ? String(largest).length : MIN_DIGITS;
}

function gutterBasis({ totalLines, sourceLines, filtered }: GutterRequest = {}): number {
  return filtered ? Math.max(countOf(sourceLines), countOf(totalLines)) : countOf(totalLines);
}

export function gutterDigits(request?: GutterRequest): number {
  return digitsOf(gutterBasis(request));
}

function countOf(lines = 0): number {
  return Math.max(0, Math.floor(lines) || 0);
}
