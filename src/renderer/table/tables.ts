/**
 * Everything that a window does with tables, made once. The features are small modules over the one `OpenTable`; they reach
 * it, and each other, through the `TableContext`.
 */

import type { TableDescriptionReply } from '../../bridge/families/table.ts';
import { isSameFilePath } from '../../core/project/identity.ts';
import { MAX_TABLE_BYTES } from '../../table/budget.ts';
import { ctrl, type KeyRow } from '../shell/keys/press.ts';
import type { TextFile } from '../shell/open-file.ts';
import type { TextView } from '../text-view/text-view.ts';
import { wireCellMenu } from './cell-menu.ts';
import { type CellSheet, createCellSheet } from './cell-sheet.ts';
import { type ColumnSheet, createColumnSheet } from './column-sheet.ts';
import { wireColumnWidths } from './column-widths.ts';
import { wireTableCopy } from './copy.ts';
import { createEditing, type Editing } from './editing.ts';
import { createFilterPanel, type FilterPanel } from './filter-panel.ts';
import { createFolderWork, type FolderWork } from './folder.ts';
import { createTableLayer, type TableLayer } from './layer.ts';
import { createOpenTable, isReordered, type OpenTable } from './open-table.ts';
import { createTableOrder, type TableOrder } from './order.ts';
import { createSelecting, type Selecting } from './selecting.ts';
import type { TablePage } from './wire.ts';

export interface TableContext extends TablePage {
  readonly textView: TextView;
  readonly layer: TableLayer;
  /** The table of the open file; null until it is described. */
  table(): OpenTable | null;
  /** The same, but null while its lines show as they stand. */
  shown(): OpenTable | null;
  /** Describes the open table anew, after a decision about it. What is unsaved stays. */
  describeAgain(): Promise<void>;
  readonly order: TableOrder;
  readonly filterPanel: FilterPanel;
  readonly selecting: Selecting;
  readonly editing: Editing;
  readonly columnSheet: ColumnSheet;
  readonly cellSheet: CellSheet;
  readonly folder: FolderWork;
}

export interface Tables {
  readonly context: TableContext;
  open(file: TextFile, description: Promise<TableDescriptionReply>): Promise<void>;
}

const TOO_LARGE = `按纯文本显示：表格最大 ${MAX_TABLE_BYTES / 2 ** 20} MB，这个文件更大`;

