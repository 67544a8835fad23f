import { describe, expect, it } from 'vitest';
import {
  columnValues,
  detectDelimiter,
  inferHeaderDepth,
  parseSchema,
  syntheticColumnNames,
} from './schema.ts';

/** Lines as people have them, with the delimiter and the depth that a person would name. */
const rowsOf = (count: number, row: (n: number) => string) => Array.from({ length: count }, (_, n) => row(n));
const people = ['Anna', 'Bert', 'Clara', '王小明', 'Dora'];

const TABLES: readonly (readonly [name: string, delim: string, depth: number, lines: readonly string[]])[] = [
  ['numbers', ',', 1, ['id,price,qty', ...rowsOf(30, (n) => `${n},${10 + n / 2},${n % 7}`)]],
  [
    'texts and a phone',
    ',',
    1,
    [
      'name,email,city,phone',
      ...rowsOf(30, (n) => `${people[n % 5]},${n}@x.org,Berlin,138-0013-${8000 + n}`),
    ],
  ],
  ['texts alone', ',', 1, ['name,city', ...rowsOf(20, (n) => `${people[n % 5]},Wien`)]],
  [
    'Chinese names',
    ',',
    1,
    ['姓名,部门,入职日期', ...rowsOf(30, (n) => `员工${n},研发,2021-03-${10 + (n % 20)}`)],
  ],
  ['years as names', ',', 1, ['country,2019,2020,2021', ...rowsOf(20, (n) => `C${n},${n}7.5,${n}8,${n}9`)]],
  ['decimal commas', ';', 1, ['a;b', ...rowsOf(20, (n) => `1,${n};2,${n + 1}`)]],
  ['names with commas', '\t', 1, ['name\ttown', ...rowsOf(20, (n) => `Smith, John, ${n}\tYork, UK`)]],
  ['quoted cells', ',', 1, ['name,amount', ...rowsOf(20, (n) => `"Smith, John",${n}`)]],
  ['no header', ',', 0, rowsOf(30, (n) => `${n},${n * 2},${n % 3}`)],
  ['a log without a header', '|', 0, rowsOf(30, (n) => `2024-01-02|${n}|INFO|started`)],
  [
    'types and comments',
    ',',
    3,
    [
      'id,name,rate,tags',
      'int,string,float,string[]',
      '编号,名称,比率,标签',
      ...rowsOf(30, (n) => `${1000 + n},item ${n},0.${n + 1},a;b`),
    ],
  ],
  ['one column', ',', 1, ['word', ...rowsOf(20, (n) => `w${n}`)]],
  ['mostly empty', ',', 1, ['id,note,flag', ...rowsOf(30, (n) => `${n},,${n % 4 ? '' : 'x'}`)]],
];

describe('a table is read as a person would', () => {
  it.each(TABLES)('%s', (_name, delim, depth, lines) => {
    const schema = parseSchema(`${lines.join('\n')}\n`);
    expect([schema.delim, schema.headerDepth]).toEqual([delim, depth]);
    expect(schema.dataRows).toHaveLength(lines.length - depth);
  });
});

it('tells names, types and comments of the header apart', () => {
  const { names, declaredTypes, comments, typeRowIndex, headerReason, roles } = parseSchema(
    TABLES.find(([name]) => name === 'types and comments')![3].join('\r\n'),
  );
  expect([names, declaredTypes, comments, typeRowIndex, headerReason]).toEqual([
    ['id', 'name', 'rate', 'tags'],
    ['int', 'string', 'float', 'string[]'],
    ['编号 │ 名称 │ 比率 │ 标签'],
    1,
    '第 4 行起形状与数据区基准一致',
  ]);
  expect(roles.slice(0, 4)).toEqual(['name-like', 'type-row', 'comment-cjk', 'name-like']);
});

it('takes the word of a person for it', () => {
  const text = 'a;1\nint;int\n2;3\n';
  const set = parseSchema(text, { headerRows: 2, delim: ';', typeRow: null });
  expect(set).toMatchObject({
    headerDepth: 2,
    headerConfidence: 1,
    headerReason: '档案指定',
    source: 'profile',
  });
  expect([set.declaredTypes, columnValues(set, 1)]).toEqual([['', ''], ['3']]);
});

it('says why it can tell little of little', () => {
  expect(inferHeaderDepth([['a'], ['1'], ['2']])).toMatchObject({
    depth: 1,
    confidence: 0,
    reason: '行数过少，退回默认单行表头',
  });
  expect(inferHeaderDepth([['a'], ['1'], ['2'], ['']]).reason).toBe('数据区样本不足，退回默认单行表头');
  expect(detectDelimiter(['', ' '])).toEqual({ delim: ',', confidence: 0 });
  expect([syntheticColumnNames(2.7), syntheticColumnNames(-1), syntheticColumnNames(Number.NaN)]).toEqual([
    ['#1', '#2'],
    [],
    [],
  ]);
});
