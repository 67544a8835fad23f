/** The selected cells as texts of the file: the page holds only the cells near the view, and folded ones show something else. */

import { withoutReturns } from '../../core/text/line-ends.ts';
import { splitRow } from '../../table/cells.ts';
import { type CellSelection, selectionRect } from '../../table/selection.ts';
import type { TextView } from '../text-view/text-view.ts';
import type { OpenTable } from './open-table.ts';

/** One row of the selected area. `cells` is null while its line is not at hand. */
export interface SelectedRow {
  readonly row: number;
  /** The line of the file. */
  readonly line: number | null;
  readonly cells: readonly string[] | null;
}

export interface ReadRow extends SelectedRow {
  readonly line: number;
  readonly cells: readonly string[];
}

export const areRead = (rows: readonly SelectedRow[]): rows is readonly ReadRow[] =>
  rows.every(({ line, cells }) => line !== null && cells !== null);

/** Those that are not at hand are read first. Fails with a sentence when the rows have become others meanwhile. */
export async function readSelectedRows(
  textView: TextView,
  table: OpenTable,
  selection: CellSelection,
): Promise<readonly ReadRow[]> {
  const inForce = textView.rows?.id;
  const missing = () =>
    selectedRows(textView, table, selection).flatMap(({ row, cells }) => (cells ? [] : row));
  // A file that grows meanwhile ends a read early.
  for (let left = missing(), read = 1; left.length > 0 && read > 0; left = missing()) {
    read = await textView.fillCache(left);
  }
  const rows = selectedRows(textView, table, selection);
  if (inForce !== textView.rows?.id || !areRead(rows)) throw new Error('文件内容已变化，请重新选择');
  return rows;
}

/** The selected rows with the cells between the selected columns. */
export function selectedRows(
  textView: TextView,
  { description: { delim } }: OpenTable,
  selection: CellSelection,
): SelectedRow[] {
  const { r0, r1, c0, c1 } = selectionRect(selection);
  return Array.from({ length: r1 - r0 + 1 }, (_, index) => {
    const row = r0 + index;
    const text = textView.lineTextOf(row);
    const all = text === null ? null : splitRow(withoutReturns(text), delim);
    const cells = all && Array.from({ length: c1 - c0 + 1 }, (_, at) => all[c0 + at] ?? '');
    return { row, line: textView.originalLineOf(row), cells };
  });
}
