/*
 * Takes changed rows through the whole folding: hunks widen to visible intervals, these become a
 * plan of segments, and the plan is read in both directions, from view row to compared row and
 * back. Further tests cover the merging of intervals, plans without changes or rows, and stepping
 * between changes.
 */
import { describe, expect, it } from 'vitest';
import {
  buildFoldPlan,
  foldPlanAt,
  foldPlanViewOfAligned,
  hunkIndexAt,
  type RowRange,
  seekHunkIndex,
  visibleIntervalsFromHunks,
  withExpandedIntervals,
} from './fold.ts';

describe('folding equal rows', () => {
  it('leaves each change with some rows around it, and a ruler for every other run', () => {
    const hunks: RowRange[] = [
      [5, 6],
      [20, 20],
    ];
    const visible = visibleIntervalsFromHunks(hunks, 30);
    expect(visible).toEqual([
      [2, 9],
      [17, 23],
    ]);
    const plan = buildFoldPlan(visible, 30);
    // Two visible runs of 8 and 7 rows and three rulers of one row each make 18, though the rulers
    // stand for 2, 7 and 6 rows.
    expect(plan.total).toBe(18);
    const shown = Array.from({ length: 18 }, (_, row) => foldPlanAt(plan, row)!);
    // A ruler is written as its negative row count, which keeps it apart from the compared rows.
    expect(shown.map(({ aligned, foldCount }) => aligned ?? -foldCount)).toEqual([
      ...[-2, 2, 3, 4, 5, 6, 7, 8, 9],
      ...[-7, 17, 18, 19, 20, 21, 22, 23, -6],
    ]);
    expect(foldPlanAt(plan, 9)).toEqual({ aligned: null, foldCount: 7, foldStart: 10 });
    expect([foldPlanAt(plan, 18), foldPlanAt(plan, -1)]).toEqual([null, null]);
    // Row 5 is the fourth of a segment that starts at view row 1, so it is shown at 4. Row 12 is
    // folded, and 30 lies behind the last row.
    expect([5, 12, 17, 30].map((row) => foldPlanViewOfAligned(plan, row))).toEqual([4, null, 10, null]);

    // Rows 10 to 16 touch both neighbours, so all three intervals merge into 2 to 23, with one
    // ruler before and one behind.
    const unfolded = buildFoldPlan(withExpandedIntervals(visible, [[10, 16]], 30), 30);
    expect(foldPlanViewOfAligned(unfolded, 12)).toBe(11);
    expect(unfolded.segments).toHaveLength(3);
  });

  // Intervals that touch merge: 0 to 5 and 6 to 12 become one. With the second change at 10, row 6
  // stays between them and folds alone. Reversed ranges are put in order, and those behind the end
  // are moved to the last row.
  it.each<[RowRange[], number, number, RowRange[]]>([
    [
      [
        [2, 2],
        [9, 9],
      ],
      13,
      3,
      [[0, 12]],
    ],
    [
      [
        [2, 2],
        [10, 10],
      ],
      20,
      3,
      [
        [0, 5],
        [7, 13],
      ],
    ],
    [[[9, 4]], 20, 0, [[4, 9]]],
    [[[30, 31]], 20, 0, [[19, 19]]],
    [[[0, 0]], 0, 3, []],
  ])('%j of %i rows with %i around: %j', (hunks, total, context, expected) => {
    expect(visibleIntervalsFromHunks(hunks, total, context)).toEqual(expected);
  });

  it('shows one ruler where nothing differs, and nothing where there are no rows', () => {
    expect(buildFoldPlan([], 1000)).toEqual({
      segments: [{ kind: 'folded', start: 0, count: 1000, alignedStart: 0 }],
      total: 1,
    });
    expect(buildFoldPlan([[0, 3]], 0)).toEqual({ segments: [], total: 0 });
  });

  it('knows the change at a row, the next and the one before', () => {
    const ranges: RowRange[] = [
      [2, 4],
      [8, 8],
      [12, 19],
    ];
    // Row 6 lies between two changes and still belongs to the one before it.
    expect([0, 2, 6, 8, 19].map((row) => hunkIndexAt(ranges, row))).toEqual([-1, 0, 0, 1, 2]);
    expect([-1, 2, 6, 12].map((row) => seekHunkIndex(ranges, row, 1))).toEqual([0, 1, 1, -1]);
    // Going back needs a change that ends before the row. From row 3, inside the first change,
    // there is none; from 19, inside the third, it is the second.
    expect([0, 3, 6, 8, 19].map((row) => seekHunkIndex(ranges, row, -1))).toEqual([-1, -1, 0, 0, 1]);
  });
});
