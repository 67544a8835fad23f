/** Leads from an id in one table to the row of another that it names. */

import type { TableDescriptionReply } from '../../bridge/families/table.ts';
import { splitColumn } from '../../table/cells.ts';
import { selectCell } from '../../table/selection.ts';
import type { CurrentTable, TablePage } from './current-table.ts';
import { columnKey, folderOf } from './open-table.ts';
import type { Selecting } from './selecting.ts';

const LINES_AT_ONCE = 2000;

/** Goes where an id leads, also to a table that doesn't hold it, which is then said. Asks first about unsaved work. */
export async function jumpToReference(
  page: TablePage,
  current: CurrentTable,
  selecting: Selecting,
  cell: HTMLElement,
): Promise<void> {
  const table = current.shown;
  const reference = table?.references.get(columnKey(table, Number(cell.dataset.col)));
  if (!table || !reference) return;
  const id = cell.textContent.trim();
  const { toTable, toFile } = reference;
  const path = folderOf(table) + toFile;
  const file = await page.opening.openByPath(path);
  if (!file || file.closed.aborted) return;
  const description = await page.koviReader.table.describe(path);
  if (description.error !== undefined) return;
  const row = await findRow(page, path, description, id);
  // Where the file was left last comes first.
  await page.positions.restored();
  if (file.closed.aborted) return;
  if (row === null) {
    page.showStatus(`${toTable} 里没有 ID ${id} —— 这是一处悬空引用`);
    return;
  }
  // From a table a person comes to a table.
  page.options.changeOption('schema', 'on');
  const { textView } = page.text;
  textView.gotoLine(textView.viewLineOf(row), 'center');
  if (current.shown) selecting.select(selectCell(row, description.keyColumn));
  page.showStatus(`已跳到 ${toTable}（ID ${id}）`);
}

async function findRow(
  { koviReader }: TablePage,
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
