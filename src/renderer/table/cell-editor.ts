/** Changes one cell after another: a box lies over the cell while a person types, and keeps a value that can't be taken. */

import { withoutReturns } from '../../core/text/line-ends.ts';
import { type EditableCell, editableCells, refusalOf, splitRow } from '../../table/cells.ts';
import { beginsInQuotes } from '../../table/quotes.ts';
import { type CellPlace, selectCell } from '../../table/selection.ts';
import { ctrl, type KeyRow, key } from '../shell/keys/press.ts';
import { CellBox } from './cell-box.ts';
import { cellAt, placeOfCell, rowAt } from './cell-place.ts';
import type { CurrentTable, TablePage } from './current-table.ts';
import type { Editing } from './editing.ts';
import { growColumn, isHeaderLine, type OpenTable } from './open-table.ts';
import type { Selecting } from './selecting.ts';

interface Edited {
  readonly table: OpenTable;
  readonly line: number;
  readonly col: number;
  readonly before: string;
  /** The line as it stands in the file. */
  readonly text: string;
  /** The cell as it shows. */
  readonly cell: EditableCell;
}

/** The frames in which the rows of a cell far away must be there. */
const MOST_FRAMES = 60;

const NO_CELL = '这一列不存在于该行，无法编辑';

export class CellEditor {
  readonly keys: readonly KeyRow[];
  readonly #box = new CellBox();
  readonly #page: TablePage;
  readonly #current: CurrentTable;
  readonly #selecting: Selecting;
  readonly #editing: Editing;
  readonly #savers: (() => void)[] = [];
  #edited: Edited | null = null;
  /** While there are any, the table scrolls by itself, and the box goes along. */
  #carries = 0;

  constructor(page: TablePage, current: CurrentTable, selecting: Selecting, editing: Editing) {
    this.#page = page;
    this.#current = current;
    this.#selecting = selecting;
    this.#editing = editing;
    this.keys = [
      {
        meant: key('F2', 'Enter'),
        possible: () => selecting.selection !== null,
        act: () => void this.open(selecting.selection!.focus),
      },
    ];
    this.#listen();
  }

  /** Whether the box holds a value that differs from the cell's. */
  get isTyping(): boolean {
    return this.#edited !== null && this.#box.value !== this.#edited.before;
  }

  /** Calls back when a person saves from within the box. */
  onSave(listener: () => void): void {
    this.#savers.push(listener);
  }

