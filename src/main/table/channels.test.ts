/*
 * Asks the table channels about real CSV files and checks their replies together with the profile
 * that they leave in .kovi-reader/csv.json. A test hands its starting files to tables, makes its
 * calls, and reads the profile back from the disk or sees its effect in a second describe. The
 * order of the calls counts: later decisions build on the profile that earlier ones wrote, and
 * groups can be asked for only after a scan. Where just the header matters, readTableHeader is
 * called directly.
 */
import { chmodSync, readFileSync, truncateSync } from 'node:fs';
import { join } from 'node:path';
import { expect, it } from 'vitest';
import type { ColumnSpec } from '../../table/grammar.ts';
import { readTableHeader } from './read.ts';
import { PAGE, tables } from './test-support.ts';

const INT: ColumnSpec = { k: 'atom', t: 'int' };

const rows = (count: number, row: (n: number) => string) => Array.from({ length: count }, (_, n) => row(n));

it('describes a table, and keeps what a person decides about it under its path in the workspace', async () => {
  // The second column has no name and goes by its position, counted from 0: #1. Its cells, such as
  // 0|2;3|4, mix two separators, and its verdict is ambiguous.
  const lines = ['id,,cost', ...rows(30, (n) => `${n},${n}|2;3|4,${n}`), ''];
  const { root, table, readProfile } = tables({ 'data/Item.csv': lines.join('\n') });
  const path = join(root, 'data/Item.csv');
  const before = await table.describe(path);
  expect(before).toMatchObject({
    delim: ',',
    headerDepth: 1,
    keyColumn: 0,
    freezeCols: null,
    headerRows: [['id', '', 'cost']],
    hasProfile: false,
    columns: [{ name: 'id' }, { name: '#1', verdict: 'ambiguous', confirmed: false }, { name: 'cost' }],
  });

  const menu = await table.candidates(path, '#1');
  const [choice] = menu.error === undefined ? menu.recommended : [];
  expect(choice).toMatchObject({ failCount: 0, total: 30, preview: [{ raw: '0|2;3|4', ok: true }, {}, {}] });
  await table.confirmSpec(path, '#1', choice!.spec);
  // Both are turned down, but id is confirmed right after, which takes its negation back: only
  // cost is left among the negations.
  for (const column of ['cost', 'id']) await table.negate(path, column);
  await table.confirmSpec(path, 'id', INT);
  // A typeRow of null is a decision as well and is written; only undefined counts as not given.
  expect(await table.setFileSetting(path, { typeRow: null, headerRows: 1 })).toMatchObject({
    applied: { headerRows: 1, typeRow: null },
  });
  // A key is the path in the workspace, a # and the column's name, so the unnamed column #1 gets
  // two of them: data/Item.csv##1. Arrays are compared in full length here, so negations holds
  // nothing else.
  expect(readProfile()).toMatchObject({
    files: { 'data/Item.csv': { headerRows: 1, typeRow: null, _source: 'confirmed' } },
    columns: {
      'data/Item.csv##1': { spec: choice!.spec, _source: 'confirmed' },
      'data/Item.csv#id': { spec: INT, _source: 'confirmed' },
    },
    negations: ['data/Item.csv#cost'],
  });
  expect(await table.describe(path)).toMatchObject({
    headerReason: '档案指定',
    columns: [{}, { verdict: 'confirmed', confirmed: true }, { spec: null }],
  });
});

it('finds again what was decided about a column while the title above the table named it', async () => {
  // The real names stand on the third line. Taken for a header, the title line would name the
  // columns Prices, Berlin, #2 and #3.
  const lines = [
    'Prices,Berlin,',
    '',
    'id,Prices,pairs,more',
    ...rows(30, (n) => `${n},${n},${n}|2;3|4,${n}`),
  ];
  // Prices can mean the first column by the title or the second by its real name. The real name
  // wins: id stays unconfirmed below. #2 still leads to pairs, and the negated #3 to more.
  const columns = Object.fromEntries(
    ['Prices', '#2'].map((name) => [`a.csv#${name}`, { spec: INT, _source: 'confirmed' }]),
  );
  const { root, table } = tables({
    'a.csv': lines.join('\n'),
    '.kovi-reader/csv.json': JSON.stringify({ columns, negations: ['a.csv##3'] }),
  });
  const path = join(root, 'a.csv');
  const described = () => table.describe(path);
  expect(await described()).toMatchObject({
    names: ['id', 'Prices', 'pairs', 'more'],
    columns: [{ confirmed: false }, { confirmed: true }, { confirmed: true }, { spec: null }],
  });
  // These decisions come under the real names and must outweigh the older ones under #2 and #3:
  // pairs loses its spec, and more gets one.
  await table.negate(path, 'pairs');
  await table.confirmSpec(path, 'more', INT);
  expect(await described()).toMatchObject({ columns: [{}, {}, { spec: null }, { spec: INT }] });
});

