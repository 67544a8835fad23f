/**
 * The table inside the text view: its cells, and the frozen header above them. The header is an element of its own that
 * takes its height from the text, so every row that shows can be reached, and the header's lines don't scroll.
 */

import { element } from '../dom/element.ts';
import type { TablePart } from '../text-view/seams.ts';
import type { TextView } from '../text-view/text-view.ts';
import { followColumns, renderTableHeader, renderTableRow } from './cells.ts';
import { columnsFor, type SidewaysView, scrollIn, scrollTo } from './column-places.ts';
import type { OpenTable } from './open-table.ts';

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

export function createTableLayer(textView: TextView): TableLayer {
  const { host, list, parts } = textView;
  const head = element('div', { id: 'table-head' });
  host.before(head);
  let shown: OpenTable | null = null;
  let headerLines = 0;
  let isOn = false;
  let scrollLeft = 0;
  /** What the columns in the page were chosen for. */
  let drawnIn: SidewaysView | null = null;
  const listeners: (() => void)[] = [];

  /** Null while the text is not laid out. */
  function viewNow(): SidewaysView | null {
    const character = textView.chPixels();
    if (character === null) return null;
    const gutter = host.querySelector<HTMLElement>('.line-no')?.offsetWidth ?? 0;
    return { character, gutter, width: host.clientWidth, scrollLeft: host.scrollLeft };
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
    const view = table && viewNow();
    if (!view) return;
    // The columns that were read stay where they were, in whatever size of text.
    if (drawnIn && drawnIn.character !== view.character) {
      host.scrollLeft = scrollIn(table, drawnIn, view.character);
    }
    drawnIn = { ...view, scrollLeft: host.scrollLeft };
    table.drawn = { ...table.drawn, window: null };
    table.drawn = columnsFor(table, drawnIn);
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
    const view = table && viewNow();
    if (!view) return;
    drawnIn = view;
    const before = table.drawn;
    table.drawn = columnsFor(table, view);
    if (table.drawn === before) return;
    drawHeader();
    if (table.drawn.frozen === before.frozen) followColumns(list.win);
    else void list.render(true);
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
    const view = viewNow();
    if (view) host.scrollLeft = scrollTo(table, col, view);
  }

  return {
    head,
    refresh,
    reveal,
    onOtherRows: (listener) => void listeners.push(listener),
    show(table) {
      const isFirst = shown === null;
      shown = table;
      drawnIn = null;
      parts.table = table && partOf(table);
      headerLines = table?.description.headerDepth ?? 0;
      takeRoom();
      if (!shownTable()) return;
      // The first screen was drawn as raw text, which may be wider.
      if (isFirst) list.resetHorizontalRange();
      void list.render(true);
    },
  };
}
