/*
 * Checks that a place is kept as a line of the file and reached later if the end was only
 * estimated. The view is a small model whose row times 100 is the line and whose last top row is
 * `total - 10`.
 */
import { expect, it } from 'vitest';
import { createTextPlace, type ReadText } from './place.ts';

/** So many lines, ten to a screen; the view shows every hundredth. */
function viewOf(total: number) {
  const view = {
    total,
    list: { currentLine: 0 },
    parts: { markdown: null },
    originalLineOf: (row: number): number | null => row * 100,
    viewLineOf: (line: number) => line / 100,
    gotoLine(row: number) {
      view.list.currentLine = Math.max(0, Math.min(row, view.total - 10));
    },
  };
  return view as typeof view & ReadText;
}

it('goes to lines of the file, and on to one beyond the estimated end unless the reader has moved', () => {
  const view = viewOf(1000);
  const place = createTextPlace(view);
  place.goTo(30_000);
  expect([place.line(), place.finish()]).toEqual([30_000, false]);

  for (const moves of [false, true]) {
    view.total = 1000;
    place.goTo(150_000);
    expect(place.line()).toBe(99_000);
    if (moves) view.gotoLine(700);
    view.total = 2000;
    expect([place.finish(), place.line()]).toEqual(moves ? [false, 70_000] : [true, 150_000]);
  }
});