it('passes over a wrong setting alone, and never over those beside it', async () => {
  // Each value is wrong by its type or its range; keyColumn 7, for instance, points past a table
  // of two columns.
  const settings = { delim: 5, headerRows: 1e12, typeRow: '1', encoding: [], keyColumn: 7, freezeCols: -1 };
  const lines = ['id;name', ...rows(9, (n) => `${n};a,b`)];
  // The one good value for a.csv, freezeCols 2, must survive among the wrong ones. The comma of
  // b.csv counts too, so its header stays the single name id;name.
  const profile = {
    defaults: settings,
    files: { 'a.csv': { ...settings, freezeCols: 2 }, 'b.csv': { delim: ',' } },
  };
  const written = JSON.stringify(profile);
  const {
    root,
    table,
    profile: file,
  } = tables({
    'a.csv': lines.join('\n'),
    'b.csv': lines.join('\n'),
    '.kovi-reader/csv.json': written,
  });
  const [a, b] = [join(root, 'a.csv'), join(root, 'b.csv')];
  expect(await table.describe(a)).toMatchObject({ names: ['id', 'name'], headerDepth: 1, freezeCols: 2 });
  expect(await table.describe(b)).toMatchObject({ names: ['id;name'], freezeCols: null });
  // Reading passes over wrong settings, but a change is refused as a whole, and the file keeps its
  // bytes, mistakes included.
  expect(await table.setFileSetting(a, { headerRows: 2 })).toEqual({ error: 'source-corrupted' });
  expect(readFileSync(file, 'utf8')).toBe(written);
});

// Each is valid JSON with a part that a rewrite would lose: the key views, negations as an object
// instead of a list, a spec of the kind later. Changes are refused, while describe still answers.
it.each([
  '{"version": 1, "views": {}}',
  '{"version": 1, "negations": {"a.csv": ["id"]}}',
  '{"version": 1, "columns": {"a.csv#id": {"spec": {"k": "later"}}}}',
])('never writes over a profile that it would make smaller: %s', async (newer) => {
  const { root, table, profile } = tables({ 'a.csv': 'id\n1\n2\n3\n', '.kovi-reader/csv.json': newer });
  const path = join(root, 'a.csv');
  expect(await table.negate(path, 'id')).toEqual({ error: 'source-corrupted' });
  expect(readFileSync(profile, 'utf8')).toBe(newer);
  expect(await table.describe(path)).toMatchObject({ names: ['id'] });
});

it('reads the header in the encoding of the rows', async () => {
  const settings = '{"files": {"a.csv": {"encoding": "gb18030"}}}';
  const { root, table, registry } = tables({
    'a.csv': Buffer.from('c3fbb3c62c310ac3fb2c320a', 'hex'),
    '.kovi-reader/csv.json': settings,
  });
  const path = join(root, 'a.csv');
  // Only an open file has a session, and that is where the profile's encoding is set, so that
  // header and rows agree.
  registry.openBigFile(path, PAGE);
  expect(await table.describe(path)).toMatchObject({ encodingConfidence: 'profile', names: ['名称', '1'] });
  // A person's choice outweighs the profile. The rows follow it: the same bytes that gave 名称,1 now
  // read as Ãû³Æ,1.
  registry.sessionFor(path).setEncoding('latin1');
  expect(await table.describe(path)).toMatchObject({ encoding: 'latin1', encodingConfidence: 'user' });
  expect(registry.sessionFor(path).readLines(0, 1).lines[0]).toBe('Ãû³Æ,1');
});

