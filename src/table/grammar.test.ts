import { describe, expect, it } from 'vitest';
import { equalUnder, roundTrip } from './compare.ts';
import { type ColumnSpec, parseBy, serializeBy, specName, validateSpec } from './grammar.ts';

const int: ColumnSpec = { k: 'atom', t: 'int' };
const float: ColumnSpec = { k: 'atom', t: 'float' };
const text: ColumnSpec = { k: 'atom', t: 'string' };
const ints: ColumnSpec = { k: 'list', sep: ';', item: int };
const prices: ColumnSpec = { k: 'list', sep: ';', item: { k: 'pair', sep: '|', key: int, val: int } };
const colour: ColumnSpec = { k: 'tuple', sep: '|', items: [float, float, float, float] };
const json: ColumnSpec = { k: 'decode', codec: 'json' };
const curve: ColumnSpec = { k: 'decode', codec: 'base64', inner: json };

describe('cells', () => {
  it.each<[ColumnSpec, string, unknown, string?]>([
    [
      prices,
      '2002|100;2003|50',
      [
        { k: 2002, v: 100 },
        { k: 2003, v: 50 },
      ],
    ],
    [{ k: 'pair', sep: '#', key: text, val: text }, 'a#b#c', { k: 'a', v: 'b#c' }],
    [ints, '', []],
    [colour, '1.0|.5|0|1', [1, 0.5, 0, 1], '1|0.5|0|1'],
    [{ k: 'atom', t: 'bool' }, 'TRUE', true, 'true'],
    [int, ' 12 ', 12, '12'],
    [text, ' a ', ' a '],
    [{ k: 'raw' }, ' a|', { _raw: ' a|' }],
    [curve, 'eyJ4Ijoi5ZCNIn0=', { x: '名' }],
    [{ k: 'decode', codec: 'base64' }, '8J+Yg2E=', '😃a'],
  ])('%j reads %j', (spec, cell, value, back = cell) => {
    expect(parseBy(spec, cell)).toEqual({ ok: true, v: value });
    expect(serializeBy(spec, value)).toBe(back);
  });

  it.each<[ColumnSpec, string]>([
    [ints, '1;2;'],
    [colour, '1|2|3'],
    [float, '5.'],
    [float, '1e5'],
    [int, '-'],
    [json, '{"a":'],
    [curve, '//79'],
  ])('%j refuses %j', (spec, cell) => {
    expect(parseBy(spec, cell)).toEqual({ ok: false });
  });
});

it.each([
  [null, '规格必须是对象'],
  [{ k: 'atom', t: 'date' }, '未知原子类型 date'],
  [{ k: 'list', sep: '', item: int }, 'list 缺少 sep'],
  [{ k: 'tuple', sep: '|', items: [int] }, 'tuple 至少要有 2 项'],
  [{ k: 'pair', sep: '|', key: int }, '规格必须是对象'],
  [{ k: 'decode', codec: 'constructor' }, '未知 codec constructor'],
  [{ k: 'loop' }, '未知原语 loop'],
])('a spec by hand may be wrong: %j', (spec, reason) => {
  expect(validateSpec(spec)).toEqual({ ok: false, reason });
});

it('has names that people can read', () => {
  expect(
    [prices, colour, { k: 'tuple', sep: '|', items: [int, float] } as ColumnSpec, curve, null].map(specName),
  ).toEqual([
    'list(;)<pair(|)<int,int>>',
    'tuple(|)[float×4]',
    'tuple(|)[int,float]',
    'decode(base64)<decode(json)>',
    '-',
  ]);
});

describe('equal cells', () => {
  it.each<[string, string, string, boolean, ColumnSpec?]>([
    ['exact', 'TRUE;false', 'true;False', true],
    ['exact', 'Fire', 'fire', false],
    ['exact', '1.0', '1', false],
    ['numeric', '1.0|2', '1|2', true],
    ['numeric', '1e3', '1000', true],
    ['numeric', '0.30000000000000004', '0.3', true],
    ['numeric', '9.1e-31', '1.7e-27', false],
    ['numeric', '$1,234.50', '$1234.5', true],
    ['numeric', '+7', '7', true],
    // Versions, codes and what holds blanks are texts.
    ['numeric', 'v20.10', 'v20.1', false],
    ['numeric', '007', '7', false],
    ['numeric', '1:05', '1:5', false],
    ['numeric', ' 7', '7', false],
    ['numeric', '-0', '0', true],
    // Different people have different numbers.
    ['numeric', '13800138000', '13800138001', false],
    ['numeric', '9007199254740993', '9007199254740992', false],
    ['numeric', '', '0', false],
    ['numeric', '1,2', '1;2', false],
    ['structural', '{"a":1,"b":[2]}', '{ "b": [2], "a": 1 }', true, json],
    ['structural', '{"a":13800138000}', '{"a":13800138001}', false, json],
    ['structural', '1', '1.0', false],
  ])('%s: %s and %s', (mode, a, b, equal, spec) => {
    expect(equalUnder(mode, a, b, spec)).toBe(equal);
  });

  it('tell whether a spec has understood a value', () => {
    expect(roundTrip(float, '1.50')).toMatchObject({ ok: true, back: '1.5' });
    expect(roundTrip(int, '9007199254740993').ok).toBe(true);
    expect(roundTrip(int, ' 5')).toMatchObject({ ok: false, reason: 'mismatch' });
    expect(roundTrip(int, 'x')).toMatchObject({ ok: false, reason: 'parse-failed' });
  });
});
