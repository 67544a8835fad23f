/**
 * The one surface on which a window shows every text and table file, whatever its size. The class is the interface, and
 * holds what each part of the state is now; the work is done by the modules beside it, over a `TextSurface`:
 *
 * - `shown-rows.ts`: what the rows on the screen are, one value with four makers: `whole-rows.ts`, `filtered-rows.ts`,
 *   `sorted-rows.ts`, `json/json-rows.ts`
 * - `served-lines.ts`: the texts behind them, and the reads that bring these
 * - `line-count.ts`, `numberings.ts`: how many lines there are, and the four ways to number them
 * - `seams.ts`: where JSON, fog, tables, the rendered Markdown and the minimap join
 * - `rows.ts`, `marks.ts`: a row and its search marks
 * - `highlight.ts`, `matcher.ts`, `current-hit.ts`: what is searched for, and the match at which the reader is
 * - `long-lines.ts`, `wrapped-lines.ts`: the part of a very long line that is drawn
 * - `look.ts`, `text-view.css`: theme, font and options
 * - `reading-point.ts`: the same text at the top when they change
 * - `sought-line.ts`: the way to a line that the rows don't reach yet
 * - `narrated-sentence.ts`: the sentence that is read aloud
 * - `selection.ts`, `copying.ts`: selecting and copying across rows that come and go
 * - `page-number.ts`: the page at which the reader is
 * - `status.ts`: the one event
 *
 * Where the reader is, and which rows are in the page, is the virtual list's affair.
 */

import type { FileOpenMeta } from '../../bridge/families/files.ts';
import type { FilterReply, SearchPage } from '../../bridge/families/lines.ts';
import { areAllLines, nameOf, type Rows, type RowsName } from '../../core/app/reading.ts';
import type { PageStatus } from '../../core/text/page-count.ts';
import type { QueryLike } from '../../core/text/query.ts';
import type { OptionSet } from '../../core/view/display-options.ts';
import type { SwitchableMode } from '../../core/view/modes.ts';
import { defaults, diffImpact, type OptionImpact } from '../../core/view/option-rules.ts';
import type { MarkingPointer } from '../dom/marking.ts';
import { type Align, VirtualList } from '../virtual-list/virtual-list.ts';
import { chosenRows } from './chosen-rows.ts';
import { hitOf, type KnownMatches, showCurrentHit } from './current-hit.ts';
import { applyFilter } from './filtered-rows.ts';
import { setTotal, syncGutterWidth } from './gutter-width.ts';
import { Highlight } from './highlight.ts';
import { LineCount } from './line-count.ts';
import { createLongLineStore, forgetCut, hasLeftRuns } from './long-lines.ts';
import { CELL_OVERHEAD_CH, CELL_OVERHEAD_PX, Look } from './look.ts';
import type { Matcher } from './matcher.ts';
import {
  type FilePlace,
  markSpoken,
  placeAtPoint,
  placeInView,
  readingHost,
  revealSpoken,
  type SpokenText,
} from './narrated-sentence.ts';
import type { FileLine, ScreenRow, ViewRow } from './numberings.ts';
import { PageNumber } from './page-number.ts';
import { keepReadingPoint } from './reading-point.ts';
import { renderLine, shownTable } from './rows.ts';
import type { LineApi, MinimapText, RowsPlace, TextParts, TextSurface, UnsavedLines } from './seams.ts';
import { TextSelection } from './selection.ts';
import type { Lines } from './served-lines.ts';
import { ServedLines } from './served-lines.ts';
import type { ShownRows } from './shown-rows.ts';
import { showOrder } from './sorted-rows.ts';
import { SoughtLine } from './sought-line.ts';
import { statusOf, type TextViewStatus } from './status.ts';
import { showWhole, wholeRows } from './whole-rows.ts';
import { createWrappedStore, forgetParts, hasLeftParts } from './wrapped-lines.ts';

export interface OptionChangeResult extends OptionImpact {
  /** The line at the top, which a change of geometry keeps there. */
  readonly line: number;
  readonly ms: number;
}

const NONE_UNSAVED: UnsavedLines = { pending: null, dirty: new Map() };

export class TextView implements MinimapText {
  readonly host: HTMLElement;
  readonly list: VirtualList<string>;
  /** Each feature puts its part here, once, after construction. */
  readonly parts: TextParts = { json: null, fog: null, table: null, markdown: null };
  readonly surface: TextSurface;

