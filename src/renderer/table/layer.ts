/**
 * The table inside the text view: its cells, and the frozen header above them. The header is an element of its own that
 * takes its height from the text, so every row that shows can be reached, and the header's lines don't scroll.
 */

import type { CellPlace } from '../../table/selection.ts';
import { element } from '../dom/element.ts';
import type { TablePart } from '../text-view/seams.ts';
import type { TextView } from '../text-view/text-view.ts';
import { rowAt } from './cell-place.ts';
import { followColumns, HEADER_ROWS, renderTableHeader, renderTableRow } from './cells.ts';
import { columnsFor, type SidewaysView, scrollIn, scrollTo } from './column-places.ts';
import { keepHeaderStop, wireHeaderKeys } from './header-keys.ts';
import type { OpenTable } from './open-table.ts';

export class TableLayer {
  readonly head = element('div', { id: 'table-head' });
  readonly #textView: TextView;
  readonly #listeners: (() => void)[] = [];
  #table: OpenTable | null = null;
  #headerLines = 0;
  #isOn = false;
  /** What the columns in the page were chosen for. */
  #chosenFor: SidewaysView | null = null;

  constructor(textView: TextView) {
    this.#textView = textView;
    textView.host.before(this.head);
    wireHeaderKeys(this.head, {
      showColumn: (col) => this.#showColumn(col),
      leave: () => textView.host.focus({ preventScroll: true }),
    });
    new ResizeObserver(() => this.#followColumns()).observe(textView.host);
  }

  /** Calls back when the rows have become others: whatever named one by its number is void. */
  onOtherRows(listener: () => void): void {
    this.#listeners.push(listener);
  }

  /** Null: the lines show as they stand. */
  show(table: OpenTable | null): void {
    const { parts, list } = this.#textView;
    const isFirst = this.#table === null;
    this.#table = table;
    this.#chosenFor = null;
    this.#headerLines = table?.description.headerDepth ?? 0;
    parts.table = table && this.#partOf(table);
    this.#takeRoom();
    if (!this.#shown) return;
    // The first screen was drawn as raw text, which may be wider.
    if (isFirst) list.resetHorizontalRange();
    void list.render(true);
  }

  /** Draws header and rows anew: widths, marks or specs are others. */
  refresh(): void {
    this.#chooseColumns();
    this.#drawHeader();
    void this.#textView.list.render(true);
  }

  /** Scrolls as little as brings the cell into view, beside the frozen columns. */
  reveal({ row, col }: CellPlace): void {
    const { host } = this.#textView;
    const table = this.#shown;
    if (!table) return;
    const line = rowAt(host, { row });
    if (!line) this.#textView.gotoLine(row, 'center');
    else {
      const [at, view] = [line.getBoundingClientRect(), host.getBoundingClientRect()];
      const above = at.top - view.top;
      const below = at.bottom - view.top - host.clientHeight;
      if (above < 0 || below > 0) this.#textView.scrollBy(above < 0 ? above : below);
    }
    this.#showColumn(col);
  }

  #showColumn(col: number): void {
    const [table, view] = [this.#shown, this.#view()];
    if (table && view) this.#textView.host.scrollLeft = scrollTo(table, col, view);
  }

  /** Null while the lines show as they stand. */
  get #shown(): OpenTable | null {
    return this.#textView.options.schema === 'on' ? this.#table : null;
  }

  /** Null while the text is not laid out. */
  #view(): SidewaysView | null {
    const { host } = this.#textView;
    const character = this.#textView.chPixels();
    if (character === null) return null;
    const gutter = host.querySelector<HTMLElement>('.line-no')?.offsetWidth ?? 0;
    return { character, gutter, width: host.clientWidth, scrollLeft: host.scrollLeft };
  }

  #partOf(table: OpenTable): TablePart {
    return {
      get headerDepth() {
        return table.description.headerDepth;
      },
      get typeRowIndex() {
        return table.description.typeRowIndex;
      },
      drawHeaderCells: (body, text) =>
        renderTableRow(body, text, table, { options: {}, highlighter: null, isDirty: null }),
      drawCells: (body, text, highlighter, isDirty) =>
        renderTableRow(body, text, table, { options: this.#textView.options, highlighter, isDirty }),
      scrolled: () => this.#scrolled(),
      lookChanged: () => this.#takeRoom(),
      headerLinesAre: (count) => this.#rowsAreOthers(count),
    };
  }

  #rowsAreOthers(headerLines: number): void {
    this.#headerLines = headerLines;
    this.#textView.list.lineOffset = this.#isOn ? headerLines : 0;
    this.#drawHeader();
    for (const tell of this.#listeners) tell();
  }

  // The header

  #drawHeader(): void {
    const { head } = this;
    const { host, rows } = this.#textView;
    const table = this.#shown;
    this.#isOn = table !== null;
    head.classList.toggle('on', this.#isOn);
    host.classList.toggle('as-table', this.#isOn);
    host.role = this.#isOn ? 'grid' : 'region';
    if (this.#isOn) host.setAttribute('aria-owns', HEADER_ROWS);
    else host.removeAttribute('aria-owns');
    if (!table) head.replaceChildren();
    else {
      const digits = host.style.getPropertyValue('--gutter-digits');
      keepHeaderStop(head, () => renderTableHeader(head, table, rows, digits));
    }
    this.#followSideways();
  }

  /** Measured: a header has any number of lines, in any size. */
  #takeRoom(): void {
    const { host, options, list } = this.#textView;
    const { head } = this;
    this.#chooseColumns();
    const { fontFamily, fontSize, lineHeight } = host.style;
    Object.assign(head.style, { fontFamily, fontSize, lineHeight });
    head.dataset.gutter = options.gutter;
    this.#drawHeader();
    host.style.setProperty('--thead-h', `${this.#isOn ? head.offsetHeight : 0}px`);
    list.setLineOffset(this.#isOn ? this.#headerLines : 0);
  }

  // Sideways

  /** For widths, characters or columns that are others now. */
  #chooseColumns(): void {
    const { host } = this.#textView;
    const table = this.#shown;
    const view = table && this.#view();
    if (!view) return;
    const before = this.#chosenFor;
    // The columns that were read stay where they were, in whatever size of text.
    if (before && before.character !== view.character) {
      host.scrollLeft = scrollIn(table, before, view.character);
    }
    this.#chosenFor = { ...view, scrollLeft: host.scrollLeft };
    table.drawn = columnsFor({ ...table, drawn: { ...table.drawn, window: null } }, this.#chosenFor);
  }

  #scrolled(): void {
    if (!this.#isOn || this.#chosenFor?.scrollLeft === this.#textView.host.scrollLeft) return;
    this.#followSideways();
    this.#followColumns();
  }

  #followSideways(): void {
    const { scrollLeft } = this.#textView.host;
    const inner = this.head.firstElementChild as HTMLElement | null;
    if (!inner) return;
    inner.style.transform = `translateX(${-scrollLeft}px)`;
    inner.style.setProperty('--hscroll', `${scrollLeft}px`);
  }

  #followColumns(): void {
    const { list } = this.#textView;
    const table = this.#shown;
    const view = table && this.#view();
    if (!view) return;
    this.#chosenFor = view;
    const before = table.drawn;
    table.drawn = columnsFor(table, view);
    if (table.drawn === before) return;
    this.#drawHeader();
    if (table.drawn.frozen === before.frozen) followColumns(list.win);
    else void list.render(true);
  }
}
