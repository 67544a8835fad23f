/*
 * Runs whole tables, given as arrays of lines, through the comparison and checks which rows end up
 * together. One helper turns such an array into a table that is read by line, another flattens the
 * resulting runs into strings like `changed 3 2`, so that a case reads as a list of rows. Most
 * cases go through both; those about forced comparison, columns and the advice to compare as text
 * look at the results directly. Line numbers count from 0 at the top of the file, so with one
 * header line the first row of data is 1.
 */
import { describe, expect, it } from 'vitest';
import { readRuns, totalOf } from '../../core/diff/runs.ts';
import { syntheticColumnNames } from '../schema.ts';
import { alignColumns } from './columns.ts';
import { compareTables, structureRecommendation, type TableOptions } from './compare.ts';
import { type ComparedTable, RecordsOverLines } from './table.ts';

/** The first line names the columns, unless the table has no header. */
function table(lines: readonly string[], options: Partial<ComparedTable> = {}): ComparedTable {
  // The defaults here only serve to derive `names` and `synthetic`; the options are spread last
  // and replace any field, which lets a case give names that its first line doesn't spell.
  const { depth = 1, delim = ',' } = options;
  const cells = lines[0]!.split(delim);
  return {
    depth,
    delim,
    names: depth === 0 ? syntheticColumnNames(cells.length) : cells,
    synthetic: depth === 0,
    lineCount: lines.length,
    readLines: (start, count) => lines.slice(start, start + count),
    ...options,
  };
}

const SETTINGS: TableOptions = { compare: 'semantic', keyColumnName: null, isLarge: false };

/**
 * Gives null where no key could be used, and `wrong` if there are no runs although the key is
 * called reliable, which no case expects. A missing side is `-`, and the number of changed cells
 * follows as a last element only when it is above 0.
 */
function rowsOf(a: ComparedTable, b: ComparedTable, options: Partial<TableOptions> = {}) {
  const { runs, key, stats } = compareTables(a, b, { ...SETTINGS, ...options });
  if (runs === null) return key.reliable ? 'wrong' : null;
  const rows = readRuns(runs, 0, totalOf(runs)).map((row) => `${row.status} ${row.a ?? '-'} ${row.b ?? '-'}`);
  return stats.changedCells > 0 ? [...rows, stats.changedCells] : rows;
}

