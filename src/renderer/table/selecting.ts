/**
 * The selected cells of the table. They are coordinates: once the rows are others, nothing is selected any more. Only the cell that is
 * chosen while the table is saved stays chosen when the rows return to their own order.
 */

import { mayFail } from '../../core/app/faults.ts';
import {
  advanceSelection,
  type CellSelection,
  isSingleCell,
  moveSelection,
  selectAll,
  selectCell,
} from '../../table/selection.ts';
import { element } from '../dom/element.ts';
import { ctrl, type KeyRow, key } from '../shell/keys/press.ts';
import type { FileLine, ScreenRow } from '../text-view/numberings.ts';
import { ActiveCell } from './active-cell.ts';
import type { CurrentTable, TablePage } from './current-table.ts';
import { columnCount, isHeaderLine, type OpenTable } from './open-table.ts';
import { areRead, readSelectedRows, selectedRows } from './selected-rows.ts';
import { figuresOf, ruleOf } from './selection-words.ts';
import { withReminder } from './unsaved.ts';

export interface SelectOptions {
  /** Scrolls to the cell that moves. */
  readonly reveal?: boolean;
  /** Also reads the rows that are not at hand. */
  readonly fill?: boolean;
}

interface Selected {
  readonly table: OpenTable;
  readonly cells: CellSelection;
}

type Move = Pick<KeyboardEvent, 'key'> & Partial<Pick<KeyboardEvent, 'shiftKey' | 'ctrlKey' | 'metaKey'>>;

export class Selecting {
  readonly keys: readonly KeyRow[];
  readonly #page: TablePage;
  readonly #current: CurrentTable;
  readonly #rule = document.head.appendChild(element('style'));
  readonly #active: ActiveCell;
  #selected: Selected | null = null;
  /** During such a save: the lines of the chosen row and of those in sight. Nobody else knows them while their texts are read anew. */
  #lines: Map<ScreenRow, FileLine> | null = null;

  constructor(page: TablePage, current: CurrentTable) {
    this.#page = page;
    this.#current = current;
    this.#active = new ActiveCell(page.text.textView.host);
    this.keys = this.#makeKeys();
    page.positions.onMoved(() => this.#active.follow());
    current.onChange(() => this.select(null));
    current.layer.onOtherRows(() => this.#followRows());
    page.onChange(['options'], () => this.#paint());
  }

  /** Null while nothing is selected, or the table shows as text. */
  get selection(): CellSelection | null {
    return this.#now?.cells ?? null;
  }

  /** Where no row is left, of a table that is all header or behind a filter, nothing is. */
  select(cells: CellSelection | null, { reveal = false, fill = false }: SelectOptions = {}): void {
    const table = this.#current.shown;
    const hasRows = this.#page.text.textView.list.scrollableLines > 0;
    this.#selected = table && cells && hasRows ? { table, cells } : null;
    this.#paint();
    if (!this.#selected) return;
    if (reveal) this.#current.layer.reveal(this.#selected.cells.focus);
    this.#noteLines();
    this.report();
    if (fill) void this.#fill(this.#selected).catch(mayFail);
  }

  /** `save` gives the rows of a sorted or filtered table other places. The cell that is chosen by then stays chosen. */
  async keepDuring<Result>(save: () => Promise<Result>): Promise<Result> {
    this.#lines = new Map();
    this.#noteLines();
    try {
      return await save();
    } finally {
      this.#lines = null;
    }
  }

  #noteLines(): void {
    if (!this.#lines) return;
    const { textView } = this.#page.text;
    const { currentLine: top, linesPerPage } = textView.list;
    const inSight = Array.from({ length: linesPerPage + 1 }, (_, at) => top + at);
    for (const row of [this.selection?.focus.row ?? top, ...inSight]) {
      const line = textView.originalLineOf(row);
      if (line !== null) this.#lines.set(row, line);
    }
  }

  #followRows(): void {
    const focus = this.selection?.focus;
    const line = focus && this.#lines?.get(focus.row);
    this.#lines?.clear();
    const row = line === undefined ? -1 : this.#page.text.textView.viewLineOf(line);
    this.select(row < 0 ? null : selectCell(row, focus!.col));
  }

  /** Goes to the next cell in this direction, for whoever types one value after another; at the table's edge it stays. */
  step(key: 'ArrowDown' | 'ArrowLeft' | 'ArrowRight'): void {
    this.#move({ key });
  }

  /** Tells the figures of what is selected, also when a value has become another one. */
  report(): void {
    const told = this.#now;
    if (!told) return;
    const { table, cells } = told;
    const rows = selectedRows(this.#page.text.textView, table, cells);
    const figures = figuresOf(
      rows.filter(({ line }) => !isHeaderLine(table, line)),
      table,
      cells,
    );
    if (figures.length === 0) return;
    // For as long as the cells are selected: a person looks at them between two looks at the sum.
    // The screen reader says the value of a single cell.
    this.#page.say(this, withReminder(figures, table.edits), { isSilent: isSingleCell(cells) });
  }

  get #now(): Selected | null {
    return this.#selected?.table === this.#current.shown ? this.#selected : null;
  }

  #paint(): void {
    const { host } = this.#page.text.textView;
    const painted = this.#now;
    this.#active.name(painted?.cells.focus ?? null);
    this.#rule.textContent = painted ? ruleOf(painted.cells, columnCount(painted.table)) : '';
    if (painted) host.dataset.cells = isSingleCell(painted.cells) ? 'one' : 'many';
    else {
      delete host.dataset.cells;
      this.#page.say(this, '');
    }
  }

  async #fill({ table, cells }: Selected): Promise<void> {
    const { textView } = this.#page.text;
    if (areRead(selectedRows(textView, table, cells))) return;
    await readSelectedRows(textView, table, cells);
    this.#noteLines();
    this.report();
  }

  // Keys

  #dimsOf(table: OpenTable) {
    const { list } = this.#page.text.textView;
    return { firstRow: list.lineOffset, rowCount: list.totalLines, colCount: columnCount(table) };
  }

