/**
 * The unsaved values of the table: made, taken back, shown in place of the file's. They belong to lines of the file, so
 * sorting and filtering in between misplace none.
 */

import { canEncodeTo } from '../../core/text/encodings.ts';
import { withoutReturns } from '../../core/text/line-ends.ts';
import type { CellChange, EditStep, TableEdits } from '../../table/edits.ts';
import { withKeys } from '../shell/keys/names.ts';
import { ctrl, type KeyRow, key, withoutShift, withShift } from '../shell/keys/press.ts';
import type { CurrentTable, TablePage } from './current-table.ts';
import { isHeaderLine, type OpenTable } from './open-table.ts';
import { selectedRows } from './selected-rows.ts';
import type { Selecting } from './selecting.ts';
import { withReminder } from './unsaved.ts';

export interface Editing {
  /** Why nothing in a line can be changed and saved, as a sentence. */
  whyNot(text: string): string | null;
  /** `textOf`: what a line says in the file. */
  apply(table: OpenTable, step: EditStep, textOf: (line: number) => string): void;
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

  function whyNot(text: string): string | null {
    const { encoding } = state;
    if (isReadOtherwise(current.shown!)) return OTHER_ENCODING;
    if (text.includes('\ufffd')) return GARBLED;
    if (!encoding) return null;
    if (!encoding.detectedSupported) return `${encoding.detectedReason}，单元格不能修改`;
    return canEncodeTo(encoding.id) ? null : `不支持写回 ${encoding.label} 编码的文件，单元格不能修改`;
  }

  function refresh(table: OpenTable): void {
    const { pending, dirty } = table.edits;
    textView.setPendingLines(pending);
    textView.setDirtyCells(dirty);
    // That has waited for what is unsaved.
    if (pending.size === 0 && isReadOtherwise(table)) void current.describeAgain();
  }

  function clearSelectedCells(): void {
    const table = current.shown;
    const { selection } = selecting;
    if (!table || !selection) return;
    const rows = selectedRows(textView, table, selection).filter(({ line }) => !isHeaderLine(table, line));
    const missing = rows.filter(({ cells, line }) => !cells || line === null).length;
    if (missing > 0) {
      showStatus(`还有 ${missing} 行未读完，请稍候再清空`);
      return;
    }
    const texts = new Map(
      rows.map(({ row, line }) => [line!, withoutReturns(textView.originalTextOf(row)!)]),
    );
    const reason = [...texts.values()].reduce<string | null>((found, text) => found ?? whyNot(text), null);
    if (reason !== null) {
      showStatus(reason);
      return;
    }
    const first = Math.min(selection.anchor.col, selection.focus.col);
    const step: CellChange[] = [];
    for (const { line, cells } of rows) {
      for (const [at, before] of cells!.entries()) {
        if (before !== '') step.push({ row: line!, col: first + at, before, after: '' });
      }
    }
    if (step.length === 0) {
      showStatus('所选单元格本来就是空的');
      return;
    }
    table.edits.apply(step, (line) => texts.get(line)!);
    refresh(table);
    showStatus(withKeys(`已清空 ${step.length} 格 · Ctrl+S 保存 · Ctrl+Z 撤销`));
  }

  function takeStep(word: string, stepIn: (edits: TableEdits) => EditStep | null): void {
    const table = current.shown;
    const [change, ...others] = (table && stepIn(table.edits)) ?? [];
    if (!table || !change) return;
    const place = `第 ${change.row + 1} 行第 ${change.col + 1} 列`;
    const many = others.length > 0 ? `等 ${others.length + 1} 格` : '';
    refresh(table);
    showStatus(withReminder([`${word}：${place}${many}`], table.edits));
  }

  current.onChange(() => {
    textView.setPendingLines(current.table?.edits.pending ?? null);
    textView.setDirtyCells(current.table?.edits.dirty ?? null);
  });

  return {
    whyNot,
    refresh,
    clearSelectedCells,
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
      { meant: withShift(ctrl('z', 'Z')), act: () => takeStep('已重做', (edits) => edits.redo()) },
      { meant: withoutShift(ctrl('z', 'Z')), act: () => takeStep('已撤销', (edits) => edits.undo()) },
      { meant: ctrl('y', 'Y'), act: () => takeStep('已重做', (edits) => edits.redo()) },
      { meant: key('Delete'), possible: () => selecting.selection !== null, act: clearSelectedCells },
    ],
  };
}
