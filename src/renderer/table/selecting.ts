/**
 * Selecting cells with pointer and keys. The selection is coordinates, painted by one style rule: rows that come and go while
 * the table scrolls take it up by themselves. What is selected is told in figures.
 */

import { withoutReturns } from '../../core/text/line-ends.ts';
import { splitRow } from '../../table/cells.ts';
import {
  advanceSelection,
  type CellPlace,
  type CellSelection,
  extendTo,
  moveSelection,
  selectAll,
  selectCell,
  selectionRect,
  summarizeSelection,
} from '../../table/selection.ts';
import { element } from '../dom/element.ts';
import { ctrl, type KeyRow, key } from '../shell/keys/press.ts';
import { columnCount, type OpenTable } from './open-table.ts';
import type { TableContext } from './tables.ts';

export interface SelectOptions {
  /** Scrolls to the cell that moves. */
  readonly reveal?: boolean;
  /** Also reads the rows that are not at hand: a copy can't wait for them. */
  readonly fill?: boolean;
}

export interface Selecting {
  select(selection: CellSelection | null, options?: SelectOptions): void;
  /** To the cell below, or beside, for whoever types one value after another. */
  advance(kind: 'tab' | 'enter', back: boolean): void;
  report(): void;
  /** Null while the cell is not in the page. */
  cellAt(row: number, col: number): HTMLElement | null;
  readonly keys: readonly KeyRow[];
}

/** One row of the selected area. `cells` is null while its line is not at hand. */
export interface SelectedRow {
  readonly row: number;
  /** The line of the file. */
  readonly line: number | null;
  readonly cells: readonly string[] | null;
}

/** A rule that lists more rows than this costs more than it tells apart. */
const MOST_LISTED_ROWS = 200;

const textOfNumber = (value: number) => String(Math.round(value * 1e6) / 1e6);

/** The selected rows with the cells between the selected columns. */
export function selectedRows({ textView }: TableContext, table: OpenTable): SelectedRow[] {
  if (!table.selection) return [];
  const { r0, r1, c0, c1 } = selectionRect(table.selection);
  return Array.from({ length: r1 - r0 + 1 }, (_, index) => {
    const row = r0 + index;
    const text = textView.lineTextOf(row);
    const all = text === null ? null : splitRow(withoutReturns(text), table.description.delim);
    const cells = all && Array.from({ length: c1 - c0 + 1 }, (_, at) => all[c0 + at] ?? '');
    return { row, line: textView.originalLineOf(row), cells };
  });
}

export const isHeaderLine = ({ description }: OpenTable, line: number | null) =>
  line !== null && line < description.headerDepth;

