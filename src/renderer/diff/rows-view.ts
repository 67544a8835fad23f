/**
 * The rows of a comparison: in one column or in two panes, all of them or only the differences. It owns the list and what
 * a person has chosen to see; the rows, the changes and the hits have modules of their own.
 */

import type { DiffPair, DiffSearchHit, DiffSide, DiffSummary } from '../../bridge/families/diff.ts';
import { mayFail } from '../../core/app/faults.ts';
import { DEFAULT_FOLD_CONTEXT, type RowRange } from '../../core/diff/fold.ts';
import { LINE_HEIGHT } from '../../core/paper/typography.ts';
import { describeChangedCells } from '../../table/diff/layout.ts';
import { VirtualList } from '../virtual-list/virtual-list.ts';
import { wireAutoScroll } from './auto-scroll.ts';
import { Sight } from './bring-into-sight.ts';
import { cellsOf, type DrawnColumns } from './cells.ts';
import { Changes } from './changes.ts';
import { type ColumnWindow, columnWindow, type TableColumns } from './column-boxes.ts';
import { type DiffSearchState, Find } from './find.ts';
import { characterWidth, paneCharacters, sideCharacters } from './fit.ts';
import type { DiffLayout } from './layout.ts';
import { LongLineSteps } from './long-line-steps.ts';
import type { Overview } from './overview.ts';
import {
  createResult,
  type DiffApi,
  foldRows,
  type Item,
  type Result,
  readChanges,
  readItems,
} from './result.ts';
import { type Drawing, drawRow, drawRuler, spokenRow } from './row.ts';
import type { ReadRow } from './row-cache.ts';
import { createSideways, type Sideways } from './sideways.ts';
import { showTableHead } from './table-head.ts';

export interface ViewContext {
  readonly api: DiffApi;
  readonly pair: DiffPair;
  /** Around all that is set in the font of the rows. */
  readonly section: HTMLElement;
  readonly host: HTMLElement;
  /** Over the rows: the names of a table's columns. */
  readonly head: HTMLElement;
  /** The scroll bar of both panes. */
  readonly bar: HTMLElement;
  readonly overview: Overview;
  readonly closed: AbortSignal;
  /** After each paint. */
  onPaint(): void;
  onFind(state: DiffSearchState): void;
  /** Where a step has led. */
  tellListener(text: string): void;
}

/** The step of a page as a share of the viewport, so that the last lines of one page are the first of the next. */
const PAGE_STEP = 0.9;

export class DiffView {
  readonly list: VirtualList<Item>;
  readonly find: Find;
  readonly changes: Changes;
  /** Null before the first. */
  result: Result | null = null;
  layout: DiffLayout = 'unified';
  isOnlyDifferences = false;
  readonly #ctx: ViewContext;
  readonly #sideways: Sideways;
  readonly #stopAutoScroll: () => void;
  #context = DEFAULT_FOLD_CONTEXT;
  #fontSize = 13;
  #drawing: Drawing | null = null;
  #redrawing = 0;
  readonly #sight: Sight;
  readonly #steps: LongLineSteps;

