/**
 * Saves the changed cells of the open table, one save at a time, and only when a person says so. Whoever leaves the file is
 * asked first about what is unsaved.
 */

import { messageOf } from '../../core/app/faults.ts';
import { lineHash } from '../../core/edit/line-hash.ts';
import { copyOffer } from '../dialogs/copy-offer.ts';
import { ctrl, type KeyRow } from '../shell/keys/press.ts';
import type { CellEditor } from './cell-editor.ts';
import type { CurrentTable, TablePage } from './current-table.ts';
import type { Editing } from './editing.ts';
import type { OpenTable } from './open-table.ts';
import type { TableOrder } from './order.ts';
import type { Selecting } from './selecting.ts';

export interface Saving {
  /** Done when the save is answered; null while there is none. */
  readonly underWay: Promise<unknown> | null;
  /** False when it failed; the person has been told why. What was changed meanwhile is unsaved still. */
  save(): Promise<boolean>;
  readonly key: KeyRow;
}

/** What a save has to do with. */
interface SavingParts {
  readonly order: TableOrder;
  readonly selecting: Selecting;
  readonly editing: Editing;
  readonly editor: CellEditor;
}

export function createSaving(
  page: TablePage,
  current: CurrentTable,
  { order, selecting, editing, editor }: SavingParts,
): Saving {
  const { showStatus } = page;
  const { textView } = page.text;
  let saving: Promise<boolean> | null = null;

  /** Closes the open cell before it waits for another save: the one that is typed in by then stays open. */
  async function saveAll(): Promise<boolean> {
    if (!editor.commit()) return false;
    const edits = current.table?.edits;
    while (saving) await saving;
    const { table } = current;
    // What was taken back during the last save differs from the file only now.
    if (!table || table.edits !== edits || edits.pending.size === 0) return true;
    const work = () => save(table);
    saving = (textView.filterActive ? selecting.keepDuring(work) : work()).finally(() => {
      saving = null;
    });
    return saving;
  }

  async function save(table: OpenTable): Promise<boolean> {
    const { path, name } = table.file;
    const sent = new Map(table.edits.pending);
    const lines = [...sent].map(([row, line]) => ({ row, line, was: lineHash(table.edits.textInFile(row)) }));
    const wasReordered = textView.filterActive;
    showStatus('正在保存…');
    const reply = await page.koviReader.table
      .saveCells(path, lines, table.stamp, table.description.encoding)
      .catch((error) => ({ ok: false as const, error: messageOf(error), hasOtherLines: false }));
    if (current.table?.edits !== table.edits) return reply.ok;
    if (!reply.ok) {
      showStatus(reply.error || '保存失败');
      if (reply.hasOtherLines) {
        const changed = [...table.edits.pending].sort(([one], [other]) => one - other);
        // Nobody waits for the person to hear it.
        void page.dialogs.showAlert(reply.error, { offer: copyOffer(changed.map(([, line]) => line)) });
      }
      return false;
    }
    table.stamp = reply.stamp;
    table.edits.saved(sent);
    editing.refresh(table);
    // The main process has let go of sort and filters, since a value may have another place now.
    const follow = () => order.follow(reply.rows);
    await (wasReordered ? editor.carry(follow) : follow());
    showStatus(`已保存 ${reply.touched} 行到 ${name}${wasReordered ? ' · 已回到原始行序' : ''}`);
    return true;
  }

  editor.onSave(() => void saveAll());
  page.leaving.guard({
    reasons() {
      const count = (current.table?.edits.dirtyCount ?? 0) + Number(editor.isTyping);
      return count > 0 ? [`${count} 处表格编辑未保存`] : [];
    },
    save: saveAll,
    saving: () => saving,
    discard() {
      if (current.table) editing.forget(current.table);
    },
  });

  return {
    save: saveAll,
    get underWay() {
      return saving;
    },
    key: { meant: ctrl('s', 'S'), act: () => void saveAll() },
  };
}
