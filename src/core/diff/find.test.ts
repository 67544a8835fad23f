/*
 * Follows a hit from the query to the page. A matcher finds places in one text, collectRowMatches
 * applies it to the texts of a row that are drawn, and the range helpers merge or cut the hits by
 * their numbers. The last test steps through those numbers in both directions.
 */
import { describe, expect, it } from 'vitest';
import {
  collectRowMatches,
  createMatcher,
  mergeHitRanges,
  type RowSearch,
  type SearchedRow,
  seekHitIndex,
  sliceHitRanges,
} from './find.ts';

describe('finding in compared rows', () => {
  // Queries are taken literally, so the dot does not match the plus sign. In the fourth case the
  // second hit is at 8; in a lower-case copy it would be at 9, because İ becomes two units there.
  it.each([
    ['a.(b', 'xa.(b a+(b', false, [1]],
    ['\\[', '\\[', true, [0]],
    ['aa', 'aaaa', true, [0, 2]],
    ['straße', 'STRAßE İstraße', false, [0, 8]],
    ['A', 'aA', true, [1]],
  ])('%j in %j', (query, text, caseSensitive, expected) => {
    const match = createMatcher(query, { caseSensitive });
    expect(match(text, 9).map(({ start }) => start)).toEqual(expected);
    expect(match(text, 1)).toHaveLength(1);
  });

  const row: SearchedRow = {
    status: 'changed',
    aText: 'x,x,x',
    bText: 'x,x,x',
    aCells: ['x', 'x', 'x'],
    bCells: ['x', 'x', 'x'],
    changedCols: [1],
  };
  /** A column that is only in B, two common ones, and one that is only in A. */
  const layout = [
    { aCol: -1, bCol: 0, matchIndex: -1 },
    { aCol: 0, bCol: 1, matchIndex: 0 },
    { aCol: 1, bCol: 2, matchIndex: 1 },
    { aCol: 2, bCol: -1, matchIndex: -1 },
  ];
  // With both sides wanted, a1 is the only old cell searched, since its matchIndex 1 is in
  // changedCols. A column index of −1 reads undefined and is skipped. Equal rows ignore the layout
  // and are searched as whole lines, with a null column, shown here as a dash.
  it.each<[string, Partial<SearchedRow>, Partial<RowSearch>, string[]]>([
    ['cells as they are drawn', {}, { layout }, ['b0', 'b1', 'b2', 'a1']],
    ['all cells of one side', {}, { layout, side: 'a' }, ['a0', 'a1', 'a2']],
    ['whole lines of both sides', {}, {}, ['a-', 'a-', 'a-', 'b-', 'b-', 'b-']],
    ['an equal line once', { status: 'equal' }, { layout }, ['b-', 'b-', 'b-']],
    ['an equal line of the old side', { status: 'equal' }, { side: 'a' }, ['a-', 'a-', 'a-']],
    ['nothing of a side that is not there', { status: 'added', aText: null }, { side: 'a' }, []],
    ['as many as are wanted', {}, { layout, limit: 2 }, ['b0', 'b1']],
  ])('searches %s', (_, part, search, expected) => {
    const options: RowSearch = { side: 'both', limit: 99, layout: null, ...search };
    const found = collectRowMatches({ ...row, ...part }, createMatcher('x'), options);
    expect(found.map(({ side, col }) => `${side}${col ?? '-'}`)).toEqual(expected);
  });

  it('merges hits that overlap, not those that touch, and cuts them where the text is cut', () => {
    const hits = [
      { start: 2, len: 3, index: 1 },
      { start: 0, len: 3, index: 0 },
      { start: 5, len: 1, index: 2 },
    ];
    // Sorted by start, the hits cover 0 to 3, 2 to 5 and 5 to 6. The second begins before 3 and
    // extends the first to 5; the third begins at 5 itself and stays apart.
    expect(mergeHitRanges(hits)).toEqual([
      { start: 0, len: 5, indices: [0, 1] },
      { start: 5, len: 1, indices: [2] },
    ]);
    // The piece covers 4 to 6. The hit from 0 to 3 ends before it and is dropped; the one from 2
    // to 5 keeps its last unit, and starts are counted from 4.
    expect(sliceHitRanges(hits, 4, 2)).toEqual([
      { start: 0, len: 1, index: 1 },
      { start: 1, len: 1, index: 2 },
    ]);
  });

  it('goes round from hit to hit', () => {
    // A current number of −1 is no hit, so going forward starts at the first and going back at the
    // last.
    expect([seekHitIndex(0, 0, 1), seekHitIndex(3, -1, 1), seekHitIndex(3, -1, -1)]).toEqual([-1, 0, 2]);
    expect([seekHitIndex(3, 2, 1), seekHitIndex(3, 0, -1), seekHitIndex(3, 0, 1)]).toEqual([0, 2, 1]);
  });
});