  constructor(ctx: ViewContext) {
    const { host, bar, closed, api, pair } = ctx;
    const { pathA, pathB } = pair;
    const isSplit = () => this.layout === 'split';
    this.#ctx = ctx;
    this.list = new VirtualList<Item>(host, {
      lineHeight: Math.round(this.#fontSize * LINE_HEIGHT.DEFAULT),
      fetchLines: (start, count) => this.#fetch(start, count),
      renderLine: (item, row) => this.#draw(item, row),
    });
    this.#sideways = createSideways(host, bar, isSplit, () => this.#followSideways());
    this.#stopAutoScroll = wireAutoScroll(host, bar, isSplit, closed);
    this.#sight = new Sight(this);
    this.changes = new Changes(this);
    this.#steps = new LongLineSteps(this);
    this.find = new Find({
      search: (options) => api.search(pathA, pathB, options),
      stopSearch: () => void api.searchCancel(pathA, pathB).catch(mayFail),
      topRow: () => this.changes.topRow,
      reveal: (hit) => {
        void this.#steps.showHit(hit);
        return this.reveal(hit.row, hit);
      },
      redraw: () => void this.list.render(true),
      onChange: ctx.onFind,
    });
    this.list.onChange(() => {
      this.#sideways.measure(this.list.win);
      this.#sight.follow();
      this.changes.follow();
      ctx.onPaint();
    });
    host.addEventListener('scroll', () => this.#followSideways(), { passive: true });
    host.addEventListener('click', (event) => this.#pressFold(event));
    host.addEventListener('keydown', (press) => {
      if (press.key === 'Enter' || press.key === ' ') this.#pressFold(press);
    });
    closed.addEventListener('abort', () => {
      this.changes.forget();
      this.list.destroy();
    });
  }

  // Results

  show(summary: DiffSummary): void {
    const { api, pair, section } = this.#ctx;
    const result = createResult(api, pair, summary);
    this.result = result;
    this.changes.forget();
    this.#sight.forget();
    this.#steps.forget();
    // There is nothing to fold between changes that were not told apart.
    if (summary.coarse) this.isOnlyDifferences = false;
    section.style.setProperty('--diff-gutter-ch', String(digitsOf(result)));
    this.#arrange();
    this.#showFromTop(result);
    // The reader lands on the first hit of a find, else on the first change.
    this.find.again();
    void this.#loadChanges(result).then((haveCome) => {
      const first = result.changes?.[0];
      if (!haveCome || !first || this.find.state.query !== '') return;
      this.changes.goTo(0);
      void this.#steps.enter(first, 1);
    });
  }

  /** False when they didn't come, or for another result. */
  async #loadChanges(result: Result): Promise<boolean> {
    if (!result.changes) {
      const changes = await readChanges(this.#ctx.api, this.#ctx.pair, () => result === this.result);
      if (!changes) return false;
      result.changes = changes;
    }
    this.#ctx.overview.show(result.changes, result.shown);
    if (this.isOnlyDifferences) this.#showFromTop(result);
    else void this.list.render();
    return true;
  }

  /** False when there is none, or none yet: then it goes there as soon as they have come. */
  seekChange(dir: 1 | -1): boolean {
    const { result } = this;
    if (result && !result.changes) {
      void this.#loadChanges(result).then((haveCome) => haveCome && this.seekChange(dir));
      return false;
    }
    if (this.#steps.seek(dir) || this.#seekBeside(dir)) return true;
    const isThere = this.changes.seek(dir);
    const change = result?.changes?.[this.changes.active];
    if (isThere && change) void this.#steps.enter(change, dir);
    return isThere;
  }

  /** Goes to changed cells of the rows on the screen that are beside the viewport. False when there are none. */
  #seekBeside(dir: 1 | -1): boolean {
    const cell = this.#sight.seekBeside(this.changes.row, dir);
    if (!cell) return false;
    this.#ctx.tellListener(describeChangedCells([cellsOf(cell.read, this.result!.columns!)[cell.column]!]));
    return true;
  }

  /** What an element of the list shows. */
  rowOf({ dataset }: HTMLElement): { readonly aligned: number; readonly read: ReadRow } | null {
    const aligned = this.result?.shown.at(Number(dataset.lineNo))?.aligned ?? null;
    const read = aligned === null ? undefined : this.result?.rows.kept(aligned);
    return aligned !== null && read ? { aligned, read } : null;
  }

  // Which rows show

  /** The list has to be told. */
  #fold(result: Result): void {
    foldRows(result, this.isOnlyDifferences ? this.#context : null);
    this.#ctx.overview.show(result.changes ?? [], result.shown);
    this.list.resetHorizontalRange();
  }

  #showFromTop(result: Result): void {
    this.#fold(result);
    this.list.showRows(result.shown.total, 0);
  }

