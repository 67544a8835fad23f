/*
 * Checks that a hit given by its offsets in the raw line comes back as start and length in each
 * drawn cell and separator.
 */
import { expect, it } from 'vitest';
import { hitsInCells } from './cell-hits.ts';

const marked = (line: string, text: string) => {
  const hit = { start: line.indexOf(text), len: text.length, index: 7 };
  const { inCells, behind } = hitsInCells(line, ',', [hit]);
  const places = (ranges: typeof inCells) => ranges.map((each) => each.map(({ start, len }) => [start, len]));
  return [places(inCells), places(behind)];
};

it('finds the place of a hit in cells, across separators and quotes', () => {
  expect(marked('ab,cd,ef', 'd')).toEqual([
    [[], [[1, 1]], []],
    [[], [], []],
  ]);
  expect(marked('ab,cd,ef', 'b,c')).toEqual([
    [[[1, 1]], [[0, 1]], []],
    [[[0, 1]], [], []],
  ]);
  // In the drawn text `x, "y"` the outer quotes are gone and each doubled one counts once, which
  // puts y at 4.
  expect(marked('1,"x, ""y""",z', 'y')).toEqual([
    [[], [[4, 1]], []],
    [[], [], []],
  ]);
  expect(marked('2" x 4" rack,"a"', '" r')).toEqual([
    [[[6, 3]], []],
    [[], []],
  ]);
  expect(marked('"a,b",c', 'a,b')).toEqual([
    [[[0, 3]], []],
    [[], []],
  ]);
});