export function createSelecting(ctx: TableContext): Selecting {
  const { textView, layer, shown } = ctx;
  const { host, list } = textView;
  const rule = document.head.appendChild(element('style'));
  const hotRule = document.head.appendChild(element('style'));
  /** What the status line tells of the selection. */
  let reported = '';

  const dimsOf = (table: OpenTable) => ({
    firstRow: list.lineOffset,
    rowCount: list.totalLines,
    colCount: columnCount(table),
  });

  function paint(table: OpenTable | null): void {
    if (!table?.selection) {
      rule.textContent = '';
      delete host.dataset.cells;
      return;
    }
    const { focus } = table.selection;
    const { r0, r1, c0, c1 } = selectionRect(table.selection);
    const oneOf = (name: string, from: number, to: number) =>
      `:is(${Array.from({ length: to - from + 1 }, (_, at) => `[data-${name}="${from + at}"]`).join()})`;
    const rows = r1 - r0 < MOST_LISTED_ROWS ? oneOf('line-no', r0, r1) : '';
    const columns = c1 - c0 + 1 < columnCount(table) ? oneOf('col', c0, c1) : '';
    const focused = `[data-line-no="${focus.row}"] .cell[data-col="${focus.col}"]`;
    rule.textContent = `
      #text-view .line${rows} .cell${columns} { background-color: var(--cell-chosen); }
      #text-view .line${focused} { outline: 2px solid var(--cell-focus); outline-offset: -2px; }`;
    host.dataset.cells = r0 === r1 && c0 === c1 ? 'one' : 'many';
  }

  function select(
    selection: CellSelection | null,
    { reveal = false, fill = false }: SelectOptions = {},
  ): void {
    const table = shown();
    if (table) table.selection = selection;
    paint(table);
    if (!selection) forgetReport();
    if (!table || !selection) return;
    if (reveal) layer.reveal(selection.focus.row, selection.focus.col);
    report();
    if (fill) void readSelected(table).catch(() => {});
  }

  async function readSelected(table: OpenTable): Promise<void> {
    const { r0, r1 } = selectionRect(table.selection!);
    const rows = Array.from({ length: r1 - r0 + 1 }, (_, index) => r0 + index);
    const missing = rows.filter((row) => textView.lineTextOf(row) === null);
    if (missing.length === 0) return;
    await textView.fillCache(missing);
    if (shown() === table) report();
  }

  function report(): void {
    const table = shown();
    if (!table?.selection) return;
    const rows = selectedRows(ctx, table).filter(({ line }) => !isHeaderLine(table, line));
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
    const reminder = ctx.editing.reminder();
    if (reminder) parts.push(reminder);
    reported = parts.join(' · ');
    // For as long as the cells are selected: a person looks at them between two looks at the sum.
    ctx.keepStatus(reported);
  }

  function forgetReport(): void {
    if (reported !== '' && ctx.elements['text-status'].textContent === reported) ctx.keepStatus('');
    reported = '';
  }

  // Pointer

  function placeAt(target: EventTarget | null): CellPlace | null {
    const cell = target instanceof Element ? target.closest<HTMLElement>('#text-view .cell') : null;
    const row = cell?.closest<HTMLElement>('.line')?.dataset.lineNo;
    return cell && row !== undefined ? { row: Number(row), col: Number(cell.dataset.col) } : null;
  }

  host.addEventListener('pointerdown', (press) => {
    const table = shown();
    if (!table || press.button !== 0) return;
    const number = press.target instanceof Element && press.target.closest<HTMLElement>('.line-no');
    if (number) {
      press.preventDefault();
      const row = Number(number.closest<HTMLElement>('.line')!.dataset.lineNo);
      select(extendTo(selectCell(row, 0), row, columnCount(table) - 1), { fill: true });
      return;
    }
    const place = placeAt(press.target);
    if (!place) return;
    select(extendTo(press.shiftKey ? table.selection : null, place.row, place.col));
    drag(table);
  });

  /** Until the button is let go, wherever that is. */
  function drag(table: OpenTable): void {
    const dragging = new AbortController();
    const { signal } = dragging;
    let hasMoved = false;
    const end = () => {
      dragging.abort();
      if (hasMoved && shown() === table) select(table.selection, { fill: true });
    };
    document.addEventListener('pointerup', end, { signal });
    document.addEventListener(
      'pointermove',
      (move) => {
        if ((move.buttons & 1) === 0 || shown() !== table || !table.selection) {
          dragging.abort();
          return;
        }
        const place = placeAt(document.elementFromPoint(move.clientX, move.clientY));
        const { focus } = table.selection;
        if (!place || (place.row === focus.row && place.col === focus.col)) return;
        hasMoved = true;
        select(extendTo(table.selection, place.row, place.col));
      },
      { signal },
    );
  }

  host.addEventListener(
    'wheel',
    (turn) => {
      if (!shown() || !turn.shiftKey || turn.deltaY === 0) return;
      turn.preventDefault();
      host.scrollLeft += turn.deltaY;
    },
    { passive: false },
  );

  // The column under the pointer, in the rows and in the header.
  const setHotColumn = (target: EventTarget | null) => {
    const cell = shown() && target instanceof Element ? target.closest<HTMLElement>('.cell') : null;
    const rows = ['#text-view', '#table-head'].map(
      (area) => `${area} .cell[data-col="${cell?.dataset.col}"]`,
    );
    const text = cell ? `${rows.join()} { background-image: linear-gradient(var(--cell-hot) 0 0); }` : '';
    if (hotRule.textContent !== text) hotRule.textContent = text;
  };
  for (const area of [host, layer.head]) {
    area.addEventListener('pointermove', ({ target }) => setHotColumn(target), { passive: true });
    area.addEventListener('pointerleave', () => setHotColumn(null), { passive: true });
  }

  // Keys

  function move(press: KeyboardEvent): void {
    const table = shown()!;
    const { selection: sel } = table;
    if (!sel) {
      const first = host.querySelector<HTMLElement>('.line')?.dataset.lineNo;
      select(selectCell(Number(first ?? 0), 0), { reveal: true });
      return;
    }
    const moved = moveSelection({
      ...{ sel, key: press.key, shift: press.shiftKey, ctrl: press.ctrlKey || press.metaKey },
      ...dimsOf(table),
      pageRows: list.linesPerPage,
    });
    // A leap may lead beyond the rows at hand.
    if (moved) select(moved, { reveal: true, fill: true });
  }

  const advanced = (kind: 'tab' | 'enter', back: boolean) => {
    const table = shown();
    return table?.selection ? advanceSelection({ sel: table.selection, kind, back, ...dimsOf(table) }) : null;
  };
  const hasSelection = () => shown()?.selection != null;

  return {
    select,
    report,
    cellAt: (row, col) => host.querySelector(`.line[data-line-no="${row}"] .cell[data-col="${col}"]`),
    advance(kind, back) {
      const next = advanced(kind, back);
      if (next) select(next, { reveal: true });
    },
    keys: [
      {
        meant: ctrl('a'),
        act: () => select(selectAll(dimsOf(shown()!)), { fill: true }),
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
        act: ({ shiftKey }) => select(advanced('tab', shiftKey), { reveal: true }),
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