export function createTables(page: TablePage): Tables {
  const { textView } = page.text;
  let table: OpenTable | null = null;
  /** Why the open file is shown as text. */
  let refusal: string | null = null;

  const base = {
    ...page,
    textView,
    layer: createTableLayer(textView),
    table: () => table,
    shown: () => (textView.options.schema === 'on' ? table : null),
    describeAgain,
  };
  // They call each other, each only once all are there.
  const ctx = base as typeof base & { -readonly [Name in keyof TableContext]: TableContext[Name] };
  ctx.order = createTableOrder(ctx);
  ctx.filterPanel = createFilterPanel(ctx);
  ctx.selecting = createSelecting(ctx);
  ctx.editing = createEditing(ctx);
  ctx.columnSheet = createColumnSheet(ctx);
  ctx.cellSheet = createCellSheet(ctx);
  ctx.folder = createFolderWork(ctx);
  wireColumnWidths(ctx);
  wireTableCopy(ctx);
  wireCellMenu(ctx);
  const { layer, order, filterPanel, selecting, editing, columnSheet, cellSheet, folder } = ctx;

  layer.head.addEventListener('click', (click) => {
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
    if (ctx.shown()) return [...editing.keys, ...selecting.keys, findKey];
    // Its lines show as they stand, and what was changed can still be saved.
    return table && table.edits.pending.size > 0 ? [editing.saveKey] : [];
  });
  // The header is drawn anew with other columns, and a sheet would lose the one at which it is open.
  let { scrollLeft } = textView.host;
  textView.host.addEventListener(
    'scroll',
    () => {
      if (scrollLeft === textView.host.scrollLeft) return;
      ({ scrollLeft } = textView.host);
      filterPanel.close();
      columnSheet.close();
    },
    { passive: true },
  );
  page.onChange(['options'], () => {
    if (!ctx.shown()) {
      filterPanel.close();
      editing.closeEditor();
      // As text the file shows all its lines.
      if (table && isReordered(table)) void order.clearTableView();
    }
    // After the words that tell what was set.
    queueMicrotask(tellWhyPlain);
    selecting.select(ctx.shown()?.selection ?? null);
    order.refreshViewBar();
  });

  // The lines say something else now: saved here or in another window, replaced by another program, read in another encoding.
  const isOpen = (path: string | undefined) => table !== null && isSameFilePath(path, table.file.path);
  /** What is unsaved was made of the old lines: it stays, and its save is refused, so that neither side is lost. */
  function readAgain(): void {
    if (table!.edits.pending.size === 0) editing.forgetLines(table!);
    void describeAgain();
  }
  page.koviReader.on('book:content-replaced', ({ path, stamp, added, removed }) => {
    if (!isOpen(path)) return;
    // Where no line has moved, what is unsaved here still fits, but for lines that say something else now.
    if (added === 0 && removed === 0) table!.stamp = stamp;
    void textView.reloadContent();
    // This window's own save is about to be answered.
    if (!editing.isSaving()) readAgain();
  });
  /** The text view has dropped its rows, and with them sort and filters. */
  function rowsAreGone(): void {
    if (!table) return;
    table.sort = null;
    table.filters.clear();
    order.refreshViewBar();
    readAgain();
  }
  page.koviReader.on('bigfile:replaced', ({ path }) => {
    if (isOpen(path)) rowsAreGone();
  });
  textView.onRefused(rowsAreGone);
  page.koviReader.on('encoding:changed', ({ path, encoding }) => {
    if (!isOpen(path) || encoding.id === table!.description.encoding) return;
    const unsaved = table!.edits.pending.size;
    if (unsaved > 0) {
      // Another window has chosen it: what is unsaved here stays, in the encoding in which its lines were read.
      page.showStatus(`文件已换用 ${encoding.label} 编码 · 未保存的 ${unsaved} 行修改仍按原编码保存`);
      return;
    }
    editing.forgetLines(table!);
    void describeAgain().then(() => table && order.readOtherwise(table));
  });

  /** A person who wants a table and sees text is told the reason. */
  function tellWhyPlain(): void {
    if (refusal !== null && textView.options.schema === 'on') page.showStatus(refusal);
  }

  async function describeAgain(): Promise<void> {
    const before = table;
    if (!before) return;
    const reply = await page.koviReader.table.describe(before.file.path);
    if (table !== before || reply.error !== undefined) return;
    const { stamp, ...description } = reply;
    if (before.edits.pending.size === 0) before.stamp = stamp;
    const { delim, headerDepth } = before.description;
    if (delim === description.delim && headerDepth === description.headerDepth) {
      before.description = description;
      layer.refresh();
      return;
    }
    // What is unsaved was written for cells as they were cut: it stays until it is saved or given up.
    if (delim !== description.delim && before.edits.pending.size > 0) return;
    // Other lines are data now, or other texts are cells: nothing that was chosen among them holds.
    selecting.select(null);
    table = createOpenTable(before.file, description, before.stamp);
    if (delim === description.delim) table.edits = before.edits;
    layer.show(table);
    order.refreshViewBar();
    if (!isReordered(before)) return;
    const { rows } = await page.koviReader.table.resetView(before.file.path);
    await textView.reloadAfterReorder(null, false, rows);
  }

  function close(): void {
    editing.closeEditor();
    filterPanel.close();
    columnSheet.close();
    cellSheet.close();
    folder.reset();
    selecting.select(null);
    table = refusal = null;
    layer.show(null);
    textView.setPendingLines(null);
    textView.setDirtyCells(null);
    order.refreshViewBar();
  }

  return {
    context: ctx,
    async open(file, description) {
      const reply = await description;
      if (file.closed.aborted) return;
      file.closed.addEventListener('abort', close);
      if (reply.error !== undefined) {
        refusal = file.meta.bytes > MAX_TABLE_BYTES ? TOO_LARGE : `按纯文本显示：${reply.error}`;
        tellWhyPlain();
        return;
      }
      const { stamp, ...described } = reply;
      table = createOpenTable(file, described, stamp);
      layer.show(table);
      // That the header's lines are no rows any more is no reading on.
      page.positions.settle();
      await folder.offerScan(table);
    },
  };
}
