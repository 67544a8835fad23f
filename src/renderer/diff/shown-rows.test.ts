/*
 * Checks that each way of folding 50 rows translates list rows to result rows and back without
 * loss, and that every row is either shown or inside a fold.
 */
import { expect, it } from 'vitest';
import { allRows, onlyDifferences, rowsOutside } from './shown-rows.ts';

it('leads from the rows of the list to those of the result and back, whatever is folded', () => {
  const changes = [[20, 22]] as const;
  const ways = [
    allRows(50),
    onlyDifferences(changes, 50, 3, []),
    onlyDifferences(changes, 50, 3, [[0, 16]]),
    rowsOutside(
      [
        [3, 9],
        [5, 6],
        [40, 49],
      ],
      50,
    ),
  ];
  // Rows 17 to 25 and two folds make 11. Opening 0 to 16 gives 26 rows and one fold. The last
  // hides 7 and 10 rows; [5, 6] lies within [3, 9].
  expect(ways.map(({ total }) => total)).toEqual([50, 11, 27, 33]);
  for (const shown of ways) {
    const seen = new Set<number>();
    for (let row = 0; row < shown.total; row++) {
      const place = shown.at(row)!;
      if (place.aligned === null) continue;
      seen.add(place.aligned);
      expect(shown.find(place.aligned)).toBe(row);
    }
    for (let aligned = 0; aligned < 50; aligned++) {
      const fold = shown.foldAround(aligned);
      expect(fold === null).toBe(seen.has(aligned));
      if (fold) expect(fold[0] <= aligned && aligned <= fold[1]).toBe(true);
    }
    expect(shown.at(shown.total)).toBeNull();
  }
});
