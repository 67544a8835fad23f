/** What is told of the selected cells, and the style rule that paints them. */

import { type CellSelection, selectionRect } from '../../table/selection.ts';
import { totalsOf } from '../../table/totals.ts';
import { decimalMarkIn, type OpenTable } from './open-table.ts';
import type { SelectedRow } from './selected-rows.ts';

/** The figures of these rows, which hold the selected cells, part by part; none without a cell. */
export function figuresOf(
  rows: readonly SelectedRow[],
  table: OpenTable,
  selection: CellSelection,
): readonly string[] {
  const read = rows.flatMap(({ cells }) => (cells ? [cells] : []));
  const missing = rows.length - read.length;
  const { c0, c1 } = selectionRect(selection);
  const marks = Array.from({ length: c1 - c0 + 1 }, (_, at) => decimalMarkIn(table, c0 + at));
  const { count, numeric, empty, figures } = totalsOf(read, marks);
  if (count + missing === 0) return [];
  return [
    `${count} 格`,
    ...(numeric > 0 ? [`${numeric} 个数值`] : []),
    ...(figures ? [`和 ${figures.sum}`] : []),
    ...(figures && numeric > 1 ? [`均 ${figures.average}`] : []),
    ...(figures ? [`最小 ${figures.least} · 最大 ${figures.greatest}`] : []),
    ...(numeric > 0 && !figures ? ['单位不同，不求和'] : []),
    ...(empty > 0 ? [`${empty} 个空`] : []),
    ...(missing > 0 ? [`还有 ${missing} 行正在读取…`] : []),
  ];
}

/** A rule that lists more rows than this costs more than it tells apart. */
const MOST_LISTED_ROWS = 200;

/** By coordinates, so that rows which come and go while the table scrolls take it up by themselves. */
export function ruleOf(selection: CellSelection, columnCount: number): string {
  const { r0, r1, c0, c1 } = selectionRect(selection);
  const { row, col } = selection.focus;
  const oneOf = (name: string, from: number, to: number) =>
    `:is(${Array.from({ length: to - from + 1 }, (_, at) => `[data-${name}="${from + at}"]`).join()})`;
  const rows = r1 - r0 < MOST_LISTED_ROWS ? oneOf('line-no', r0, r1) : '';
  const columns = c1 - c0 + 1 < columnCount ? oneOf('col', c0, c1) : '';
  return `
    #text-view .line${rows} .cell${columns} { background-color: var(--cell-chosen); }
    #text-view .line[data-line-no="${row}"] .cell[data-col="${col}"] {
      outline: 2px solid var(--cell-focus);
      outline-offset: -2px;
    }`;
}
