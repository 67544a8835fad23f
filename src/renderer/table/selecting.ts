/**
 * The selected cells of the table. They are coordinates, painted by one style rule, so rows that come and go while the table
 * scrolls take it up by themselves. Once the rows are others, nothing is selected. What is selected is told in figures.
 */

import {
  advanceSelection,
  type CellSelection,
  moveSelection,
  selectAll,
  selectCell,
  selectionRect,
  summarizeSelection,
} from '../../table/selection.ts';
import { element } from '../dom/element.ts';
import { ctrl, type KeyRow, key } from '../shell/keys/press.ts';
import type { CurrentTable, TablePage } from './current-table.ts';
import { columnCount, isHeaderLine, type OpenTable } from './open-table.ts';
import { areRead, readSelectedRows, selectedRows } from './selected-rows.ts';
import { withReminder } from './unsaved.ts';

export interface SelectOptions {
  /** Scrolls to the cell that moves. */
  readonly reveal?: boolean;
  /** Also reads the rows that are not at hand: a copy can't wait for them. */
  readonly fill?: boolean;
}

export interface Selecting {
  /** Null while nothing is selected, or the table shows as text. */
  readonly selection: CellSelection | null;
  select(selection: CellSelection | null, options?: SelectOptions): void;
  /** To the next cell in this direction, for whoever types one value after another; at the table's edge it stays. */
  step(key: 'ArrowDown' | 'ArrowLeft' | 'ArrowRight'): void;
  /** Tells the figures anew: a selected value is another one. */
  report(): void;
  readonly keys: readonly KeyRow[];
}

/** A rule that lists more rows than this costs more than it tells apart. */
const MOST_LISTED_ROWS = 200;

const textOfNumber = (value: number) => String(Math.round(value * 1e6) / 1e6);

export function createSelecting(page: TablePage, current: CurrentTable): Selecting {
  const { textView } = page.text;
  const { host, list } = textView;
  const { layer } = current;
  const rule = document.head.appendChild(element('style'));
  let selected: { readonly table: OpenTable; readonly cells: CellSelection } | null = null;

  const now = () => (selected && selected.table === current.shown ? selected : null);

  const dimsOf = (table: OpenTable) => ({
    firstRow: list.lineOffset,
    rowCount: list.totalLines,
    colCount: columnCount(table),
  });

  function paint(): void {
    const painted = now();
    if (!painted) {
      rule.textContent = '';
      delete host.dataset.cells;
      return;
    }
    const { cells, table } = painted;
    const { r0, r1, c0, c1 } = selectionRect(cells);
    const oneOf = (name: string, from: number, to: number) =>
      `:is(${Array.from({ length: to - from + 1 }, (_, at) => `[data-${name}="${from + at}"]`).join()})`;
    const rows = r1 - r0 < MOST_LISTED_ROWS ? oneOf('line-no', r0, r1) : '';
    const columns = c1 - c0 + 1 < columnCount(table) ? oneOf('col', c0, c1) : '';
    const focused = `[data-line-no="${cells.focus.row}"] .cell[data-col="${cells.focus.col}"]`;
    rule.textContent = `
      #text-view .line${rows} .cell${columns} { background-color: var(--cell-chosen); }
      #text-view .line${focused} { outline: 2px solid var(--cell-focus); outline-offset: -2px; }`;
    host.dataset.cells = r0 === r1 && c0 === c1 ? 'one' : 'many';
  }

  function select(cells: CellSelection | null, { reveal = false, fill = false }: SelectOptions = {}): void {
    const table = current.shown;
    selected = table && cells ? { table, cells } : null;
    paint();
    if (!selected) {
      forgetReport();
      return;
    }
    if (reveal) layer.reveal(selected.cells.focus.row, selected.cells.focus.col);
    report();
    if (fill) void fillSelected(selected).catch(() => {});
  }

  async function fillSelected({ table, cells }: NonNullable<typeof selected>): Promise<void> {
    if (areRead(selectedRows(textView, table, cells))) return;
    await readSelectedRows(textView, table, cells);
    report();
  }

  function report(): void {
    const told = now();
    if (!told) return;
    const { table, cells: selection } = told;
    const rows = selectedRows(textView, table, selection).filter(({ line }) => !isHeaderLine(table, line));
    const missing = rows.filter(({ cells }) => !cells).length;
    const { count, numeric, sum, avg, min, max, empty } = summarizeSelection(
      rows.flatMap(({ cells }) => cells ?? []),
    );
    if (count + missing === 0) return;
    const parts = [`${count} 格`];
    if (numeric > 0) parts.push(`${numeric} 个数值`, `和 ${textOfNumber(sum)}`);
    if (numeric > 1) parts.push(`均 ${textOfNumber(avg!)}`);
    if (numeric > 0) parts.push(`最小 ${textOfNumber(min!)} · 最大 ${textOfNumber(max!)}`);
    if (empty > 0) parts.push(`${empty} 个空`);
    if (missing > 0) parts.push(`还有 ${missing} 行正在读取…`);
    const sentence = withReminder(parts, table.edits);
    // For as long as the cells are selected: a person looks at them between two looks at the sum.
    page.say(report, sentence);
  }

  const forgetReport = () => page.say(report, '');

  current.onChange(() => select(null));
  layer.onOtherRows(() => select(null));
  page.onChange(['options'], () => {
    paint();
    if (!now()) forgetReport();
  });

  function moveBy(press: Pick<KeyboardEvent, 'key'> & Partial<KeyboardEvent>): void {
    const before = now();
    if (!before) return;
    const { key, shiftKey: shift = false, ctrlKey = false, metaKey = false } = press;
    const moved = moveSelection({
      ...{ sel: before.cells, key, shift, ctrl: ctrlKey || metaKey },
      ...dimsOf(before.table),
      pageRows: list.linesPerPage,
    });
    // A leap may lead beyond the rows at hand.
    if (moved) select(moved, { reveal: true, fill: true });
  }

  function move(press: KeyboardEvent): void {
    if (!now()) {
      const { currentLine: top } = list;
      // The row at the top may be cut off, and the view stays where it is.
      const row = list.pixelsAbove(top) > 0 ? Math.min(top + 1, list.totalLines - 1) : top;
      select(selectCell(row, 0), { reveal: true });
      return;
    }
    moveBy(press);
  }

  function tab({ shiftKey: back }: KeyboardEvent): void {
    const { table, cells: sel } = now()!;
    select(advanceSelection({ sel, kind: 'tab', back, ...dimsOf(table) }), { reveal: true });
  }

  const hasSelection = () => now() !== null;
  return {
    get selection() {
      return now()?.cells ?? null;
    },
    select,
    report,
    step: (key) => moveBy({ key }),
    keys: [
      {
        meant: ctrl('a'),
        act: () => select(selectAll(dimsOf(current.shown!)), { fill: true }),
      },
      {
        meant: key('Escape'),
        possible: hasSelection,
        act() {
          select(null);
          textView.releaseCache();
        },
      },
      {
        meant: key('Tab'),
        possible: hasSelection,
        act: tab,
      },
      {
        meant: key(
          ...['ArrowUp', 'ArrowDown', 'ArrowLeft', 'ArrowRight'],
          ...['Home', 'End', 'PageUp', 'PageDown'],
        ),
        act: move,
      },
    ],
  };
}
