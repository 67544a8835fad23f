/**
 * What modules of the text view keep from one paint to the next: records without functions, so that the `TextSurface` that
 * every module gets can hold them and depends on none.
 */

import type { TextPoint } from './text-points.ts';

export interface LongLineStore {
  font: string;
  /** The width of each UTF-16 unit in that font, in px; NaN until it is met. */
  readonly widths: Float32Array;
  readonly measured: Map<string, Float64Array>;
  /** The horizontal scroll position for which the rows in the page are cut; null when none is. */
  cutAt: number | null;
}

export interface WrappedStore {
  /** What `layoutOf` has answered: another answer makes all parts void. */
  layout: string;
  /** Characters of a display line, as measured last. */
  lineChars: number;
  readonly lines: Map<string, WrappedPart[]>;
  /** For each long row in the page, how much of it was above the viewport when it was drawn. */
  readonly drawnAt: Map<number, number>;
}

/** A part of a long wrapped line: what is laid out at a time, or a stretch that was never in sight. */
export interface WrappedPart {
  readonly from: number;
  /** Display lines up to the next part. Until they are laid out, an estimate that stays: what stands behind would move with it. */
  count: number;
  isLaidOut: boolean;
  /** Its first line continues the layout of the part before. */
  readonly joined: boolean;
}

export interface ReadingStore {
  point: ReadingPoint | null;
  /** The text is being moved back to the point: paints meanwhile are part of that. */
  returning: boolean;
}

/** The character at the top of the viewport, and when it stood there. */
export interface ReadingPoint extends TextPoint {
  /** Pixels from the viewport's top down to the character. */
  readonly below: number;
  readonly layout: string;
  /** The list's numbers of that time: others mean that the reader has moved, or that rows have other numbers. */
  readonly moves: number;
  readonly numbering: number;
}
