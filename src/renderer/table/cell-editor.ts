/** The box that lies over a cell while a person types. A value that can't be taken stays in it, with the reason. */

import { withoutReturns } from '../../core/text/line-ends.ts';
import { refusalOf, splitPieces, splitRow } from '../../table/cells.ts';
import type { CellPlace } from '../../table/selection.ts';
import { element } from '../dom/element.ts';
import { ctrl, type KeyRow, key } from '../shell/keys/press.ts';
import { cellAt, placeOfCell } from './cell-place.ts';
import type { CurrentTable, TablePage } from './current-table.ts';
import type { Editing } from './editing.ts';
import { growColumn, isHeaderLine, type OpenTable } from './open-table.ts';
import type { Selecting } from './selecting.ts';

export interface CellEditor {
  /** Holds a value that differs from the cell's. */
  readonly isTyping: boolean;
  /** Brings the cell into view first. */
  open(place: CellPlace): void;
  /** False while a value stays in the box that can't be taken. */
  commit(): boolean;
  /** What to do when a person saves from within the box. */
  onSave(listener: () => void): void;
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

/** Until the rows of a cell far away are there. */
const MOST_FRAMES = 60;

const NO_CELL = '这一列不存在于该行，无法编辑';

export function createCellEditor(
  page: TablePage,
  current: CurrentTable,
  selecting: Selecting,
  editing: Editing,
): CellEditor {
  const { showStatus } = page;
  const { textView } = page.text;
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
  /** Why what was typed can't stand there. */
  let refusal = '';
  const saves: (() => void)[] = [];

  function refuse(reason: string): false {
    refusal = hint.textContent = reason;
    box.classList.add('bad');
    keepInWindow();
    return false;
  }

  async function open(place: CellPlace): Promise<void> {
    if (!commit()) {
      field.focus();
      return;
    }
    const cell = await cellInView(place);
    if (!commit()) return;
    const { row, col } = place;
    const table = current.shown;
    const line = textView.originalLineOf(row);
    const [inFile, now] = [textView.originalTextOf(row), textView.lineTextOf(row)];
    if (!table || line === null || inFile === null || now === null || isHeaderLine(table, line)) return;
    const { delim } = table.description;
    if (!cell) {
      if (col >= splitRow(now, delim).length) showStatus(NO_CELL);
      return;
    }
    const reason = editing.whyNot(now);
    if (reason !== null) {
      showStatus(reason);
      return;
    }
    const text = withoutReturns(now);
    const before = splitRow(text, delim)[col] ?? '';
    const piece = splitPieces(text, delim)[col];
    edited = { table, line, col, before, text: withoutReturns(inFile), piece };
    lieOver(cell);
    field.value = before;
    box.classList.add('on');
    keepInWindow();
    field.select();
  }

  /** Null for a cell that the row doesn't have. While the table still scrolls, the box would close at once. */
  async function cellInView(place: CellPlace): Promise<HTMLElement | null> {
    for (let frames = 0; ; frames++) {
      const { scrollTop, scrollLeft } = host;
      current.layer.reveal(place.row, place.col);
      const cell = cellAt(host, place);
      const isStill = scrollTop === host.scrollTop && scrollLeft === host.scrollLeft;
      if ((cell && isStill) || frames === MOST_FRAMES) return cell;
      await new Promise(requestAnimationFrame);
    }
  }

  function lieOver(cell: HTMLElement): void {
    const { left, top, width, height } = cell.getBoundingClientRect();
    const { fontFamily, fontSize } = getComputedStyle(cell);
    Object.assign(field.style, {
      ...{ fontFamily, fontSize, height: `${height}px` },
      width: `${Math.min(Math.max(width, 120), 2.5 * width)}px`,
    });
    Object.assign(box.style, { left: `${left}px`, top: `${top}px` });
    box.classList.remove('bad');
    hint.textContent = '';
  }

  /** A wide cell may reach beyond the window, and the reason below one of the last row as well. */
  function keepInWindow(): void {
    const { left, top, width, height } = box.getBoundingClientRect();
    box.style.left = `${Math.max(0, Math.min(left, innerWidth - width))}px`;
    box.style.top = `${Math.max(0, Math.min(top, innerHeight - height))}px`;
  }

  function close(): void {
    if (!edited) return;
    const hadFocus = document.activeElement === field;
    edited = null;
    box.classList.remove('on');
    if (hadFocus) host.focus({ preventScroll: true });
  }

  function commit(): boolean {
    if (!edited) return true;
    const { table, line, col, before, text, piece } = edited;
    const after = field.value;
    if (after === before) {
      close();
      return true;
    }
    if (piece === undefined) return refuse(NO_CELL);
    const reason = refusalOf(after, piece, table.description.delim);
    if (reason !== null) return refuse(reason);
    close();
    if (growColumn(table, col, after)) current.layer.refresh();
    editing.apply(table, [{ row: line, col, before, after }], () => text);
    return true;
  }

  field.addEventListener('keydown', (press) => {
    if (press.isComposing) return;
    const { key: name, shiftKey } = press;
    if (name === 'Escape') close();
    else if (name === 'Enter' && !shiftKey) {
      if (commit()) selecting.step('ArrowDown');
    } else if (name === 'Tab') {
      if (commit()) selecting.step(shiftKey ? 'ArrowLeft' : 'ArrowRight');
    } else if (ctrl('s', 'S')(press)) for (const save of saves) save();
    else {
      // What is typed is no shortcut.
      press.stopPropagation();
      return;
    }
    press.preventDefault();
    press.stopPropagation();
  });
  field.addEventListener('input', () => box.classList.remove('bad'));
  field.addEventListener('blur', () => void commit());
  /** The cell has moved away under the box. */
  function leaveCell(): void {
    if (commit()) return;
    showStatus(refusal);
    close();
  }
  host.addEventListener('scroll', leaveCell, { passive: true });
  addEventListener('resize', leaveCell);
  host.addEventListener('dblclick', ({ target }) => {
    const place = placeOfCell(target);
    if (place) void open(place);
  });
  page.onChange(['options'], () => {
    if (!current.shown) close();
  });
  current.onChange(() => {
    if (edited?.table !== current.table) close();
  });

  return {
    get isTyping() {
      return edited !== null && field.value !== edited.before;
    },
    open: (place) => void open(place),
    commit,
    onSave: (listener) => void saves.push(listener),
    keys: [
      {
        meant: key('F2', 'Enter'),
        possible: () => selecting.selection !== null,
        act: () => void open(selecting.selection!.focus),
      },
    ],
  };
}