describe('comparing tables', () => {
  it('puts rows together by their key, in the order of B, with removed ones beside their neighbours', () => {
    const a = table(['id,n', '1,a', '2,b', '3,c', '4,d']);
    const b = table(['id,n', '1,a', '3,c!', '5,e', '2,b']);
    expect(rowsOf(a, b)).toEqual(['equal 1 1', 'changed 3 2', 'added - 3', 'equal 2 4', 'removed 4 -', 1]);
    // The column is called id, so the choice by name alone, which large tables get, has to lead to
    // the same rows.
    expect(rowsOf(a, b, { isLarge: true })).toEqual(rowsOf(a, b));
  });

  it('finds one changed cell though columns, rows, delimiter, quotes and line ends are others', () => {
    const prices = Array.from({ length: 200 }, (_, i) => [
      `${i}`,
      `Item ${i}`,
      `${i}.50`,
      `1380000${1000 + i}`,
    ]);
    const a = table(['id,name,price,phone', ...prices.map((row) => row.join(','))]);
    const reversed = prices.map((row) => [...row].reverse().map((cell) => `"${cell}"`));
    reversed[17]![0] = '"13800001018"';
    const b = table(['phone;price;name;id', ...reversed.reverse().map((row) => `${row.join(';')}\r`)], {
      delim: ';',
    });
    const found = rowsOf(a, b) as string[];
    expect(found.filter((row) => !`${row}`.startsWith('equal'))).toEqual(['changed 18 183', 1]);
    // 200 rows and the count of changed cells. No header line is among them, since the names are
    // the same in another order.
    expect(found).toHaveLength(201);
  });

  it.each<[string, string[], string[], Partial<TableOptions>, readonly (string | number)[] | null]>([
    ['a repeated key is none', ['id,n', '1,a', '1,b'], ['id,n', '1,a', '2,b'], {}, null],
    ['without a key there is nothing', ['x,n', '1,a'], ['x,n', '1,a'], {}, null],
    [
      'a column of ids',
      ['n,userId', 'a,1', 'b,2'],
      ['n,userId', 'b,2', 'c,1'],
      {},
      ['equal 2 1', 'changed 1 2', 1],
    ],
    [
      'large tables have no rows to look at',
      ['n,userId', 'a,1', 'b,2'],
      ['n,userId', 'b,2', 'a,1'],
      { isLarge: true },
      null,
    ],
    [
      'a key that a person names',
      ['id,n', '1,a', '2,b'],
      ['id,n', '3,b', '4,a'],
      { keyColumnName: 'n' },
      ['changed 2 1', 'changed 1 2', 2],
    ],
    ['1.0 is 1', ['id,n', '1,1.0'], ['id,n', '1,1'], {}, ['equal 1 1']],
    ['but not to the letter', ['id,n', '1,1.0'], ['id,n', '1,1'], { compare: 'exact' }, ['changed 1 1', 1]],
    ['missing cells are empty', ['id,n', '1,'], ['id,n', '1'], {}, ['equal 1 1']],
    [
      'blank rows make no difference',
      ['id,n', '1,a', ',', '2,b'],
      ['id,n', '1,a', '2,b', ''],
      {},
      ['equal 1 1', 'equal 3 2'],
    ],
    [
      'rows without a key are put together where they are equal, one by one',
      ['id,n,m', '1,a,', ',sum,5.0', ',x,', ',x,', ',old,'],
      ['id,n,m', ',sum,5', '1,a,', ',x', ',new,'],
      {},
      ['equal 2 1', 'equal 1 2', 'equal 3 3', 'added - 4', 'removed 4 -', 'removed 5 -'],
    ],
  ])('%s', (_, a, b, options, expected) => {
    expect(rowsOf(table(a), table(b), options)).toEqual(expected);
  });

  // Header lines show up only where they or the columns differ. A renamed column leaves `1,a`
  // equal and adds no changed cell, because just the columns that both sides have are compared.
  // Where the depths differ, the surplus header lines are treated as data and may be removed like
  // any row.
  it.each<[string, ComparedTable, ComparedTable, readonly (string | number)[]]>([
    [
      'a renamed column shows above the rows',
      table(['id,name', '1,a']),
      table(['id,title', '1,a']),
      ['changed 0 0', 'equal 1 1'],
    ],
    [
      'of two lines the one that differs is changed',
      table(['id,n', 'key,int', '1,2'], { depth: 2 }),
      table(['id,n', 'key,str', '1,2'], { depth: 2 }),
      ['equal 0 0', 'changed 1 1', 'equal 2 2', 1],
    ],
    [
      'other places of the columns are no difference',
      table(['id,n', '1,2']),
      table(['n,id', '2,1']),
      ['equal 1 1'],
    ],
    [
      'a second line that one side alone has is data',
      table(['id,n', 'key,int', '1,2'], { depth: 2 }),
      table(['id,n', '1,2']),
      ['removed 1 -', 'equal 2 1'],
    ],
    [
      'so is a whole header',
      table(['id,n', '1,2']),
      table(['1,2', '2,3'], { depth: 0 }),
      ['removed 0 -', 'equal 1 0', 'added - 1'],
    ],
  ])('compares headers: %s', (_, a, b, expected) => {
    expect(rowsOf(a, b)).toEqual(expected);
  });

  // In n, `0,5` shows that commas are decimal, so `1,234` is not 1234 and the cell counts as
  // changed. Nothing in m says so, and there the same two texts are equal. The last row has no key
  // and is matched by value: `1.234,5` is `1234,50`.
  it('takes a comma for one between thousands, unless the column has decimal commas', () => {
    const a = table(['id;n;m', '1;1,234;1,234', '2;0,5;5', ';1.234,5;x'], { delim: ';' });
    const b = table(['id;n;m', '1;1234;1234', '2;0,5;5', ';1234,50;x'], { delim: ';' });
    expect(rowsOf(a, b)).toEqual(['changed 1 1', 'equal 2 2', 'equal 3 3', 1]);
  });

  it('leaves records that go on over several lines to a comparison by lines', () => {
    const a = table(['id,n', '1,"to Ann', '7,5"', '2,"to Bob', '8,6"']);
    const b = table(['id,n', '1,"to Ann', '8,6"', '2,"to Bob', '7,5"']);
    expect(() => rowsOf(a, b)).toThrow(RecordsOverLines);
    // A table without a usable key must throw as well, not just report that there is none.
    expect(() => rowsOf(table(['x', '"a', 'b"']), b)).toThrow(RecordsOverLines);
  });

  it('compares rows below names of several lines, unless these differ', () => {
    // The names are given because the first line alone would yield `"tons`. They stay the same in
    // every call, so the last one throws for the text of the header lines, not for its names.
    const below = (header: readonly string[], value: number) =>
      table([...header, '1,5', `2,${value}`], { depth: 2, names: ['id', 'tons (GRT)'] });
    const header = ['id,"tons', '(GRT)"'];
    expect(rowsOf(below(header, 7), below(header, 8))).toEqual(['equal 2 2', 'changed 3 3', 1]);
    expect(() => rowsOf(below(header, 7), below(['id,"sum', '(GRT)"'], 7))).toThrow(RecordsOverLines);
  });

  it('takes the first column of a table without a header, where it tells the rows apart', () => {
    const headless = (...lines: string[]) => table(lines, { depth: 0 });
    expect(rowsOf(headless('1,a', '2,b'), headless('2,b', '1,c'))).toEqual(['equal 1 0', 'changed 0 1', 1]);
    // The first column holds 1 twice in A, so it can't be the key and nothing is compared.
    expect(rowsOf(headless('1,a', '1,b'), headless('2,b', '1,c'))).toBeNull();
  });

  it('compares by place when a person wants it', () => {
    const [a, b] = [table(['n', 'a', 'b', 'c']), table(['n', 'a', 'x'])];
    const { runs, stats } = compareTables(a, b, { ...SETTINGS, isForced: true });
    // Asking for 9 rows is more than there are; the three that exist come back.
    expect(readRuns(runs!, 0, 9).map(({ status }) => status)).toEqual(['equal', 'changed', 'removed']);
    expect(stats).toMatchObject({ equal: 1, changed: 1, removed: 1, changedCells: 1 });
    // The widest key stands below the repeated one: the width is 5 only if reading goes on past
    // the second 1.
    const repeated = table(['id,n', '1,a', '1,b', '12345,c']);
    const { key, keyWidths } = compareTables(repeated, repeated, { ...SETTINGS, isForced: true });
    expect([key.reliable, keyWidths]).toEqual([false, [5, 5]]);
  });

  it('matches columns by name and occurrence, and only nameless ones by place', () => {
    const columnsOf = (...args: Parameters<typeof alignColumns>) => {
      const { order, overlap } = alignColumns(...args);
      return [...order.map(({ name, aCol, bCol }) => `${name}:${aCol ?? '-'}${bCol ?? '-'}`), overlap];
    };
    // Names are trimmed, so ` x` is the second x of A and goes with the second of B. Two of five
    // columns are common, hence 0.4.
    expect(columnsOf(['x', 'y', ' x'], ['z', 'x', 'x', 'x'])).toEqual([
      'z:-0',
      'x:01',
      'x:22',
      'x:-3',
      'y:1-',
      0.4,
    ]);
    // Without names the overlap is 1 as soon as one place is shared, even if the counts differ.
    expect(columnsOf([], [], 2, 3)).toEqual(['#1:00', '#2:11', '#3:-2', 1]);
    // Both limits are still allowed: 0.5 and a gap of 2 pass. The gap counts in either direction,
    // so −3 is too much.
    expect([0.5, 0.49].map((overlap) => structureRecommendation(overlap, 0))).toEqual([null, 'text']);
    expect([2, -3].map((gap) => structureRecommendation(1, gap))).toEqual([null, 'text']);
  });
});
