/**
 * Changing cells. A box lies over the cell while a person types; what is committed shows at once and stays unsaved until it
 * is saved on purpose. Changes belong to lines of the file, so sorting and filtering in between misplace none.
 */

import { lineHash } from '../../core/edit/line-hash.ts';
import { canEncodeTo } from '../../core/text/encodings.ts';
import { withoutReturns } from '../../core/text/line-ends.ts';
import { refusalOf, splitPieces, splitRow } from '../../table/cells.ts';
import type { CellChange, EditStep, TableEdits } from '../../table/edits.ts';
import { selectCell } from '../../table/selection.ts';
import { element } from '../dom/element.ts';
import { withKeys } from '../shell/keys/names.ts';
import { ctrl, type KeyRow, key, withoutShift, withShift } from '../shell/keys/press.ts';
import { growColumn, isReordered, type OpenTable } from './open-table.ts';
import { isHeaderLine, selectedRows } from './selecting.ts';
import type { TableContext } from './tables.ts';

export interface Editing {
  openEditor(row: number, col: number): void;
  /** Whether nothing is left in the box: a value that can't be taken stays, with the reason. */
  commitEditor(): boolean;
  closeEditor(): void;
  clearSelectedCells(): void;
  /** False when something is unsaved still; the person has been told why. */
  saveEdits(): Promise<boolean>;
  isSaving(): boolean;
  /** What is unsaved, and the keys for it; null when nothing is. */
  reminder(): string | null;
  /** The lines of the file say something else: what was made of them before can't be saved any more. */
  forgetLines(table: OpenTable): void;
  readonly saveKey: KeyRow;
  readonly keys: readonly KeyRow[];
}

interface Edited {
  readonly table: OpenTable;
  readonly line: number;
  readonly col: number;
  readonly before: string;
  /** The line as it stands in the file, and the cell as it shows, with its quotes. */
  readonly text: string;
  readonly piece: string | undefined;
}

const NO_CELL = '这一列不存在于该行，无法编辑';
const OTHER_ENCODING = '文件已换了编码：请先保存或撤销已改的单元格，再改其他的';
const GARBLED = '这一行有无法解码的字节，修改会丢失它们：请先换用正确的编码';

