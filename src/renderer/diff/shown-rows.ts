/**
 * Which rows of a result show, and where. The list counts the rows it shows; changes, hits and the reader's place are told
 * in rows of the result, which mean the same whatever is folded. Only this module translates.
 */

import type { DiffHunk } from '../../bridge/families/diff.ts';
import {
  buildFoldPlan,
  type FoldPlace,
  foldPlanAt,
  foldPlanViewOfAligned,
  type RowRange,
  visibleIntervalsFromHunks,
  withExpandedIntervals,
} from '../../core/diff/fold.ts';

export interface ShownRows {
  /** Rows of the list. */
  readonly total: number;
  /** What stands in a row of the list; null beyond its end. */
  at(row: number): FoldPlace | null;
  /** The row of the list that shows a row of the result; null while it is folded. */
  find(aligned: number): number | null;
  /** The rows that are folded together with one; null for a row that shows. */
  foldAround(aligned: number): RowRange | null;
}

const unfolded = (aligned: number): FoldPlace => ({ aligned, foldCount: 0, foldStart: null });

export function allRows(total: number): ShownRows {
  const within = (row: number) => row >= 0 && row < total;
  return {
    total,
    at: (row) => (within(row) ? unfolded(row) : null),
    find: (aligned) => (within(aligned) ? aligned : null),
    foldAround: () => null,
  };
}

/** The changes with some equal rows around each, and what a person has unfolded. */
export function onlyDifferences(
  hunks: readonly DiffHunk[],
  total: number,
  context: number,
  opened: readonly RowRange[],
): ShownRows {
  const around = visibleIntervalsFromHunks(hunks, total, context);
  const plan = buildFoldPlan(withExpandedIntervals(around, opened, total), total);
  return {
    total: plan.total,
    at: (row) => foldPlanAt(plan, row),
    find: (aligned) => foldPlanViewOfAligned(plan, aligned),
    foldAround(aligned) {
      const fold = plan.segments.findLast(({ alignedStart }) => alignedStart <= aligned);
      return fold?.kind === 'folded' ? [fold.alignedStart, fold.alignedStart + fold.count - 1] : null;
    },
  };
}

/** All rows but those inside folded objects and arrays, whose first row stands for them. */
export function rowsOutside(folds: readonly RowRange[], total: number): ShownRows {
  const isHidden = new Uint8Array(total + 1);
  for (const [first, last] of folds) isHidden.fill(1, first, last + 1);
  const shown = Int32Array.from(isHidden.keys()).filter((row) => row < total && !isHidden[row]);
  return {
    total: shown.length,
    at: (row) => (row >= 0 && row < shown.length ? unfolded(shown[row]!) : null),
    find(aligned) {
      let low = 0;
      let high = shown.length;
      while (low < high) {
        const middle = (low + high) >>> 1;
        if (shown[middle]! < aligned) low = middle + 1;
        else high = middle;
      }
      return shown[low] === aligned ? low : null;
    },
    foldAround(aligned) {
      if (!isHidden[aligned]) return null;
      const first = isHidden.lastIndexOf(0, aligned) + 1;
      return [first, isHidden.indexOf(0, aligned) - 1];
    },
  };
}