  /** The row at the top stays there; one that is folded away gives its place to the one that stands for it. */
  #foldInPlace(result: Result): void {
    const { list, changes } = this;
    const top = changes.topRow;
    this.#fold(result);
    const { shown } = result;
    const fold = shown.foldAround(top);
    list.renumberRows(shown.total, shown.find(fold ? fold[0] - 1 : top) ?? 0);
  }

  setOnlyDifferences(on: boolean, context = this.#context): void {
    this.isOnlyDifferences = on;
    this.#context = context;
    if (!this.result) return;
    this.result.opened = [];
    this.result.folded.clear();
    this.#showFromTop(this.result);
  }

  #pressFold(event: Event): void {
    const target = event.target as Element;
    const node = target.closest<HTMLElement>('.diff-json-fold');
    const ruler = target.closest<HTMLElement>('.diff-fold');
    if (!node && !ruler) return;
    event.preventDefault();
    // What was pressed is drawn anew, or gone.
    this.#ctx.host.focus({ preventScroll: true });
    if (node) void this.#toggleNode(node.dataset.jsonKey!, node.dataset.jsonSide as DiffSide);
    if (ruler) {
      const start = Number(ruler.dataset.foldStart);
      this.#open([start, start + Number(ruler.dataset.foldCount) - 1]);
    }
  }

  #open(rows: RowRange): void {
    const { result } = this;
    if (!result) return;
    result.opened = [...result.opened, rows];
    this.#foldInPlace(result);
  }

  async #toggleNode(key: string, side: DiffSide): Promise<void> {
    const { result } = this;
    if (!result) return;
    if (!result.folded.delete(key)) {
      const { pathA, pathB } = this.#ctx.pair;
      const fold = await this.#ctx.api.jsonFold(pathA, pathB, { key, side }).catch(mayFail);
      if (result !== this.result || this.isOnlyDifferences) return;
      if (!fold || fold.error !== undefined || fold.ranges.length === 0) return;
      result.folded.set(key, fold);
    }
    this.#foldInPlace(result);
  }

  /** Brings a row of the result to the middle, also one that was folded, and in it the hit or else the first change into sight. */
  reveal(aligned: number, hit: DiffSearchHit | null = null, dir: 1 | -1 = 1): boolean {
    const { result, list } = this;
    if (!result) return false;
    if (result.folded.size > 0) {
      result.folded.clear();
      this.#foldInPlace(result);
    }
    const fold = result.shown.foldAround(aligned);
    if (fold) this.#open(fold);
    const row = result.shown.find(aligned);
    if (row === null) return false;
    this.#sight.lead(aligned, hit, dir);
    void list.gotoLine(row, 'center', true).then(() => {
      const read = result.rows.kept(aligned);
      if (read && result === this.result) this.#ctx.tellListener(spokenRow(read, this.#drawingOf(result)));
    });
    return true;
  }

  // Drawing

  #fetch(start: number, count: number): readonly Item[] | Promise<readonly Item[] | null> {
    const { result } = this;
    if (!result) return [];
    this.#drawing = this.#drawingOf(result);
    const { shown } = result;
    const items = readItems(result, start, count);
    const isCurrent = () => result === this.result && shown === result.shown;
    return items instanceof Promise ? items.then((all) => (isCurrent() ? all : null)) : items;
  }

  #drawingOf(result: Result): Drawing {
    const { host } = this.#ctx;
    const { columns, folded, summary } = result;
    const isJson = summary.mode === 'json';
    return {
      layout: this.layout,
      marks: this.find,
      soughtRow: this.#sight.row,
      sideCharacters: sideCharacters(host, this.#fontSize),
      paneCharacters: paneCharacters(host, digitsOf(result), isJson),
      nodes: isJson ? folded : null,
      canFoldNodes: !this.isOnlyDifferences,
      columns: columns && { ...columns, window: this.#columnWindow(columns) },
    };
  }

  #draw(item: Item, row: number): HTMLElement {
    if (item.aligned === null) return drawRuler(item.foldStart, item.foldCount);
    const line = drawRow(item.read, item.aligned, row, this.#drawing!);
    this.changes.mark(line, item.aligned);
    this.#sight.draws(item.aligned);
    return line;
  }

  setFontSize(px: number): void {
    this.#fontSize = px;
    const lineHeight = Math.round(px * LINE_HEIGHT.DEFAULT);
    const { style } = this.#ctx.section;
    style.setProperty('--diff-font-size', `${px}px`);
    style.setProperty('--diff-line-h', `${lineHeight}px`);
    this.list.setLineHeight(lineHeight);
  }

  setLayout(layout: DiffLayout): void {
    if (layout === this.layout) return;
    this.layout = layout;
    // One column doesn't show all of the old side: hits there could not be seen.
    const { query, caseSensitive, side } = this.find.state;
    if (layout === 'unified' && side !== 'both') this.find.run(query, caseSensitive);
    this.relayout();
  }

  /** The viewport has another size. The reader still sees what he was led to. */
  relayout(): void {
    this.#arrange();
    const { list } = this;
    const row = this.#sight.keep();
    const isBelow = row !== null && row >= list.currentLine + list.linesPerPage;
    void (isBelow ? list.gotoLine(row, 'center', true) : list.render(true));
  }

  // Sideways

  /** The rows begin at the left edge again, under the names of their columns. */
  #arrange(): void {
    showTableHead(this.#ctx.head, this.result?.columns ?? null, this.layout);
    this.list.resetHorizontalRange();
    this.#stopAutoScroll();
    this.#sideways.reset();
  }

  /** What moves the text sideways. */
  get scroller(): HTMLElement {
    return this.layout === 'split' ? this.#ctx.bar : this.#ctx.host;
  }

  get drawnColumns(): DrawnColumns | null {
    return this.#drawing?.columns ?? null;
  }

  #columnWindow({ widths }: TableColumns): ColumnWindow {
    const { host } = this.#ctx;
    const character = characterWidth(host);
    const viewport = this.layout === 'split' ? host.clientWidth / 2 : host.clientWidth;
    return columnWindow(widths, this.scroller.scrollLeft / character, viewport / character);
  }

  /** The names move along, and columns that come near are drawn. */
  #followSideways(): void {
    const columns = this.result?.columns;
    if (!columns) return;
    this.#ctx.head.style.setProperty('--diff-head-x', `${-Math.round(this.scroller.scrollLeft)}px`);
    const [drawn, wanted] = [this.#drawing?.columns?.window, this.#columnWindow(columns)];
    if (drawn?.from === wanted.from && drawn.to === wanted.to) return;
    cancelAnimationFrame(this.#redrawing);
    this.#redrawing = requestAnimationFrame(() => void this.list.render(true));
  }

  // Keys

  nudge(lines: number): void {
    this.list.scrollByLines(lines * this.list.lineHeight);
  }

  pageBy(dir: 1 | -1): void {
    this.list.scrollByLines(dir * PAGE_STEP * this.#ctx.host.clientHeight);
  }

  scrollToEdge(where: 'top' | 'bottom'): void {
    this.list.gotoLine(where === 'top' ? 0 : this.list.totalLines - 1);
  }
}

/** The digits of the line numbers: a side has no more lines than the result has rows. */
function digitsOf({ total }: Result): number {
  return String(total).length;
}
