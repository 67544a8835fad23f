/**
 * The unsaved values of the table: made, taken back, shown in place of the file's. They belong to lines of the file, so
 * sorting and filtering in between misplace none.
 */

import { messageOf } from '../../core/app/faults.ts';
import { canEncodeTo } from '../../core/text/encodings.ts';
import { withoutReturns } from '../../core/text/line-ends.ts';
import type { EditStep, TableEdits } from '../../table/edits.ts';
import { selectionRect } from '../../table/selection.ts';
import { withKeys } from '../shell/keys/names.ts';
import { ctrl, type KeyRow, key } from '../shell/keys/press.ts';
import { clearingOf } from './clearing.ts';
import type { CurrentTable, TablePage } from './current-table.ts';
import { isHeaderLine, type OpenTable } from './open-table.ts';
import { readSelectedRows } from './selected-rows.ts';
import type { Selecting } from './selecting.ts';
import { withReminder } from './unsaved.ts';

export interface Editing {
  /** Why a line can't be changed and saved, as a sentence. */
  whyNot(line: string): string | null;
  /** `textOf`: what a line says in the file. */
  apply(table: OpenTable, step: EditStep, textOf: (line: number) => string): void;
  /** But for those that can't be changed. What is not at hand is read first. */
  clearSelectedCells(): void;
  /** The text and the marks follow the edits, after a save for example. */
  refresh(table: OpenTable): void;
  /** The lines of the file say something else: what was made of them before can't be saved any more. */
  forget(table: OpenTable): void;
  readonly keys: readonly KeyRow[];
}

const OTHER_ENCODING = '文件已换了编码：请先保存或撤销已改的单元格，再改其他的';
const GARBLED = '这一行有无法解码的字节，修改会丢失它们：请先换用正确的编码';

export function createEditing(page: TablePage, current: CurrentTable, selecting: Selecting): Editing {
  const { showStatus, state } = page;
  const { textView } = page.text;

  /** The file is read in another encoding than the table was described in, in which what is unsaved is saved. */
  const isReadOtherwise = ({ description }: OpenTable) =>
    state.encoding !== null && state.encoding.id !== description.encoding;

  const whyNot = (line: string) => whyNone() ?? (line.includes('\ufffd') ? GARBLED : null);

  function whyNone(): string | null {
    const { encoding } = state;
    const table = current.shown!;
    if (table.description.obstacle !== null) return table.description.obstacle;
    if (isReadOtherwise(table)) return OTHER_ENCODING;
    if (!encoding) return null;
    if (!encoding.detectedSupported) return `${encoding.detectedReason}，单元格不能修改`;
    return canEncodeTo(encoding.id) ? null : `不支持写回 ${encoding.label} 编码的文件，单元格不能修改`;
  }

  function showEdits(edits: TableEdits | undefined): void {
    textView.setPendingLines(edits?.pending ?? null);
    textView.setDirtyCells(edits?.dirty ?? null);
    page.change({ unsavedEdits: edits?.dirtyCount ?? 0 });
  }

  function refresh(table: OpenTable): void {
    const { pending } = table.edits;
    showEdits(table.edits);
    if (pending.size > 0) return;
    // That has waited for what is unsaved.
    if (table.edits.isOutdated || isReadOtherwise(table)) void current.describeAgain();
    if (table.edits.isOutdated) table.edits.discard();
  }

  async function clearSelectedCells(): Promise<void> {
    const table = current.shown;
    const { selection } = selecting;
    if (!table || !selection) return;
    const read = () => readSelectedRows(textView, table, selection);
    await current.describeUpTo((await read()).reduce((last, { line }) => Math.max(last, line), 0));
    // They may have become others in that wait.
    const rows = await read();
    if (current.shown !== table) return;
    const reason = whyNone();
    if (reason !== null) {
      showStatus(reason);
      return;
    }
    const { delim, quotedLines } = table.description;
    const data = rows.filter(({ line }) => !isHeaderLine(table, line));
    const { step, refused } = clearingOf(
      data.map((each) => ({ ...each, text: textView.lineTextOf(each.row)! })),
      { first: selectionRect(selection).c0, delim, quotedLines, whyNot },
    );
    if (step.length > 0) {
      const texts = new Map(data.map(({ row, line }) => [line, textView.originalTextOf(row)!]));
      table.edits.apply(step, (line) => withoutReturns(texts.get(line)!));
      refresh(table);
    }
    const done = step.length > 0 ? [withKeys(`已清空 ${step.length} 格 · Ctrl+S 保存 · Ctrl+Z 撤销`)] : [];
    const left = refused.length > 0 ? [`${refused.length} 格未清空：${refused[0]}`] : [];
    showStatus([...done, ...left].join(' · ') || '所选单元格本来就是空的');
  }

  const clear = () =>
    void textView.keepCacheDuring(clearSelectedCells).catch((error) => showStatus(messageOf(error)));

  function takeStep(word: string, stepIn: (edits: TableEdits) => EditStep | null): void {
    const table = current.shown;
    const [change, ...others] = (table && stepIn(table.edits)) ?? [];
    if (!table || !change) return;
    const place = `第 ${change.row + 1} 行第 ${change.col + 1} 列`;
    const many = others.length > 0 ? `等 ${others.length + 1} 格` : '';
    refresh(table);
    showStatus(withReminder([`${word}：${place}${many}`], table.edits));
  }

  current.onChange(() => showEdits(current.table?.edits));

  return {
    whyNot,
    refresh,
    clearSelectedCells: clear,
    apply(table, step, textOf) {
      table.edits.apply(step, textOf);
      refresh(table);
      selecting.report();
    },
    forget(table) {
      table.edits.discard();
      refresh(table);
    },
    keys: [
      { meant: ctrl('Z'), act: () => takeStep('已重做', (edits) => edits.redo()) },
      { meant: ctrl('z'), act: () => takeStep('已撤销', (edits) => edits.undo()) },
      { meant: ctrl('y', 'Y'), act: () => takeStep('已重做', (edits) => edits.redo()) },
      {
        meant: key('Delete'),
        possible: () => selecting.selection !== null,
        act: () => void clearSelectedCells(),
      },
    ],
  };
}
