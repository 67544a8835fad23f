import { expect, it } from 'vitest';
import { buildFacet, describeFilters, EMPTY_KEY, positionsKept, searchFacetValues } from './facet.ts';
import { type SortDirection, sortRows } from './sort.ts';

const sorted = (keys: readonly string[], dir: SortDirection) =>
  [...sortRows(Uint32Array.from(keys.keys()), keys, dir)].map((at) => keys[at]);

it.each<[keys: readonly string[], up: readonly string[], down: readonly string[]]>([
  [
    ['700', '-', '5', '', '80', 'N/A', '6000', '9', '10222', '1', '2', '3', '4'],
    ['1', '2', '3', '4', '5', '9', '80', '700', '6000', '10222', '-', '', 'N/A'],
    ['10222', '6000', '700', '80', '9', '5', '4', '3', '2', '1', '-', '', 'N/A'],
  ],
  [
    ['item10', 'b', '', 'Item2', 'item2', 'B'],
    ['b', 'B', 'Item2', 'item2', 'item10', ''],
    ['item10', 'Item2', 'item2', 'b', 'B', ''],
  ],
  [
    ['$1.56', '**', '-$2', '$1,234.56', 'sold', 'N/A', '$0.09', '$2,500.00', '$3', '$4', '$5', '$6'],
    ['-$2', '$0.09', '$1.56', '$3', '$4', '$5', '$6', '$1,234.56', '$2,500.00', 'sold', '**', 'N/A'],
    ['$2,500.00', '$1,234.56', '$6', '$5', '$4', '$3', '$1.56', '$0.09', '-$2', 'sold', '**', 'N/A'],
  ],
  // More digits than a double has.
  [
    ['1234567890123456789', '1234567890123456787', '5', '1234567890123456788'],
    ['5', '1234567890123456787', '1234567890123456788', '1234567890123456789'],
    ['1234567890123456789', '1234567890123456788', '1234567890123456787', '5'],
  ],
  [
    ['NA', 'DE', 'US', ''],
    ['DE', 'NA', 'US', ''],
    ['US', 'NA', 'DE', ''],
  ],
])('sorts %j, what has no place at the end', (keys, up, down) => {
  expect([sorted(keys, 'asc'), sorted(keys, 'desc'), sorted(keys, 'none')]).toEqual([up, down, keys]);
});

it('counts values, finds them, and keeps rows by them', () => {
  const keys = ['b', ' a ', '', 'a', 'B'];
  const facet = buildFacet(keys);
  expect(facet).toEqual({
    values: [
      { value: 'a', count: 2 },
      { value: 'b', count: 1 },
      { value: 'B', count: 1 },
      { value: EMPTY_KEY, count: 1 },
    ],
    total: 5,
    empty: 1,
    tooMany: false,
  });
  expect(buildFacet(Array.from({ length: 201 }, (_, n) => String(n))).tooMany).toBe(true);
  const decimals = buildFacet(['0.2', '0.02', '0.1', '10']).values.map(({ value }) => value);
  expect(decimals).toEqual(['0.02', '0.1', '0.2', '10']);
  expect(searchFacetValues(facet.values, 'EMPTY').shown).toEqual([{ value: EMPTY_KEY, count: 1 }]);
  expect(searchFacetValues(facet.values, ' ', 2)).toMatchObject({ shown: [{}, {}], matched: 4 });

  const keep = new Set(['a', EMPTY_KEY]);
  expect([...positionsKept(5, [{ keys, keep }])]).toEqual([1, 2, 3]);
  expect([
    ...positionsKept(5, [
      { keys, keep },
      { keys, keep: new Set() },
    ]),
  ]).toEqual([]);
  const name = 'city';
  expect(
    describeFilters([
      { name, keep },
      { name, keep: new Set('abc') },
      { name, keep: new Set() },
    ]),
  ).toBe('city=a/(空) 且 city（3 个值） 且 city=');
});
