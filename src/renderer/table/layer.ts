/**
 * The table inside the text view: its cells, and the frozen header above them. The header is an element of its own that
 * takes its height from the text, so every row that shows can be reached, and the header's lines don't scroll.
 */

import { visibleColumnWindow } from '../../table/widths.ts';
import { element } from '../dom/element.ts';
import { CELL_OVERHEAD_CH, CELL_OVERHEAD_PX } from '../text-view/look.ts';
import type { TablePart } from '../text-view/seams.ts';
import type { TextView } from '../text-view/text-view.ts';
import { followColumns, renderTableHeader, renderTableRow } from './cells.ts';
import { freezeCount, type OpenTable, widthOf } from './open-table.ts';

export interface TableLayer {
  readonly head: HTMLElement;
  /** Null: the lines show as they stand. */
  show(table: OpenTable | null): void;
  /** Draws header and rows anew: widths, marks or specs are others. */
  refresh(): void;
  /** Scrolls as little as brings the cell into view, beside the frozen columns. */
  reveal(row: number, col: number): void;
  /** Calls back when the rows have become others: whatever named one by its number is void. */
  onOtherRows(listener: () => void): void;
}

/** A table is drawn whole unless it is so many times as wide as the view. */
const HVIRT_TRIGGER_RATIO = 3;
const HVIRT_COL_BUFFER = 8;

export function createTableLayer(textView: TextView): TableLayer {
  const { host, list, parts } = textView;
  const head = element('div', { id: 'table-head' });
  host.before(head);
  let shown: OpenTable | null = null;
  let headerLines = 0;
  let isOn = false;
  let scrollLeft = 0;
  const listeners: (() => void)[] = [];

  /** Answers whether other columns are drawn now. */
  function updateColumns(table: OpenTable): boolean {
    const chPx = textView.chPixels();
    if (chPx === null) return false;
    const cellOverhead = chPx * CELL_OVERHEAD_CH + CELL_OVERHEAD_PX;
    const { widths, colWindow: before } = table;
    const viewportW = host.clientWidth;
    const total = widths.reduce((sum, width) => sum + width * chPx + cellOverhead, 0);
    const isNarrow = viewportW <= 0 || total < viewportW * HVIRT_TRIGGER_RATIO;
    const windowWith = (buffer: number) =>
      visibleColumnWindow({
        ...{ widths, viewportW, chPx, cellOverhead, buffer },
        scrollLeft: host.scrollLeft,
        freezeCount: freezeCount(table),
      });
    // Drawn beyond what shows, the columns last for a while of scrolling.
    const needed = isNarrow ? null : windowWith(1);
    const isDrawn = needed && before && before.from <= needed.from && before.to >= needed.to;
    if (isDrawn || needed === before) return false;
    const now = needed && windowWith(HVIRT_COL_BUFFER);
    table.colWindow = now;
    return true;
  }

  const shownTable = () => (textView.options.schema === 'on' ? shown : null);

  function drawHeader(): void {
    const table = shownTable();
    isOn = table !== null;
    head.classList.toggle('on', isOn);
    host.classList.toggle('as-table', isOn);
    if (table) renderTableHeader(head, table, textView.rows, host.style.getPropertyValue('--gutter-digits'));
    else head.replaceChildren();
    followSideways();
  }

  /** For widths, characters or columns that are others now. */
  function chooseColumns(): void {
    const table = shownTable();
    if (!table) return;
    table.colWindow = null;
    updateColumns(table);
  }

  /** Measured: a header has any number of lines, in any size. */
  function takeRoom(): void {
    chooseColumns();
    const { fontFamily, fontSize, lineHeight } = host.style;
    Object.assign(head.style, { fontFamily, fontSize, lineHeight });
    head.dataset.gutter = textView.options.gutter;
    drawHeader();
    host.style.setProperty('--thead-h', `${isOn ? head.offsetHeight : 0}px`);
    list.setLineOffset(isOn ? headerLines : 0);
  }

  function followSideways(): void {
    ({ scrollLeft } = host);
    const inner = head.firstElementChild as HTMLElement | null;
    if (!inner) return;
    inner.style.transform = `translateX(${-scrollLeft}px)`;
    inner.style.setProperty('--hscroll', `${scrollLeft}px`);
  }

  function followWindow(): void {
    const table = shownTable();
    if (!table || !updateColumns(table)) return;
    drawHeader();
    followColumns(list.win);
  }

  new ResizeObserver(followWindow).observe(host);

  const partOf = (table: OpenTable): TablePart => ({
    get headerDepth() {
      return table.description.headerDepth;
    },
    get typeRowIndex() {
      return table.description.typeRowIndex;
    },
    drawHeaderCells: (body, text) =>
      renderTableRow(body, text, table, { options: {}, highlighter: null, isDirty: null }),
    drawCells: (body, text, highlighter, isDirty) =>
      renderTableRow(body, text, table, { options: textView.options, highlighter, isDirty }),
    scrolled() {
      if (!isOn || scrollLeft === host.scrollLeft) return;
      followSideways();
      followWindow();
    },
    lookChanged: takeRoom,
    headerLinesAre(count) {
      headerLines = count;
      list.lineOffset = isOn ? count : 0;
      drawHeader();
      for (const tell of listeners) tell();
    },
  });

  function refresh(): void {
    chooseColumns();
    drawHeader();
    void list.render(true);
  }

  /** In pixels from the line numbers: where a column begins. */
  function startOf(table: OpenTable, col: number): number {
    const character = textView.chPixels() ?? 0;
    const widths = Array.from({ length: col }, (_, each) => widthOf(table, each) + CELL_OVERHEAD_CH);
    return widths.reduce((sum, width) => sum + width * character + CELL_OVERHEAD_PX, 0);
  }

  function reveal(row: number, col: number): void {
    const table = shownTable();
    if (!table) return;
    const line = host.querySelector<HTMLElement>(`.line[data-line-no="${row}"]`);
    if (!line) textView.gotoLine(row, 'center');
    else {
      const [at, view] = [line.getBoundingClientRect(), host.getBoundingClientRect()];
      const above = at.top - view.top;
      const below = at.bottom - view.top - host.clientHeight;
      if (above < 0 || below > 0) textView.scrollBy(above < 0 ? above : below);
    }
    const frozen = freezeCount(table);
    if (col < frozen) {
      host.scrollLeft = 0;
      return;
    }
    const gutter = host.querySelector<HTMLElement>('.line-no')?.offsetWidth ?? 0;
    const most = startOf(table, col) - startOf(table, frozen);
    const least = startOf(table, col + 1) + gutter - host.clientWidth;
    host.scrollLeft = Math.min(most, Math.max(least, host.scrollLeft));
  }

  return {
    head,
    refresh,
    reveal,
    onOtherRows: (listener) => void listeners.push(listener),
    show(table) {
      shown = table;
      parts.table = table && partOf(table);
      headerLines = table?.description.headerDepth ?? 0;
      takeRoom();
      if (!shownTable()) return;
      // The first screen was drawn as raw text, which may be wider.
      list.resetHorizontalRange();
      void list.render(true);
    },
  };
}