  /** Brings the cell into view first. */
  async open(chosen: CellPlace): Promise<void> {
    if (!this.commit()) {
      this.#box.field.focus();
      return;
    }
    const { textView } = this.#page.text;
    const { numbering } = textView.list;
    // When the rows get other places meanwhile, the chosen cell goes along.
    const place = () =>
      textView.list.numbering === numbering ? chosen : (this.#selecting.selection?.focus ?? null);
    // The line behind a cell far away is known once it shows.
    await this.#cellInView(place);
    await this.#current.describeUpTo(textView.originalLineOf(place()?.row ?? 0) ?? 0);
    const cell = await this.#cellInView(place);
    const edited = this.#lookAt(place());
    if (!edited || !this.commit()) return;
    if (typeof edited === 'string') this.#page.showStatus(edited);
    else if (cell) {
      this.#edited = edited;
      this.#box.open(cell, edited.before);
    }
  }

  /** False while a value stays in the box that can't be taken. */
  commit(): boolean {
    if (!this.#edited) return true;
    const { table, line, col, before, text, cell } = this.#edited;
    const after = this.#box.value;
    if (after === before) {
      this.#close();
      return true;
    }
    const reason = refusalOf(after, cell);
    if (reason !== null) {
      this.#box.refuse(reason);
      return false;
    }
    this.#close();
    if (growColumn(table, col, after)) this.#current.layer.refresh();
    this.#editing.apply(table, [{ row: line, col, before, after }], () => text);
    return true;
  }

  /** While the rows get other places, what is being typed goes on, and then over its cell again. */
  async carry(move: () => Promise<void>): Promise<void> {
    this.#carries++;
    try {
      await move();
    } finally {
      const isThere = this.#comeAlong().finally(() => this.#carries--);
      // A window that nobody sees gets no frames, and its save ends all the same.
      if (this.#edited) await isThere;
    }
  }

  /** The chosen cell comes into view, and the box over it. */
  async #comeAlong(): Promise<void> {
    if (this.#edited) {
      const { line, col } = this.#edited;
      this.#selecting.select(selectCell(this.#page.text.textView.viewLineOf(line), col));
    }
    const cell = await this.#cellInView(() => this.#selecting.selection?.focus ?? null);
    if (cell && this.#edited) this.#box.moveTo(cell);
    // The table has scrolled by then.
    await new Promise(requestAnimationFrame);
  }

  #close(): void {
    if (!this.#edited) return;
    const hadFocus = document.activeElement === this.#box.field;
    this.#edited = null;
    this.#box.close();
    if (hadFocus) this.#page.text.textView.host.focus({ preventScroll: true });
  }

  /** What would be edited there, or as a sentence why nothing can be; null for what is no cell of the data. */
  #lookAt(place: CellPlace | null): Edited | string | null {
    if (!place) return null;
    const { row, col } = place;
    const { textView } = this.#page.text;
    const table = this.#current.shown;
    const line = textView.originalLineOf(row);
    const [inFile, now] = [textView.originalTextOf(row), textView.lineTextOf(row)];
    if (!table || line === null || inFile === null || now === null || isHeaderLine(table, line)) return null;
    const { delim, quotedLines } = table.description;
    const text = withoutReturns(now);
    const before = splitRow(text, delim)[col];
    if (before === undefined) return NO_CELL;
    const cell = editableCells(text, delim, beginsInQuotes(quotedLines, line))[col]!;
    return this.#editing.whyNot(now) ?? { table, line, col, before, text: withoutReturns(inFile), cell };
  }

  /** Null for one that the row doesn't have. While the table still scrolls, the box would close at once. */
  async #cellInView(placeNow: () => CellPlace | null): Promise<HTMLElement | null> {
    const { textView } = this.#page.text;
    const { host } = textView;
    for (let frames = 0; ; frames++) {
      const place = placeNow();
      if (!place) return null;
      const { scrollTop, scrollLeft } = host;
      this.#current.layer.reveal(place);
      const isStill = scrollTop === host.scrollTop && scrollLeft === host.scrollLeft;
      // A row that is still being read has no cells, or those of before.
      const isRead = textView.originalTextOf(place.row) !== null;
      const isThere = isStill && isRead && rowAt(host, place)?.querySelector('.cell');
      if (isThere || frames === MOST_FRAMES) return cellAt(host, place);
      await new Promise(requestAnimationFrame);
    }
  }

  #listen(): void {
    const { text, onChange } = this.#page;
    const { host } = text.textView;
    this.#box.field.addEventListener('keydown', (press) => this.#press(press));
    this.#box.field.addEventListener('blur', () => void this.commit());
    host.addEventListener('scroll', () => this.#carries > 0 || this.leaveCell(), { passive: true });
    addEventListener('resize', () => this.leaveCell());
    host.addEventListener('dblclick', ({ target }) => {
      const place = placeOfCell(target);
      if (place) void this.open(place);
    });
    onChange(['options'], () => {
      if (!this.#current.shown) this.#close();
    });
    this.#current.onChange(() => {
      if (this.#edited?.table !== this.#current.table) this.#close();
    });
  }

  /** The cell has moved away under the box: what was typed belongs where it was. */
  leaveCell(): void {
    if (this.commit()) return;
    this.#page.showStatus(this.#box.reason);
    this.#close();
  }

  #press(press: KeyboardEvent): void {
    if (press.isComposing) return;
    press.stopPropagation();
    const { key: name, shiftKey } = press;
    if (name === 'Escape') this.#close();
    else if (name === 'Enter' && !shiftKey) {
      if (this.commit()) this.#selecting.step('ArrowDown');
    } else if (name === 'Tab') {
      if (this.commit()) this.#selecting.step(shiftKey ? 'ArrowLeft' : 'ArrowRight');
    } else if (ctrl('s', 'S')(press)) {
      for (const save of this.#savers) save();
    } else return;
    press.preventDefault();
  }
}
