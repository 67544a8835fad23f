import { expect, it } from 'vitest';
import { describeFolder, type TableFile } from './folder.ts';
import type { ColumnSpec } from './grammar.ts';
import { checkColumnAgainstSpec, lintScan, renderReport } from './health.ts';
import { emptyProfile, setColumn } from './profile.ts';
import { schemaOfLines } from './schema.ts';

const tableOf = (
  file: string,
  lines: readonly string[],
  encoding: TableFile['encoding'] = 'utf8',
): TableFile => {
  const text = lines.join('\n');
  return {
    file,
    encoding,
    encodingConfidence: 'guess',
    schema: schemaOfLines(text.split('\n')),
    bytes: text.length,
  };
};
const int: ColumnSpec = { k: 'atom', t: 'int' };

it('folds what is wrong in the same way, and says where', () => {
  const values = ['1', 'x', ...new Array(39).fill('1o'), '2'];
  const lineNumbers = values.map((_, at) => at + 2);
  const issues = checkColumnAgainstSpec({
    table: 't',
    column: 'c',
    spec: int,
    values,
    lineNumbers,
    confirmed: true,
  });
  expect(issues.map(({ severity, message, count }) => [severity, message, count])).toEqual([
    ['error', '不符合规格 int（第 3 行）', 1],
    ['error', '不符合规格 int（第 4, 5, 6, 7, 8 行等 39 处）', 39],
  ]);
  const many = Array.from({ length: 30 }, (_, n) => `v${n % 25}`);
  const stopped = checkColumnAgainstSpec({
    table: 't',
    column: 'c',
    spec: int,
    values: many,
    confirmed: false,
  });
  expect([stopped.length, stopped[0]!.severity]).toEqual([20, 'warn']);
});

it('finds no fault with numbers and what is missing among them', () => {
  const late = (usual: string, ...values: readonly string[]) => [...new Array(300).fill(usual), ...values];
  const columns = {
    whole: late('5', 'NA', ' 7', '12O', '1,234', '1 234'),
    decimals: late('5', '2.5', '8.98e-06', '-', '..', '12O'),
    gaps: late('NA', 'n/a', '\\N', '12O').map((value, row) => (row % 9 === 0 ? '0.5' : value)),
    codes: late('x', 'NA', '5'),
  };
  const names = Object.keys(columns);
  const rows = Array.from({ length: 306 }, (_, row) =>
    Object.values(columns)
      .map((values) => `"${values[row] ?? ''}"`)
      .join(),
  );
  const scan = describeFolder([tableOf('a.csv', [names.join(), ...rows])], emptyProfile(), '');
  expect(lintScan(scan).issues.map(({ column, spec, value }) => [column, spec, value])).toEqual([
    ['whole', 'int', '12O'],
    ['whole', 'int', '1,234'],
    ['whole', 'int', '1 234'],
    ['decimals', 'float', '12O'],
    ['gaps', 'float', '12O'],
  ]);
});

it('takes no number apart, however it is written', () => {
  const rows = (row: (n: number) => string) => Array.from({ length: 40 }, (_, n) => row(n));
  const issuesOf = (lines: readonly string[]) =>
    lintScan(describeFolder([tableOf('a.csv', lines)], emptyProfile(), '')).issues.map(
      ({ message }) => message,
    );
  const prices = rows((n) => `Ort ${n};${n}.074,25 €;${n},5;${n % 9},${n} %`);
  expect(issuesOf(['Ort;Preis;PM10;Anteil', ...prices])).toEqual([]);
  const pairs = rows((n) => `item ${n}\t${n},${n % 7}`);
  expect(issuesOf(['name\tcount', ...pairs])).toEqual([expect.stringContaining('需选择')]);
});

it('is sure of a lost reference only where the names agree', () => {
  const items = ['id,name', ...Array.from({ length: 30 }, (_, n) => `${1000 + 7 * n},item`)];
  const shops = (name: string) => [
    `id,${name}`,
    ...Array.from({ length: 20 }, (_, n) => `${n + 1},${n === 4 ? 999 : 1000 + 7 * n}`),
  ];
  const severityOf = (name: string) =>
    lintScan(
      describeFolder([tableOf('Items.csv', items), tableOf('b.csv', shops(name))], emptyProfile(), ''),
    ).issues.map(({ severity }) => severity);
  expect([severityOf('itemId'), severityOf('countyId')]).toEqual([['error'], ['warn']]);
});

it('looks at a folder as a whole', () => {
  const items = ['id,name,slots', ...Array.from({ length: 30 }, (_, n) => `${1000 + 7 * n},item,${n}`)];
  const shops = [
    'id,itemId,price',
    '',
    ...Array.from({ length: 20 }, (_, n) => `${n + 1},${n === 4 ? 999 : 1000 + 7 * n},${n === 9 ? '5o' : n}`),
  ];
  const locale = (texts: readonly string[]) => ['id,i18n', ...texts.map((text, n) => `${n},${text}`)];
  const tables = [
    tableOf('Item.csv', items),
    tableOf('Shop.csv', shops),
    tableOf('locale_en.csv', locale(['yes', 'no', 'maybe', 'never'])),
    tableOf('locale_de.csv', locale(['ja', ' ', 'vielleicht']), 'gb18030'),
  ];
  const { profile } = setColumn(emptyProfile(), 'data/Shop.csv', 'price', { spec: int }, 'confirmed');
  const { scope, ...report } = lintScan(describeFolder(tables, profile, 'data'));
  expect(report.summary).toBe('2 个错误 · 2 个可疑 · 0 项待确认');
  expect(scope).toEqual({ files: 4, columns: 10, confirmedSpecs: 1 });
  // Lines are those of the file, blank ones counted.
  expect(renderReport(report, scope)).toContain(
    [
      '错误 —— 已确认规格下的确定问题（2）',
      '-'.repeat(52),
      '  [spec-violation] Shop.price  行12',
      '      不符合规格 int（第 12 行）',
      '      当前值：5o',
      '  [dangling-ref] Shop.itemId',
      '      引用 Item 时有 1 个 ID 不存在',
      '      涉及值：999',
      '',
    ].join('\n'),
  );
  expect(renderReport(report, scope)).toContain('      locale_de.csv（gb18030）\n');
  expect(report.issues.map(({ type }) => type).slice(2)).toEqual(['encoding-outlier', 'locale-missing']);
});
