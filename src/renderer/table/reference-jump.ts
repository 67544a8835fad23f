/** From an id in one table to the row of another that it names. */

import type { TableDescriptionReply } from '../../bridge/families/table.ts';
import { splitColumn } from '../../table/cells.ts';
import { selectCell } from '../../table/selection.ts';
import { folderOf } from './folder.ts';
import { columnKey, type OpenTable } from './open-table.ts';
import type { TableContext } from './tables.ts';

const LINES_AT_ONCE = 2000;

/** Also to a table that doesn't hold the id, which is then said. Asks first when something is unsaved. */
export async function jumpToReference(ctx: TableContext, table: OpenTable, cell: HTMLElement): Promise<void> {
  const reference = table.references.get(columnKey(table, Number(cell.dataset.col)));
  if (!reference) return;
  const id = cell.textContent.trim();
  const { toTable, toFile } = reference;
  const path = folderOf(table.file.path) + toFile;
  const file = await ctx.opening.openByPath(path);
  if (!file || file.closed.aborted) return;
  const description = await ctx.koviReader.table.describe(path);
  if (description.error !== undefined) return;
  const row = await findRow(ctx, path, description, id);
  // Where the file was left last comes first.
  await ctx.positions.restored();
  if (file.closed.aborted) return;
  if (row === null) {
    ctx.showStatus(`${toTable} 里没有 ID ${id} —— 这是一处悬空引用`);
    return;
  }
  // From a table a person comes to a table.
  ctx.options.changeOption('schema', 'on');
  ctx.textView.gotoLine(ctx.textView.viewLineOf(row), 'center');
  if (ctx.shown()) ctx.selecting.select(selectCell(row, description.keyColumn));
  ctx.showStatus(`已跳到 ${toTable}（ID ${id}）`);
}

async function findRow(
  { koviReader }: TableContext,
  path: string,
  { delim, keyColumn, headerDepth }: Exclude<TableDescriptionReply, { readonly error: string }>,
  id: string,
): Promise<number | null> {
  for (let from = headerDepth; keyColumn >= 0; ) {
    const { lines } = await koviReader.bigfile.readLines(path, from, LINES_AT_ONCE);
    if (lines.length === 0) break;
    const at = lines.findIndex((line) => splitColumn(line, delim, keyColumn).trim() === id);
    if (at >= 0) return from + at;
    from += lines.length;
  }
  return null;
}