  #move({ key, shiftKey: shift = false, ctrlKey = false, metaKey = false }: Move): void {
    const before = this.#now;
    if (!before) return;
    const moved = moveSelection({
      ...{ sel: before.cells, key, shift, ctrl: ctrlKey || metaKey },
      ...this.#dimsOf(before.table),
      pageRows: this.#page.text.textView.list.linesPerPage,
    });
    // A leap may lead beyond the rows at hand.
    if (moved) this.select(moved, { reveal: true, fill: true });
  }

  /** The first whole row that shows: the view stays where it is. */
  #begin(): void {
    const { list } = this.#page.text.textView;
    const { currentLine: top, totalLines } = list;
    const row = list.pixelsAbove(top) > 0 ? Math.min(top + 1, totalLines - 1) : top;
    this.select(selectCell(row, 0), { reveal: true });
  }

  #makeKeys(): readonly KeyRow[] {
    const isSelected = () => this.#now !== null;
    const arrows = key(
      ...['ArrowUp', 'ArrowDown', 'ArrowLeft', 'ArrowRight'],
      ...['Home', 'End', 'PageUp', 'PageDown'],
    );
    return [
      {
        meant: ctrl('a'),
        act: () => this.select(selectAll(this.#dimsOf(this.#current.shown!)), { fill: true }),
      },
      {
        meant: key('Escape'),
        possible: isSelected,
        act: () => {
          this.select(null);
          this.#page.text.textView.releaseCache();
        },
      },
      {
        meant: key('Tab'),
        possible: isSelected,
        act: ({ shiftKey: back }) => {
          const { table, cells: sel } = this.#now!;
          const next = advanceSelection({ sel, kind: 'tab', back, ...this.#dimsOf(table) });
          this.select(next, { reveal: true });
        },
      },
      { meant: arrows, possible: isSelected, act: (press) => this.#move(press) },
      { meant: arrows, act: () => this.#begin() },
    ];
  }
}