it('scans a folder once it is asked to, groups what is open, and writes the report where a person says', async () => {
  // A line of types follows the names, so the header has two lines, which suggest counts in its
  // reason.
  const typed = (name: string) => [`id,${name}`, 'int,string', ...rows(20, (n) => `${n + 1},${n}|2;3|4`)];
  const names = ['A', 'B', 'C', 'D', 'E'];
  const { root, table, saveTo } = tables(
    Object.fromEntries(names.map((name) => [`${name}.csv`, typed('cost').join('\n')])),
  );
  const path = join(root, 'A.csv');
  expect(await table.suggest(path)).toEqual({
    show: true,
    fileCount: 5,
    reason: '同目录有 5 个同构表，5/5 个抽查样本有多行表头',
  });
  // suggest has looked at the folder but keeps no scan, so there is nothing to group yet.
  expect(await table.ambiguousGroups(path)).toEqual({ error: '尚未扫描该目录' });
  expect(await table.scan(path)).toMatchObject({ tables: 5, columns: 10, skipped: [], errors: [] });

  const open = await table.ambiguousGroups(path);
  if (open.error !== undefined) throw new Error(open.error);
  expect(open).toMatchObject({
    totalColumns: 5,
    groups: [{ count: 5, samples: ['0|2;3|4', '1|2;3|4', '2|2;3|4'] }],
  });
  const { members, spec } = open.groups[0]!;
  // A spec of an unknown kind is refused member by member, so the reply counts 0 confirmed instead
  // of failing as a whole.
  expect(await table.confirmGroup(path, members, { ...spec, k: 'odd' } as never)).toMatchObject({
    confirmed: 0,
  });
  expect(await table.confirmGroup(path, members, spec)).toMatchObject({ confirmed: 5, failed: [] });
  // The groups come from the last scan, which still lists the five columns; only a new one takes
  // the decisions into account.
  await table.scan(path);
  expect(await table.ambiguousGroups(path)).toMatchObject({ groups: [] });

  saveTo(join(root, 'report.txt'));
  expect(await table.saveReport(path)).toMatchObject({ ok: true, canceled: false });
  expect(readFileSync(join(root, 'report.txt'), 'utf8')).toMatch(/^配置表体检报告\n/);
});

it('offers no scan of bills, each of which has its names below many lines', async () => {
  const bill = [
    '账单,,',
    ...rows(14, () => '仅供核对,,'),
    '----明细----,,',
    '时间,商品,金额',
    ...rows(9, (n) => `${n},a,${n}`),
  ];
  const names = ['1', '2', '3', '4', '5'];
  const { root, table } = tables(Object.fromEntries(names.map((name) => [`${name}.csv`, bill.join('\n')])));
  expect(await table.suggest(join(root, '1.csv'))).toMatchObject({ show: false, fileCount: 5 });
});

it('tells the header of any table, and describes none that is too large', async () => {
  const { root, table, write } = tables({
    'none.csv': '1,2,3\n4,5,6,7,8\n1,2,3\n4,5,6\n7,8,9\n',
    'empty.csv': '',
  });
  // The widest line has five cells, so five names are made up. Without a header they count from 1,
  // unlike an unnamed column within a header.
  const numbers = { depth: 0, names: ['#1', '#2', '#3', '#4', '#5'], synthetic: true, partial: false };
  expect(readTableHeader(join(root, 'none.csv'))).toMatchObject(numbers);
  expect(readTableHeader(join(root, 'empty.csv'))).toMatchObject({ depth: 0, names: [], synthetic: true });

  const large = write('large.csv', ['id,name', ...rows(5000, (n) => `${n},x`)].join('\n'));
  // Grows the file to 9 MiB. Its header can still be told from the beginning, marked as partial,
  // but describe refuses the table.
  truncateSync(large, 9 * 1024 * 1024);
  expect(readTableHeader(large)).toMatchObject({ depth: 1, names: ['id', 'name'], partial: true });
  expect(await table.describe(large)).toEqual({ error: '文件过大或不可读' });
  // id and columns - 1 further cells make one table exactly at the limit of 16384 columns and one
  // just above it.
  const [widest, wider] = [16_384, 16_385].map((columns) => `id${',x'.repeat(columns - 1)}\n1,2\n`);
  expect(await table.describe(write('widest.csv', widest!))).toMatchObject({ keyColumn: 0 });
  expect(await table.describe(write('wider.csv', wider!))).toEqual({
    error: '表格最多 16384 列，这个文件更多',
  });
  expect(await table.candidates(join(root, 'none.csv'), 'x')).toEqual({ error: '没有这一列：x' });
  // A made-up name will do for a decision about a column.
  expect(await table.confirmSpec(join(root, 'none.csv'), '#1', INT)).toMatchObject({ ok: true });
  chmodSync(join(root, 'none.csv'), 0o444);
  expect(await table.describe(join(root, 'none.csv'))).toMatchObject({ obstacle: /只读/ });
});
