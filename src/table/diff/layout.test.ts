/*
 * Pins down how a row of two compared tables becomes cells, a sentence and a fitted cell. One
 * column order with all three statuses runs through `cellLayout` into `rowCells`, while the
 * sentence and the fitting get hand-made values, so each step is checked without the others.
 */
import { describe, expect, it } from 'vitest';
import type { ColumnPair } from './columns.ts';
import { cellLayout, describeChangedCells, fitChangedCell, rowCells } from './layout.ts';

/**
 * Common columns are counted apart from the rest: Y is 0 and W is 1, though they are drawn second
 * and fourth.
 */
const ORDER: readonly ColumnPair[] = [
  { name: 'X', aCol: null, bCol: 0, status: 'added' },
  { name: 'Y', aCol: 1, bCol: 1, status: 'common' },
  { name: 'Z', aCol: 0, bCol: null, status: 'removed' },
  { name: 'W', aCol: 2, bCol: 2, status: 'common' },
];

describe('cells of a compared row', () => {
  it('are known by their place among the common columns and drawn by that among all', () => {
    const cells = rowCells(cellLayout(ORDER), {
      aCells: ['z', 'y', 'w'],
      bCells: ['x', 'y'],
      changedCols: [1],
    });
    // The changed column 1 is W. Its B value is null because that row ends after two cells, and
    // the cell counts as changed all the same.
    expect(cells.map(({ a, b, changed }) => [a, b, changed])).toEqual([
      [null, 'x', false],
      ['y', 'y', false],
      ['z', null, false],
      ['w', null, true],
    ]);
  });

  it('are told in words, the first ones in full', () => {
    const cellsOf = (...values: [name: string, a: string, b: string][]) =>
      values.map(([name, a, b]) => ({ name, a, b, status: 'common' as const, changed: true }));
    // Four changes, two of them told: the rest is only counted, as 2.
    const changed = cellsOf(['价格', '12', '15'], ['库存', '3', '0'], ['', 'x', 'y'], ['n', 'x', 'y']);
    expect(describeChangedCells(changed)).toBe('价格 由 12 改为 15、库存 由 3 改为 0（另 2 列）');
    expect(describeChangedCells(cellsOf(['', '', 'x'.repeat(25)]))).toBe(
      `（未命名列） 由  改为 ${'x'.repeat(24)}…`,
    );
    expect(describeChangedCells([])).toBe('');
  });

  // Width 18 leaves 18 − 4 − 2 = 12 beside the new value. The name takes 9 with its brackets and
  // gap, and the old value needs at least 4, so 13 is the least that shows both: width 19.
  it.each([
    [
      { name: 'name', a: 'old', b: '1234', width: 18 },
      { withName: false, oldText: 'old', oldMax: 12 },
    ],
    [
      { name: 'name', a: 'old', b: '1234', width: 19 },
      { withName: true, oldMax: 4 },
    ],
    [
      { a: 'old', b: '1234567', width: 10 },
      { oldText: '', oldMax: 0, newText: '1234567', newCut: false },
    ],
    [
      { a: 'old', b: '价格太高了', width: 6 },
      { oldText: '', newText: '价格…', newCut: true },
    ],
    [
      { a: '', b: 'x', width: 40 },
      { withName: false, oldText: '' },
    ],
    [
      { a: 'o'.repeat(61), b: 'n'.repeat(60) },
      { oldText: `${'o'.repeat(60)}…`, newCut: false },
    ],
  ])('fit into a column with the new value first: %j', (cell, expected) => {
    expect(fitChangedCell(cell)).toMatchObject(expected);
  });
});