export function createEditing(ctx: TableContext): Editing {
  const { textView, layer, shown, showStatus, state } = ctx;
  const { host } = textView;
  const field = element('input', {
    id: 'ce-input',
    autocomplete: 'off',
    spellcheck: false,
    ariaLabel: '单元格',
  });
  const hint = element('p', { id: 'ce-hint', role: 'alert' });
  const box = element('div', { id: 'cell-editor', className: 'ui' }, field, hint);
  document.body.append(box);
  let edited: Edited | null = null;
  let saving: Promise<boolean> | null = null;

  function refuse(reason: string): false {
    hint.textContent = reason;
    box.classList.add('bad');
    return false;
  }

  /** The file is read in another encoding than the table was described in, in which what is unsaved is saved. */
  const isReadOtherwise = ({ description }: OpenTable) =>
    state.encoding !== null && state.encoding.id !== description.encoding;

  /** That has waited for what is unsaved. */
  function describeIfReadOtherwise(table: OpenTable): void {
    if (table.edits.pending.size === 0 && isReadOtherwise(table)) void ctx.describeAgain();
  }

  /** Why nothing in the text can be changed and saved, as a sentence. */
  function whyNot(text: string): string | null {
    const { encoding } = state;
    if (isReadOtherwise(shown()!)) return OTHER_ENCODING;
    if (text.includes('\ufffd')) return GARBLED;
    if (!encoding) return null;
    if (!encoding.detectedSupported) return `${encoding.detectedReason}，单元格不能修改`;
    return canEncodeTo(encoding.id) ? null : `不支持写回 ${encoding.label} 编码的文件，单元格不能修改`;
  }

  function openEditor(row: number, col: number): void {
    if (edited && !commitEditor()) {
      field.focus();
      return;
    }
    const table = shown();
    const line = textView.originalLineOf(row);
    const [inFile, now] = [textView.originalTextOf(row), textView.lineTextOf(row)];
    if (!table || line === null || inFile === null || now === null || isHeaderLine(table, line)) return;
    const cell = ctx.selecting.cellAt(row, col);
    if (!cell) {
      if (col >= splitRow(now, table.description.delim).length) showStatus(NO_CELL);
      return;
    }
    const reason = whyNot(now);
    if (reason !== null) {
      showStatus(reason);
      return;
    }
    const { delim } = table.description;
    const text = withoutReturns(now);
    const before = splitRow(text, delim)[col] ?? '';
    const piece = splitPieces(text, delim)[col];
    edited = { table, line, col, before, text: withoutReturns(inFile), piece };
    const { left, top, width, height } = cell.getBoundingClientRect();
    const { fontFamily, fontSize } = getComputedStyle(cell);
    Object.assign(field.style, {
      ...{ fontFamily, fontSize, height: `${height}px` },
      width: `${Math.min(Math.max(width, 120), 2.5 * width)}px`,
    });
    Object.assign(box.style, { left: `${left}px`, top: `${top}px` });
    box.classList.remove('bad');
    hint.textContent = '';
    field.value = before;
    box.classList.add('on');
    field.select();
  }

  function closeEditor(): void {
    if (!edited) return;
    const hadFocus = document.activeElement === field;
    edited = null;
    box.classList.remove('on');
    if (hadFocus) host.focus({ preventScroll: true });
  }

  function commitEditor(): boolean {
    if (!edited) return false;
    const { table, line, col, before, text, piece } = edited;
    const after = field.value;
    if (after === before) {
      closeEditor();
      return true;
    }
    if (piece === undefined) return refuse(NO_CELL);
    const reason = refusalOf(after, piece, table.description.delim);
    if (reason !== null) return refuse(reason);
    closeEditor();
    table.edits.apply([{ row: line, col, before, after }], () => text);
    if (growColumn(table, col, after)) layer.refresh();
    refreshEdits(table);
    return true;
  }

  /** The text, the marks and the count follow the edits. */
  function refreshEdits(table: OpenTable): void {
    const { edits } = table;
    textView.setPendingLines(edits.pending);
    textView.setDirtyCells(edits.dirty);
    describeIfReadOtherwise(table);
    remindOfEdits();
  }

  function reminder(): string | null {
    const edits = shown()?.edits;
    if (!edits || edits.dirtyCount === 0) return null;
    return withKeys(`${edits.dirtyCount} 处未保存 · Ctrl+S 保存${edits.canUndo ? ' · Ctrl+Z 撤销' : ''}`);
  }

  /** Behind what the status line tells. */
  function remindOfEdits(): void {
    const tip = reminder();
    if (!tip) return;
    const status = ctx.elements['text-status'].textContent;
    showStatus(status === '' || status.includes('未保存') ? tip : `${status} · ${tip}`);
  }

  function clearSelectedCells(): void {
    const table = shown();
    if (!table?.selection) return;
    const rows = selectedRows(ctx, table).filter(({ line }) => !isHeaderLine(table, line));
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
    const first = Math.min(table.selection.anchor.col, table.selection.focus.col);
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
    refreshEdits(table);
    showStatus(withKeys(`已清空 ${step.length} 格 · Ctrl+S 保存 · Ctrl+Z 撤销`));
  }

  function takeStep(word: string, stepIn: (edits: TableEdits) => EditStep | null): void {
    const table = shown();
    const [change, ...others] = (table && stepIn(table.edits)) ?? [];
    if (!table || !change) return;
    const place = `第 ${change.row + 1} 行第 ${change.col + 1} 列`;
    showStatus(`${word}：${place}${others.length > 0 ? `等 ${others.length + 1} 格` : ''}`);
    refreshEdits(table);
  }

  /** One at a time: the second begins with what the first has left. */
  async function saveEdits(): Promise<boolean> {
    await saving;
    const table = ctx.table();
    if (edited && !commitEditor()) return false;
    if (!table || table.edits.pending.size === 0) return true;
    saving = save(table).finally(() => {
      saving = null;
    });
    return saving;
  }

  async function save(table: OpenTable): Promise<boolean> {
    const { path, name } = table.file;
    const sent = new Map(table.edits.pending);
    const lines = [...sent].map(([row, line]) => ({ row, line, was: lineHash(table.edits.textInFile(row)) }));
    const focus = table.selection?.focus;
    const focusedLine = focus ? textView.originalLineOf(focus.row) : null;
    const reply = await ctx.koviReader.table
      .saveCells(path, lines, table.stamp, table.description.encoding)
      .catch((error: Error) => ({ ok: false as const, error: error.message }));
    if (ctx.table() !== table) return reply.ok;
    if (!reply.ok) {
      showStatus(reply.error || '保存失败');
      return false;
    }
    table.stamp = reply.stamp;
    table.edits.saved(sent);
    textView.setPendingLines(table.edits.pending);
    textView.setDirtyCells(table.edits.dirty);
    const wasReordered = isReordered(table);
    // The main process has let go of sort and filters, since a value may have another place now.
    await ctx.order.follow(table, reply.rows);
    describeIfReadOtherwise(table);
    if (wasReordered && focusedLine !== null && shown() === table) {
      ctx.selecting.select(selectCell(textView.viewLineOf(focusedLine), focus!.col), { reveal: true });
    }
    showStatus(`已保存 ${reply.touched} 行到 ${name}${wasReordered ? ' · 已回到原始行序' : ''}`);
    return table.edits.pending.size === 0;
  }

  field.addEventListener('keydown', (press) => {
    if (press.isComposing) return;
    const { key: name, shiftKey } = press;
    if (name === 'Escape') closeEditor();
    else if (name === 'Enter' && !shiftKey) {
      if (commitEditor()) ctx.selecting.advance('enter', false);
    } else if (name === 'Tab') {
      if (commitEditor()) ctx.selecting.advance('tab', shiftKey);
    } else if (ctrl('s', 'S')(press)) void saveEdits();
    else {
      // What is typed is no shortcut.
      press.stopPropagation();
      return;
    }
    press.preventDefault();
    press.stopPropagation();
  });
  field.addEventListener('input', () => box.classList.remove('bad'));
  field.addEventListener('blur', () => void (edited && commitEditor()));
  /** The cell has moved away under the box. */
  function leaveCell(): void {
    if (!edited || commitEditor()) return;
    showStatus(hint.textContent);
    closeEditor();
  }
  host.addEventListener('scroll', leaveCell, { passive: true });
  addEventListener('resize', leaveCell);
  host.addEventListener('dblclick', ({ target }) => {
    const cell = target instanceof Element ? target.closest<HTMLElement>('.cell') : null;
    const row = cell?.closest<HTMLElement>('.line')?.dataset.lineNo;
    if (cell && row !== undefined) openEditor(Number(row), Number(cell.dataset.col));
  });

  ctx.leaving.guard({
    reasons() {
      const isTyping = edited !== null && field.value !== edited.before;
      const count = (ctx.table()?.edits.dirtyCount ?? 0) + Number(isTyping);
      return count > 0 ? [`${count} 处表格编辑未保存`] : [];
    },
    save: saveEdits,
    discard() {
      const table = ctx.table();
      if (table) forgetLines(table);
    },
  });

  function forgetLines(table: OpenTable): void {
    table.edits.discard();
    refreshEdits(table);
  }

  const hasSelection = () => shown()?.selection != null;
  const saveKey: KeyRow = { meant: ctrl('s', 'S'), act: () => void saveEdits() };

  return {
    forgetLines,
    isSaving: () => saving !== null,
    saveKey,
    openEditor,
    commitEditor,
    closeEditor,
    clearSelectedCells,
    saveEdits,
    reminder,
    keys: [
      saveKey,
      { meant: withShift(ctrl('z', 'Z')), act: () => takeStep('已重做', (edits) => edits.redo()) },
      { meant: withoutShift(ctrl('z', 'Z')), act: () => takeStep('已撤销', (edits) => edits.undo()) },
      { meant: ctrl('y', 'Y'), act: () => takeStep('已重做', (edits) => edits.redo()) },
      { meant: key('Delete'), possible: hasSelection, act: clearSelectedCells },
      {
        meant: key('F2', 'Enter'),
        possible: hasSelection,
        act() {
          const { row, col } = shown()!.selection!.focus;
          openEditor(row, col);
        },
      },
    ],
  };
}
