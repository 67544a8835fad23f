import { expect, it } from 'vitest';
import { visualWidth } from './text-width.ts';
import { COL_MAX_WIDTH, columnWidthsOfLines, computeColumnWidths, visibleColumnWindow } from './widths.ts';

const widthsOf = (names: readonly string[], values: readonly string[]) =>
  computeColumnWidths({ names, dataRows: values.map((value) => [value]) });
const rows = (count: number, value: (n: number) => string) =>
  Array.from({ length: count }, (_, n) => value(n));

it.each<[string, readonly string[], readonly string[], number]>([
  ['no name and no value', [''], ['', ''], 3],
  ['a Chinese name', ['价格'], [''], 4],
  ['a long name', ['n'.repeat(30)], ['1'], 16],
  ['one huge value', ['v'], [...rows(400, () => '12345'), 'x'.repeat(18_000)], 5],
  ['long comments', ['v'], rows(50, () => 'x'.repeat(90)), COL_MAX_WIDTH],
  ['ids that grow', ['id'], rows(1020, String), 4],
])('gives a column the room that its values need: %s', (_what, names, values, width) => {
  expect(widthsOf(names, values)).toEqual([width]);
});

it('counts wide characters twice', () => {
  expect([visualWidth('价格ab'), visualWidth('😀'), visualWidth()]).toEqual([6, 1, 0]);
  expect(columnWidthsOfLines(['1;abcdef', '"a;b;c";x'], ';')).toEqual([5, 6]);
});

it('draws the columns in view, beside the frozen ones, and keeps the room of the others', () => {
  const view = { widths: rows(10, () => '').map(() => 9), chPx: 10, cellOverhead: 10, viewportW: 300 };
  const columns = (scrollLeft: number, more = {}) => {
    const { from, to, padLeft, padRight, padLeftCells, padRightCells } = visibleColumnWindow({
      ...{ ...view, scrollLeft },
      ...more,
    });
    return [from, to, padLeft, padRight, padLeftCells, padRightCells];
  };
  expect(columns(0)).toEqual([0, 3, 0, 63, 0, 7]);
  expect(columns(450, { freezeCount: 1, buffer: 1 })).toEqual([4, 9, 27, 9, 3, 1]);
  expect(columns(5000, { freezeCount: 2, buffer: 1 })).toEqual([2, 3, 0, 63, 0, 7]);
  expect(columns(0, { freezeCount: 99 })).toEqual([10, 10, 0, 0, 0, 0]);
});
