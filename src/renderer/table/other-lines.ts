/**
 * The lines of the open table say something else now: saved here or in another window, replaced by another program, read in
 * another encoding. What is unsaved was made of the old lines: it stays, and a save that doesn't fit is refused, so that
 * neither side is lost.
 */

import { haveSameLines } from '../../core/app/file-version.ts';
import type { CellEditor } from './cell-editor.ts';
import type { Saving } from './cell-saving.ts';
import type { CurrentTable, TablePage } from './current-table.ts';
import type { Editing } from './editing.ts';
import type { OpenTable } from './open-table.ts';

interface LinesParts {
  readonly editing: Editing;
  readonly editor: CellEditor;
  readonly saving: Saving;
}

export function followOtherLines(
  page: TablePage,
  current: CurrentTable,
  { editing, editor, saving }: LinesParts,
): void {
  const { showStatus } = page;
  const { textView, news } = page.text;

  function readAgain(table: OpenTable | null): void {
    if (table?.edits.pending.size === 0) editing.forget(table);
    else table?.edits.outdate();
    void current.describeAgain();
  }

  /** What is being typed was begun on the old ones, and is unsaved with the rest of these. */
  function linesMoved(): void {
    editor.leaveCell();
    readAgain(current.table);
  }

  news.listen({
    async 'book:content-replaced'(_file, { stamp, replaced, added, removed, windowStart, windowEnd }) {
      const { table } = current;
      if (!table) return;
      await saving.underWay;
      if (current.table !== table || !table.stamp) return;
      // It was this window's own save.
      if (haveSameLines(stamp, table.stamp)) return;
      if (added !== 0 || removed !== 0 || !haveSameLines(replaced, table.stamp)) {
        linesMoved();
        return;
      }
      // No line has moved: what was changed here still fits, but for lines that say something else now.
      table.stamp = stamp;
      table.edits.outdate(windowStart, windowEnd);
      void current.describeAgain();
    },
    // Where none has moved, whatever is typed goes on.
    'bigfile:replaced': (_file, news) => news.linesMoved && linesMoved(),
    'encoding:changed'(_file, { encoding }) {
      const { table } = current;
      if (!table || encoding.id === table.description.encoding) return;
      const unsaved = table.edits.pending.size;
      if (unsaved > 0) {
        // Another window has chosen it: what is unsaved here stays, in the encoding in which its lines were read.
        showStatus(`文件已换用 ${encoding.label} 编码 · 未保存的 ${unsaved} 行修改仍按原编码保存`);
        return;
      }
      editing.forget(table);
      void current.describeAgain();
    },
  });
  textView.onRefused(({ reading }) => {
    if (reading.lines !== current.table?.stamp?.lines) linesMoved();
  });
}
