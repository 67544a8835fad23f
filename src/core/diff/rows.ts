/** Aligned rows: each holds a line of A, a line of B, or one of each that belong together. */

export type AlignStatus = 'equal' | 'added' | 'removed' | 'changed';

export interface AlignedRow {
  readonly status: AlignStatus;
  /** Null where the row has no line of that side. */
  readonly a: number | null;
  readonly b: number | null;
}

export interface DiffStats {
  readonly equal: number;
  readonly added: number;
  readonly removed: number;
  readonly changed: number;
  /** Only tables have any. */
  readonly changedCells: number;
}
