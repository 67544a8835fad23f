/*
 * Checks how references between tables are found, from the names of columns to the verdict on a
 * target. The first cases look at names and cells alone. The last one passes sets of ids to
 * `resolveTarget`, where the number of values, their coverage and the density of the keys decide
 * together. Several inputs sit right at a threshold, so a changed constant shows here.
 */
import { expect, it } from 'vitest';
import {
  columnIsUnique,
  detectKeyColumn,
  extractRefValues,
  isCatchAll,
  looksLikeForeignKey,
  resolveTarget,
  sharesWord,
} from './references.ts';

const numbers = (from: number, to: number, step = 1) =>
  new Set(Array.from({ length: Math.floor((to - from) / step) + 1 }, (_, n) => String(from + n * step)));

it('finds the column that names the rows', () => {
  const rows = [
    ['1', '1', 'a'],
    ['1', '2', 'b'],
    ['1', '3', 'c'],
  ];
  // Without rows only a column called exactly "id" counts, in whatever case; `TaskID` would need
  // values to prove itself.
  expect(detectKeyColumn({ names: ['', 'Id', 'TaskID'] })).toBe(1);
  expect(detectKeyColumn({ names: ['groupId', 'itemId', 'name'] }, rows)).toBe(1);
  expect(detectKeyColumn({ names: ['groupId', 'itemId', 'name'] }, rows, 'name')).toBe(2);
  expect(detectKeyColumn({ names: ['groupId', 'itemId', 'name'] }, rows, 'Level')).toBe(1);
  expect(detectKeyColumn({ names: ['a', 'b'] }, rows)).toBe(-1);
  // Ten rows need eight distinct values, a share of 0.8: 8 pass and 7 fail. A single row fails
  // because at least two values are required.
  const filled = (count: number) => Array.from({ length: 10 }, (_, n) => [n < count ? String(n) : '']);
  expect([columnIsUnique(filled(8), 0), columnIsUnique(filled(7), 0), columnIsUnique([['1']], 0)]).toEqual([
    true,
    false,
    false,
  ]);
});

it('takes no word for an id that merely ends so', () => {
  const ids = ['id', 'userId', 'taskid', 'Grid ID', 'GridID', 'SkillIds', '道具id'];
  const words = ['paid', 'isPaid', 'Amount paid', 'VALID', 'grid', 'last_bid', 'bids', 'name'];
  // `taskid` passes though it ends in `kid`, since a letter stands right before that.
  expect([...ids, ...words].filter(looksLikeForeignKey)).toEqual(ids);
});

it.each([
  ['itemIds', 'Item', true],
  ['skillid', 'SkillConfig', true],
  ['category_id', 'Categories', true],
  ['道具id', '道具表', true],
  ['county_id', 'unemployment', false],
  ['case.id', 'survival-nafld3', false],
])('knows whether %j speaks of %j', (column, table, does) => {
  expect(sharesWord(column, table)).toBe(does);
});

it('reads the ids in cells', () => {
  expect([...extractRefValues(['80113;80024', '2002|100', '0;0', 'abc', '1.5', '007'])]).toEqual([
    ...['80113', '80024', '2002', '100', '007'],
  ]);
});

it('takes the table whose keys hold the most values, and no table that holds any number', () => {
  const items = { table: 'Item', keys: numbers(1000, 1900, 10) };
  const many = { table: 'Everything', keys: numbers(1, 3000) };
  // Ten values, nine of them keys of Item: 0.9 is just enough for "confirmed". Everything holds
  // all ten, but its keys fill 1000 to 1085 without a gap, so it ranks behind.
  const nine = new Set([...numbers(1000, 1080, 10), '1085']);
  expect(resolveTarget(nine, [many, items])).toMatchObject({
    verdict: 'confirmed',
    target: 'Item',
    coverage: 0.9,
    dangling: ['1085'],
    runnerUp: { table: 'Everything', coverage: 1 },
  });
  expect(isCatchAll(many.keys, nine)).toBe(true);
  expect(resolveTarget(nine, [many])).toMatchObject({ verdict: 'insufficient', catchAll: true });
  const six = new Set([...numbers(1000, 1050, 10), '1', '2', '3', '4']);
  expect(resolveTarget(six, [items])).toMatchObject({ verdict: 'suspect', hit: 6, total: 10 });
  // All four are keys, but fewer than eight values settle nothing.
  expect(resolveTarget(numbers(1000, 1030, 10), [items]).verdict).toBe('insufficient');
  expect(resolveTarget(nine, [items], { selfTable: 'Item' }).verdict).toBe('none');
});
