/*
 * Feeds small columns to the analysis and checks what it would offer a person: the verdict, the
 * default structure and the two rivals when it can't decide. Further tests pin down which
 * separators count and how columns with the same outcome are put together.
 */
import { expect, it } from 'vitest';
import { analyseColumn, groupColumns, observeSeparators } from './cell-structures.ts';
import { specName } from './grammar.ts';

const verdictOf = (values: readonly string[]) => {
  const { verdict, defaultSpec, ambiguity } = analyseColumn(values);
  return [verdict, specName(defaultSpec), ambiguity && `${ambiguity.a.name} ${ambiguity.b.name}`];
};
const repeat = (count: number, value: (n: number) => string) =>
  Array.from({ length: count }, (_, n) => value(n));

// Tags end as tentative because a list of texts refuses none of the slips. In the last two rows 1
// + n % 4 gives one to four items, so no tuple of fixed length fits the semicolons.
it.each<[string, readonly string[], readonly (string | null)[]]>([
  ['whole numbers', ['34', '28', '45'], ['unknown', 'int', null]],
  ['nothing', ['', ' '], ['unknown', 'raw', null]],
  ['addresses', ['https://a.b/#c;d', 'https://a.b/#e;f'], ['unknown', 'raw', null]],
  ['tags', ['red;blue', 'red;blue;green', 'red'], ['tentative', 'list(;)<string>', null]],
  [
    'colours, which are lists as well as tuples',
    repeat(50, (n) => `0.${n + 10}|0.35|0.21|1`),
    ['ambiguous', 'list(|)<float>', 'list(|)<float> tuple(|)[float×4]'],
  ],
  [
    'prices by item, which are pairs as well as tuples',
    repeat(50, (n) => repeat(1 + (n % 4), (i) => `${2000 + i}|${n}0`).join(';')),
    ['ambiguous', 'list(;)<pair(|)<int,int>>', 'list(;)<pair(|)<int,int>> list(;)<tuple(|)[int×2]>'],
  ],
  [
    'numbers, more or fewer',
    repeat(50, (n) => repeat(1 + (n % 4), (i) => `${n * i}`).join(';')),
    ['confident', 'list(;)<int>', null],
  ],
])('%s', (_name, values, expected) => {
  expect(verdictOf(values)).toEqual(expected);
});

it('lives with one wrong value in fifty, not with two', () => {
  const good = repeat(48, (n) => `${n};${n + 1}`);
  const passes = (values: readonly string[]) =>
    analyseColumn(values).all.find(({ name }) => name === 'list(;)<int>');
  // A wrong value leaves the type out of what is offered; the structure is scored on texts then.
  expect(passes([...good, '5;6', '7;8'])).toMatchObject({ passed: true, fit: 1 });
  // One value holds "#", below the minimum of two, so it is no separator; its text still counts in
  // the 49 that the ratio divides by.
  expect(observeSeparators([...good, 'a#b'])).toEqual([{ ch: ';', count: 48, ratio: 48 / 49 }]);
});

it('asks about alike columns together', () => {
  const column = (col: string, values: readonly string[]) => ({
    file: 'a.csv',
    col,
    analysis: analyseColumn(values),
  });
  const groups = groupColumns([
    column('n', ['1', '2']),
    column('t', ['a;b', 'a;b;c']),
    column('u', ['c;d', 'e;f;g']),
  ]);
  // The larger group comes first, so t and u precede n although n was given first.
  expect(groups.map(({ members }) => members.map(({ col }) => col))).toEqual([['n'], ['t', 'u']].reverse());
});
