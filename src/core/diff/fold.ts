/**
 * Which rows stay visible when only differences are shown, and where. A run of equal rows far from any change folds into
 * one ruler. A plan has one segment a run: its size follows the changes, never the rows.
 */

/** Rows of the comparison from the first to the last, both included. */
export type RowRange = readonly [first: number, last: number];

export interface FoldSegment {
  /** "folded": its rows share one row of the view, the ruler. */
  readonly kind: 'visible' | 'folded';
  /** The first row of the view. */
  readonly start: number;
  /** Rows of the comparison, at least one. */
  readonly count: number;
  /** The first of them. */
  readonly alignedStart: number;
}

export interface FoldPlan {
  /** They cover all rows in order. */
  readonly segments: readonly FoldSegment[];
  /** Rows of the view. */
  readonly total: number;
}

/** What stands in a row of the view: a row of the comparison, or a ruler over some of them. */
export type FoldPlace =
  | { readonly aligned: number; readonly foldCount: 0; readonly foldStart: null }
  | { readonly aligned: null; readonly foldCount: number; readonly foldStart: number };

export const DEFAULT_FOLD_CONTEXT = 3;

export function visibleIntervalsFromHunks(
  hunks: readonly RowRange[],
  total: number,
  context = DEFAULT_FOLD_CONTEXT,
): RowRange[] {
  const around = Math.max(0, Math.trunc(context) || 0);
  return merge(
    hunks.map((hunk) => {
      const [first, last] = inOrder(hunk);
      return [first - around, last + around];
    }),
    total,
  );
}

/** The intervals, with what a person has unfolded. */
export function withExpandedIntervals(
  intervals: readonly RowRange[],
  unfolded: readonly RowRange[],
  total: number,
): RowRange[] {
  return merge([...intervals, ...unfolded], total);
}

/** Rising, within the rows, and with at least one row between two of them. */
function merge(ranges: readonly RowRange[], total: number): RowRange[] {
  if (!(total > 0)) return [];
  const within = (row: number) => Math.min(total - 1, Math.max(0, Math.floor(row)));
  const sorted = ranges
    .map((range) => inOrder(range).map(within) as unknown as RowRange)
    .sort(([a], [b]) => a - b);
  const merged: [number, number][] = [];
  for (const [first, last] of sorted) {
    const before = merged.at(-1);
    if (before && first <= before[1] + 1) before[1] = Math.max(before[1], last);
    else merged.push([first, last]);
  }
  return merged;
}

const inOrder = ([a, b]: RowRange): RowRange => (a <= b ? [a, b] : [b, a]);

export function buildFoldPlan(intervals: readonly RowRange[], total: number): FoldPlan {
  const segments: FoldSegment[] = [];
  let start = 0;
  let next = 0;
  const add = (kind: FoldSegment['kind'], end: number) => {
    if (end <= next) return;
    const count = end - next;
    segments.push({ kind, start, count, alignedStart: next });
    start += kind === 'folded' ? 1 : count;
    next = end;
  };
  for (const [first, last] of merge(intervals, total)) {
    add('folded', first);
    add('visible', last + 1);
  }
  add('folded', total);
  return { segments, total: start };
}

/** Null outside the view. */
export function foldPlanAt({ segments, total }: FoldPlan, view: number): FoldPlace | null {
  if (!(view >= 0 && view < total)) return null;
  const { kind, start, count, alignedStart } = segments[countUpTo(segments, (each) => each.start, view) - 1]!;
  return kind === 'folded'
    ? { aligned: null, foldCount: count, foldStart: alignedStart }
    : { aligned: alignedStart + (view - start), foldCount: 0, foldStart: null };
}

/** The row of the view that shows a row of the comparison; null while it is folded. */
export function foldPlanViewOfAligned({ segments }: FoldPlan, aligned: number): number | null {
  const segment = segments[countUpTo(segments, (each) => each.alignedStart, aligned) - 1];
  if (segment?.kind !== 'visible' || aligned >= segment.alignedStart + segment.count) return null;
  return segment.start + (aligned - segment.alignedStart);
}

/** The last change that begins at or before a row of the view; −1 before the first. */
export function hunkIndexAt(ranges: readonly RowRange[], view: number): number {
  return countUpTo(ranges, ([first]) => first, view) - 1;
}

/** The next change behind a row of the view, or with `dir` below 1 the last one before it; −1 when there is none. */
export function seekHunkIndex(ranges: readonly RowRange[], view: number, dir: number): number {
  if (dir <= 0) return countUpTo(ranges, ([, last]) => last, view - 1) - 1;
  const next = countUpTo(ranges, ([first]) => first, view);
  return next < ranges.length ? next : -1;
}

/** How many of the rising keys are at most `most`. */
function countUpTo<Item>(items: readonly Item[], keyOf: (item: Item) => number, most: number): number {
  let low = 0;
  let high = items.length;
  while (low < high) {
    const middle = (low + high) >>> 1;
    if (keyOf(items[middle]!) <= most) low = middle + 1;
    else high = middle;
  }
  return low;
}
