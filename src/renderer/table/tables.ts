/**
 * Everything that a window does with tables, made once, in layers: the open table, its order, the selected cells, editing, and
 * then menus and sheets. Each gets those before it; what goes the other way is told to whoever has asked to hear it.
 */

import type { TableDescriptionReply } from '../../bridge/families/table.ts';
import { ctrl, type KeyRow } from '../shell/keys/press.ts';
import type { TextFile } from '../shell/open-file.ts';
import { CellEditor } from './cell-editor.ts';
import { wireCellMenu } from './cell-menu.ts';
import { createSaving, type Saving } from './cell-saving.ts';
import { createCellSheet } from './cell-sheet.ts';
import { createColumnSheet } from './column-sheet.ts';
import { wireColumnWidths } from './column-widths.ts';
import { wireTableCopy } from './copy-cells.ts';
import { CurrentTable, type TablePage } from './current-table.ts';
import { createEditing } from './editing.ts';
import { createFilterPanel } from './filter-panel.ts';
import { createFolderWork, type FolderWork } from './folder-scan.ts';
import { TableOrder } from './order.ts';
import { followOtherLines } from './other-lines.ts';
import { wirePointing } from './pointing.ts';
import { Selecting } from './selecting.ts';

export interface Tables {
  readonly current: CurrentTable;
  readonly selecting: Selecting;
  readonly folder: FolderWork;
  readonly saving: Saving;
  open(file: TextFile, description: Promise<TableDescriptionReply>): Promise<void>;
}

export function createTables(page: TablePage): Tables {
  const { host } = page.text.textView;
  const current = new CurrentTable(page);
  const order = new TableOrder(page, current);

  const selecting = new Selecting(page, current);
  wirePointing(page, current, selecting);
  wireTableCopy(page, current, selecting);

  const editing = createEditing(page, current, selecting);
  const editor = new CellEditor(page, current, selecting, editing);
  const saving = createSaving(page, current, { order, selecting, editing, editor });
  followOtherLines(page, current, { editing, editor, saving });

  wireColumnWidths(page, current);
  wireCellMenu(page, current, { order, selecting, editing, editor });
  const filterPanel = createFilterPanel(page, current, order);
  const columnSheet = createColumnSheet(page, current);
  const cellSheet = createCellSheet(page, current, selecting);
  const folder = createFolderWork(page, current, columnSheet);

  current.layer.head.addEventListener('click', (click) => {
    const target = click.target instanceof Element ? click.target : null;
    const control = target?.closest<HTMLElement>('.col-sort, .col-filter, .col-grip, .col-head');
    if (!control) return;
    const col = Number(control.dataset.col);
    if (control.matches('.col-sort')) void order.toggleSort(col);
    else if (control.matches('.col-filter')) void filterPanel.openFilterPanel(col, control);
    else if (control.matches('.col-head')) columnSheet.openAt(control);
  });

  const findKey: KeyRow = {
    meant: ctrl('f', 'F'),
    act: () => page.showStatus('表格按列查找：指向列名，点它右边的 ▢'),
  };
  page.text.addKeys(() => {
    // An open sheet has keys of its own.
    if (columnSheet.isOpen() || cellSheet.isOpen()) return [];
    if (current.shown) return [saving.key, ...editing.keys, ...editor.keys, ...selecting.keys, findKey];
    // Its lines show as they stand, and what was changed can still be saved.
    return current.table && current.table.edits.pending.size > 0 ? [saving.key] : [];
  });

  // The header is drawn anew with other columns, and a sheet would lose the one at which it is open.
  let { scrollLeft } = host;
  host.addEventListener(
    'scroll',
    () => {
      if (scrollLeft === host.scrollLeft) return;
      ({ scrollLeft } = host);
      filterPanel.close();
      columnSheet.close();
    },
    { passive: true },
  );
  page.onChange(['options'], () => {
    if (!current.shown) filterPanel.close();
  });
  current.onChange(() => {
    if (current.table) return;
    for (const sheet of [filterPanel, columnSheet, cellSheet]) sheet.close();
  });

  return {
    current,
    selecting,
    folder,
    saving,
    async open(file, description) {
      const table = await current.open(file, description);
      if (table) await folder.offerScan(table);
    },
  };
}