  readonly #count = new LineCount();
  readonly #look: Look;
  readonly #highlight: Highlight;
  readonly #sought: SoughtLine;
  readonly #pages: PageNumber;
  readonly #selection: TextSelection;
  readonly #listening = new AbortController();
  #file: TextSurface['file'] = { path: null, bytes: 0 };
  #rows: ShownRows;
  #unsaved = NONE_UNSAVED;
  #textVersion = 0;
  #statusListener: ((status: TextViewStatus) => void) | null = null;
  #noticeListener: ((message: string) => void) | null = null;
  readonly #refusedListeners: ((rows: Rows) => void)[] = [];

  constructor(host: HTMLElement, api: LineApi) {
    this.host = host;
    this.#look = new Look(host);
    this.list = new VirtualList(host, {
      lineHeight: this.#look.lineHeight,
      flow: this.#look.metrics.flow,
      fetchLines: (start, count) => this.#fetchForScreen(start, count),
      renderLine: this.#renderRow,
      // A row of text depends on how far the view is scrolled sideways; one of a table only on its cells.
      keepsRows: () => shownTable(this.surface) !== null,
    });
    this.surface = this.#createSurface(api);
    this.#highlight = new Highlight(this.surface);
    this.#sought = new SoughtLine(this.surface);
    this.#pages = new PageNumber(this.surface);
    this.#rows = wholeRows(new ServedLines(this.surface, null));
    this.#selection = new TextSelection(this.surface);
    this.list.onChange(() => this.#onListChange());
    const scrolled = () => {
      this.parts.table?.scrolled();
      this.parts.fog?.scrolled();
    };
    host.addEventListener('scroll', scrolled, { passive: true, signal: this.#listening.signal });
  }

  #createSurface(api: LineApi): TextSurface {
    const view = this;
    return {
      host: this.host,
      api,
      list: this.list,
      count: this.#count,
      look: this.#look,
      longLines: createLongLineStore(),
      wrapped: createWrappedStore(),
      reading: { point: null, returning: false },
      parts: this.parts,
      get file() {
        return view.#file;
      },
      get rows() {
        return view.#rows;
      },
      get highlight() {
        return view.#highlight;
      },
      get sought() {
        return view.#sought;
      },
      get pages() {
        return view.#pages;
      },
      get unsaved() {
        return view.#unsaved;
      },
      show: (rows, place) => this.#show(rows, place),
      emit: () => this.#emit(),
      notify: (sentence) => this.#noticeListener?.(sentence),
      textsChanged: () => this.#textVersion++,
      refused: (rows) => {
        for (const tell of this.#refusedListeners) tell(rows);
      },
    };
  }

  // What the page reads

  get path(): string | null {
    return this.#file.path;
  }
  get options(): OptionSet {
    return this.#look.options;
  }
  get viewMode(): SwitchableMode {
    return this.#rows.mode;
  }
  /** Whether only some lines show, or all in another order. */
  get filterActive(): boolean {
    return this.#rows.chosen !== null;
  }
  get bytes(): number {
    return this.#file.bytes;
  }
  get sourceLines(): number {
    return this.#count.lines;
  }
  get fontSize(): number {
    return this.#look.fontSize;
  }
  get lineHeight(): number {
    return this.#look.lineHeight;
  }
  /** Another number whenever a line may show another text than before. */
  get textVersion(): number {
    return this.#textVersion;
  }

  /** The rows in force, as the main process has told them. */
  get rows(): Rows | null {
    return this.#rows.lines.served;
  }
  /** Others are in force than those on the screen, which have not been read yet. */
  get areRowsOld(): boolean {
    return this.#rows.lines.areOld;
  }
  /** What questions about these rows name. */
  get rowsName(): RowsName | undefined {
    return this.rows ? nameOf(this.rows) : undefined;
  }

  /** The main process serves other rows than those that were asked about. */
  onRefused(listener: (rows: Rows) => void): void {
    this.#refusedListeners.push(listener);
  }

  onStatus(listener: (status: TextViewStatus) => void): void {
    this.#statusListener = listener;
  }

  /** Sentences for the reader, for the page's status line. */
  onNotice(listener: (message: string) => void): void {
    this.#noticeListener = listener;
  }

  // Files

  /**
   * Shows a file at once, from its open record: nothing is read and nothing waited for. In the mode "markdown" the document
   * that is on the screen stays before the lines.
   */
  open(
    meta: FileOpenMeta & { readonly rows?: Rows },
    options: OptionSet = defaults(),
    mode: 'plain' | 'markdown' = 'plain',
  ): void {
    const { surface, parts, list } = this;
    const { path, bytes, firstLines, estimatedLines } = meta;
    this.#file = { path, bytes };
    this.#count.estimate(estimatedLines);
    this.#highlight.end();
    const lines = new ServedLines(surface, meta.rows ?? null, meta);
    if (mode === 'plain') parts.markdown?.hide();
    this.#show(wholeRows(lines, mode));
    parts.json?.reset();
    parts.fog?.reset();
    list.reset();
    this.#look.setOptions(options);
    list.lineHeight = this.#look.lineHeight;
    list.flow = this.#look.metrics.flow;
    parts.fog?.optionsChanged();
    // Beside a very long line the record holds few others: they show while the rest of the screen is read.
    const hasFewLines = firstLines.length < 2 * list.linesPerPage;
    syncGutterWidth(surface, estimatedLines);
    if (hasFewLines) list.setTotalLines(firstLines.length, { keepPosition: false });
    setTotal(surface, estimatedLines, false);
    void lines.completeFirstLine();
  }

  /** The index has counted the lines, or the file has grown: what was its last line may be longer now. */
  setExactLineCount(count: number): void {
    const { surface, parts, list } = this;
    const { chosen, formatted, lines, rowOf } = this.#rows;
    const known = this.#count.isExact ? this.#count.lines : null;
    this.#count.settle(count);
    const isForgotten = known !== null && !formatted && lines.forget(rowOf(known - 1) as number);
    if (!formatted) parts.json?.forgetShape();
    else if (known !== null) formatted.grow?.(count);
    if (formatted || chosen) {
      syncGutterWidth(surface);
      if (isForgotten) void list.render(true);
      this.#emit();
      return;
    }
    if (count !== list.totalLines) setTotal(surface, count);
    else if (isForgotten) void list.render(true);
    if (known === null) this.#sought.reach();
    this.#emit();
    void lines.completeFirstLine();
  }

  /**
   * These rows are in force now: what was asked before is void, and nothing more is read for the old ones on the screen. The
   * new texts come with `reloadContent`. False when these were in force already.
   */
  followRows(rows: Rows): boolean {
    return this.#rows.lines.follow(rows);
  }

  /** The same lines read otherwise: another encoding, a saved edit. Done when the window shows the new text. */
  reloadContent(): Promise<void> {
    const { chosen, mode } = this.#rows;
    const lines = new ServedLines(this.surface, this.rows);
    this.#show(chosen ? chosenRows(lines, chosen) : wholeRows(lines, mode));
    this.parts.json?.reset();
    return this.list.render(true);
  }

  #show(rows: ShownRows, place?: RowsPlace): void {
    const before = this.#rows;
    this.#rows = rows;
    this.host.dataset.viewMode = rows.mode;
    if (place || rows.lines !== before.lines) this.#textVersion++;
    if (!place) return;
    const { total, row, headerLines } = place;
    this.#highlight.stepTo(null);
    if (headerLines !== undefined) this.parts.table?.headerLinesAre(headerLines);
    if (rows.formatted !== before.formatted) this.list.resetHorizontalRange();
    syncGutterWidth(this.surface, total);
    this.list.showRows(total, row);
    this.#emit();
  }

  /** The share of characters on the screen that could not be decoded. */
  garbledRatio(): number {
    let total = 0;
    let bad = 0;
    for (const { textContent } of this.host.querySelectorAll('.line-body')) {
      total += textContent.length;
      bad += textContent.split('\uFFFD').length - 1;
    }
    return total === 0 ? 0 : bad / total;
  }

  // Look

  setOptions(patch: OptionSet): OptionChangeResult {
    const { parts, list } = this;
    const start = performance.now();
    const next = { ...this.options, ...patch };
    const { changed, geometry } = diffImpact(this.options, next);
    if (changed.length === 0) return { changed, geometry: false, line: list.currentLine, ms: 0 };
    this.#look.setOptions(next);
    parts.fog?.optionsChanged();
    parts.table?.lookChanged();
    let line = list.currentLine;
    const { lineHeight, flow } = this.#look.metrics;
    if (geometry) line = list.setStrategy({ renderLine: this.#renderRow, lineHeight, flow });
    else void list.render(true);
    this.#emit();
    return { changed, geometry, line, ms: performance.now() - start };
  }

  applyTheme(themeId?: string): void {
    this.#look.setTheme(themeId);
    this.parts.table?.lookChanged();
  }

  /** The base size in px, from which the typeface's own follows. */
  setFontSize(px: number): void {
    this.#look.setFontSize(px);
    this.parts.markdown?.setFontSize(px * 1.4);
    this.parts.table?.lookChanged();
    this.list.setLineHeight(this.#look.lineHeight);
  }

  /** Pixels of one character cell; null when the text is not laid out. */
  chPixels(): number | null {
    return this.#look.characterWidth;
  }

  /** The width in characters of a table cell that measures so many pixels. */
  cwFromPixels(px: number): number | null {
    const character = this.chPixels();
    return character === null ? null : (px - CELL_OVERHEAD_PX) / character - CELL_OVERHEAD_CH;
  }

  // Moving

  gotoLine(row: ScreenRow, align: Align = 'top'): void {
    if (this.parts.markdown?.active) this.parts.markdown.gotoLine(row);
    else this.list.gotoLine(row, align);
  }

  /** Goes to a line of the file, also to one of which the rows show only the estimated place yet. */
  gotoFileLine(line: FileLine, align?: Align): void {
    this.#sought.goTo(line, align);
  }

  /** Shows the text's last line at the lower edge, and the true one as soon as the lines are counted. */
  gotoEnd(): void {
    this.#sought.goTo('end');
  }

  /**
   * Whether the reader has gone or scrolled to the end, which is in sight in a text that is shorter than the window, too. Keys
   * lead to whole lines, so half a one may be left.
   */
  get isAtEnd(): boolean {
    return this.#sought.isEnd || this.list.pixelsBelow <= this.lineHeight / 2 + 1;
  }

  /** Somebody marks text, from the press in it to the release: it has to stay under the pointer. */
  get isMarked(): boolean {
    return this.#pointer.isPressed;
  }

  /** For what would come under the pointer that marks text: the browser would scroll on to it at the edge, and mark it as well. */
  whenLetGo(act: () => void): void {
    this.#pointer.whenLetGo(act);
  }

  get #pointer(): MarkingPointer {
    const { markdown } = this.parts;
    return markdown?.active ? markdown.pointer : this.#selection.pointer;
  }

  /** How much of the row at the top is above the edge: with `scrollBy`, the very line of a long paragraph stands there again. */
  get pixelsAbove(): number {
    return this.list.pixelsAbove(this.list.currentLine);
  }

  /** The line of the file at which the reader is; null while that isn't known. */
  get fileLine(): FileLine | null {
    const { markdown } = this.parts;
    if (markdown?.active) return markdown.currentLine;
    return this.#sought.line ?? this.originalLineOf(this.list.currentLine);
  }

  nextPage(): boolean {
    return this.#pages.turn(1, () => this.list.nextPage());
  }

  prevPage(): boolean {
    return this.#pages.turn(-1, () => this.list.prevPage());
  }

  /** Moves the text by pixels, which is what a key that scrolls means. */
  scrollBy(pixels: number): void {
    this.list.scrollByLines(pixels);
  }

  pagination(): PageStatus {
    return this.#pages.status;
  }

  get progress(): number {
    const { markdown } = this.parts;
    return markdown?.active ? markdown.progress : this.list.progress;
  }

  restoreProgress(ratio: number): void {
    const { markdown } = this.parts;
    if (markdown?.active) markdown.restoreProgress(ratio);
    else this.list.restoreProgress(ratio);
  }

  /** The whole file, not only the rows in the page; a copy takes the lines themselves. */
  selectAll(): void {
    this.#selection.selectAll();
  }

  // Searching and filtering

  /** Marks the matches of a query from now on, and asks for its first hits. */
  search(query: QueryLike, options: { limit?: number } = {}): Promise<SearchPage> {
    return this.#highlight.search(query, options);
  }

  /** By which the hit list marks its own rows. */
  get matcher(): Matcher | null {
    return this.#highlight.matcher;
  }

  /** `known`: those around it, for formatted JSON, which has them on many rows. */
  setCurrentHit(line: FileLine, ordinal = 0, known?: KnownMatches): void {
    const hit = Number.isInteger(line) ? hitOf(this.surface, line, ordinal, known) : null;
    this.#highlight.stepTo(hit);
    if (hit?.row !== undefined) this.list.gotoLine(hit.row, 'center');
    void showCurrentHit(this.surface);
  }

  applyFilter(query: QueryLike): Promise<FilterReply> {
    return applyFilter(this.surface, query);
  }

  /** While lines are chosen among those of now, which takes long: the old ones leave the screen. */
  showAllMeanwhile(): void {
    const { rows, surface } = this;
    // The chosen ones may be on their way to the screen already.
    if (!rows || !areAllLines(rows) || !this.#rows.lines.areInForce) return;
    void showWhole(surface, new ServedLines(surface, rows), this.fileLine ?? 0);
  }

  /** Asks once more for the lines that match: the texts read otherwise now, and the filter may choose others. */
  async filterAgain(): Promise<void> {
    await new Promise<void>((letGo) => this.whenLetGo(letGo));
    const query = this.rows?.query ?? null;
    if (query !== null) await this.applyFilter(query);
  }

  /** The main process has sorted a table or filtered its columns, or let go of that: the window shows what came of it. */
  reloadAfterReorder(
    matched: number | null,
    sorted: boolean,
    rows: Rows | null = this.rows,
    row: ScreenRow = 0,
  ): Promise<void> {
    return showOrder(this.surface, rows, sorted, matched, row);
  }

  // Lines

  fetchLinesFor(start: ScreenRow, count: number): Lines {
    return this.#rows.fetch(start, count);
  }

  /** What the screen shows of a row at hand, unsaved edits included; null when there is nothing whole to copy from. */
  lineTextOf(row: ViewRow): string | null {
    return this.#rows.textOf(row as number);
  }

  /** The line as the file has it now; null when it isn't at hand, or only as it was before. */
  textOfNow(line: FileLine): string | null {
    return this.#rows.lines.areOld ? null : this.originalTextOf(this.viewLineOf(line) as number);
  }

  /** The text on disk, without unsaved edits: undoing one starts from it. */
  originalTextOf(row: ViewRow): string | null {
    return this.#rows.formatted ? null : this.#rows.lines.textOnDisk(row);
  }

  originalLineOf(row: ScreenRow): FileLine | null {
    return this.#rows.lineOf(row);
  }

  viewLineOf(line: FileLine): ScreenRow {
    return this.#rows.rowOf(line);
  }

  /** Reads all rows of a selection and answers how many are new. They stay at hand until `releaseCache`. */
  fillCache(rows: readonly ViewRow[]): Promise<number> {
    return this.#rows.lines.fill(rows);
  }

  /** Rows that are read for this work stay until it is done, also when the selection is let go of meanwhile. */
  keepCacheDuring<Result>(work: () => Promise<Result>): Promise<Result> {
    return this.#rows.lines.keepDuring(work);
  }

  releaseCache(): void {
    this.#rows.lines.release();
  }

  // Reading aloud

  /** Brings a sentence into view. False while its lines are still being read. */
  revealSpoken(spoken: SpokenText): boolean {
    return revealSpoken(this.surface, spoken);
  }

  /** Marks the rows of the sentence, or none, and answers the sentence as far as it is in the page. */
  markSpoken(spoken: SpokenText | null): readonly Range[] {
    return markSpoken(this.surface, spoken);
  }

  /** What shows the text that is read: the rows, or the document in their place. */
  get readingHost(): HTMLElement {
    return readingHost(this.surface);
  }

  /** Where the first whole line of the page begins; null on an empty page. */
  placeInView(): FilePlace | null {
    return placeInView(this.surface);
  }

  /** The character of the file at a point of the window; null beside the text. */
  placeAtPoint(x: number, y: number): FilePlace | null {
    return placeAtPoint(this.surface, x, y);
  }

  // Unsaved edits

  /** Lays unsaved edits over the text: whole lines by their number in the file. To be told of every change of them. */
  setPendingLines(edits: Pick<ReadonlyMap<FileLine, string>, 'get' | 'size'> | null): void {
    this.#unsaved = { ...this.#unsaved, pending: edits && edits.size > 0 ? edits : null };
    this.#textVersion++;
    void this.list.render(true);
  }

  setDirtyCells(cells: UnsavedLines['dirty'] | null): void {
    this.#unsaved = { ...this.#unsaved, dirty: cells ?? new Map() };
    void this.list.render(true);
  }

  destroy(): void {
    this.#listening.abort();
    this.parts.markdown?.dispose();
    this.parts.fog?.dispose();
    this.#selection.dispose();
    this.#highlight.end();
    this.list.destroy();
    this.#rows = wholeRows(new ServedLines(this.surface, null));
  }

  readonly #renderRow = (text: string, row: number): HTMLElement => renderLine(this.surface, text, row);

  #fetchForScreen(start: number, count: number): Lines {
    forgetCut(this.surface);
    forgetParts(this.surface);
    this.#selection.remember();
    this.#rows.lines.keep(start, count);
    return this.#rows.fetch(start, count);
  }

  #onListChange(): void {
    // The viewport has left the drawn part of a long line: the paint of the next part brings this event again.
    if (hasLeftRuns(this.surface) || hasLeftParts(this.surface)) void this.list.render(true);
    else if (!keepReadingPoint(this.surface)) {
      this.#selection.restore();
      this.#emit();
    }
  }

  #emit(): void {
    this.#statusListener?.(statusOf(this.surface));
  }
}
