/**
 * The one surface on which a window shows every text and table file, whatever its size. The class owns the state and
 * the interface; the work is done beside it, by plain functions over a `TextSurface`:
 *
 * - `state.ts`: the record of what is shown, and the four line numberings
 * - `seams.ts`: where JSON, fog, tables, the rendered Markdown and the minimap join
 * - `lines.ts`: the line cache, the reads that fill it, and which file line a row is
 * - `line-space.ts`: filters, sorts and modes, which change what the rows are
 * - `rows.ts`, `marks.ts`: a row and its search marks
 * - `matcher.ts`: the matches to be marked, which an expression may take long to find
 * - `long-lines.ts`, `wrapped-lines.ts`: the part of a very long line that is drawn
 * - `look.ts`, `text-view.css`: theme, font and options
 * - `reading-point.ts`: the same text at the top when they change
 * - `sought-line.ts`: the way to a line that the rows don't reach yet
 * - `spoken.ts`: the sentence that is read aloud
 * - `selection.ts`, `marking.ts`, `copying.ts`: selecting and copying across rows that come and go
 * - `status.ts`: the one event
 *
 * Where the reader is, and which rows are in the page, is the virtual list's affair.
 */

import type { FileOpenMeta } from '../../bridge/families/files.ts';
import type { FilterReply, SearchPage } from '../../bridge/families/lines.ts';
import { nameOf, type Rows, type RowsName } from '../../core/app/reading.ts';
import type { PageStatus } from '../../core/text/pagination.ts';
import {
  type CompiledQuery,
  compileQuery,
  type LineMatch,
  normalizeQuery,
  type QueryLike,
} from '../../core/text/query.ts';
import { defaults, diffImpact, metricsOf, type OptionImpact } from '../../core/view/options.ts';
import type { OptionSet } from '../../core/view/registry.ts';
import { type Align, VirtualList } from '../virtual-list/virtual-list.ts';
import { hitOf, revealCurrentHit } from './current-hit.ts';
import { applyFilter, filterAgain, reloadAfterReorder } from './line-space.ts';
import {
  clearLines,
  completeFirstLine,
  createLineStore,
  fetchForScreen,
  fetchLines,
  fillCache,
  followRows,
  forgetLine,
  lineTextOf,
  originalLineOf,
  originalTextOf,
  releaseCache,
  seedLines,
  setTotal,
  syncGutterWidth,
  viewLineOf,
} from './lines.ts';
import { createLongLineStore, forgetCut, hasLeftRuns } from './long-lines.ts';
import {
  applyMetrics,
  applyTheme,
  CELL_OVERHEAD_CH,
  CELL_OVERHEAD_PX,
  measureCharacter,
  writeDataAttributes,
} from './look.ts';
import { createMatcher, type Matcher } from './matcher.ts';
import { keepReadingPoint } from './reading-point.ts';
import { renderLine, shownTable } from './rows.ts';
import type { LineApi, Lines, MinimapText, TextParts, TextSurface } from './seams.ts';
import { TextSelection } from './selection.ts';
import { goToEnd, goToFileLine, reachSought, soughtLine } from './sought-line.ts';
import {
  type FilePlace,
  markSpoken,
  placeAtPoint,
  placeInView,
  readingHost,
  revealSpoken,
  type SpokenText,
} from './spoken.ts';
import { createTextState, type FileLine, type ScreenRow, type TextState, type ViewRow } from './state.ts';
import { paginationOf, statusOf, type TextViewStatus } from './status.ts';
import { createWrappedStore, hasLeftParts } from './wrapped-lines.ts';

export interface OptionChangeResult extends OptionImpact {
  /** The line at the top, which a change of geometry keeps there. */
  readonly line: number;
  readonly ms: number;
}

export class TextView implements MinimapText {
  readonly host: HTMLElement;
  readonly list: VirtualList<string>;
  /** Each feature puts its part here, once, after construction. */
  readonly parts: TextParts = { structure: null, json: null, fog: null, table: null, markdown: null };
  readonly surface: TextSurface;

  private readonly state: TextState;
  private readonly listening = new AbortController();
  private readonly selection: TextSelection;
  private statusListener: ((status: TextViewStatus) => void) | null = null;
  private readonly refusedListeners: ((rows: Rows) => void)[] = [];
  private noticeListener: ((message: string) => void) | null = null;
  /** Pixels of one character cell; 0 until it is asked for again. */
  private characterWidth = 0;

  constructor(host: HTMLElement, api: LineApi) {
    const options = defaults();
    const { lineHeight, flow } = metricsOf(options);
    this.host = host;
    this.state = createTextState(options, lineHeight);
    this.list = new VirtualList(host, {
      lineHeight,
      flow,
      fetchLines: (start, count) => this.fetchForScreen(start, count),
      renderLine: this.rowRenderer,
      // A row of text depends on how far the view is scrolled sideways; one of a table only on its cells.
      keepsRows: () => shownTable(this.surface) !== null,
    });
    this.surface = {
      host,
      api,
      list: this.list,
      state: this.state,
      lines: createLineStore(),
      longLines: createLongLineStore(),
      wrapped: createWrappedStore(),
      reading: { point: null, returning: false },
      parts: this.parts,
      emit: () => this.emit(),
      refused: (rows) => {
        for (const tell of this.refusedListeners) tell(rows);
      },
    };
    this.selection = new TextSelection(this.surface, (message) => this.noticeListener?.(message));
    this.list.onChange(() => this.onListChange());
    host.addEventListener('scroll', () => this.onScroll(), {
      passive: true,
      signal: this.listening.signal,
    });
  }

  // What the page reads

  get path(): string | null {
    return this.state.path;
  }
  get options(): OptionSet {
    return this.state.options;
  }
  get viewMode(): TextState['viewMode'] {
    return this.state.viewMode;
  }
  get filterActive(): boolean {
    return this.state.filterActive;
  }
  get bytes(): number {
    return this.state.bytes;
  }
  get sourceLines(): number {
    return this.state.sourceLines;
  }
  get fontSize(): number {
    return this.state.fontSize;
  }
  get lineHeight(): number {
    return this.state.lineHeight;
  }
  get textVersion(): number {
    return this.state.textVersion;
  }

  /** The rows in force, as the main process has told them. */
  get rows(): Rows | null {
    return this.surface.lines.source.rows;
  }
  /** What questions about these rows name. */
  get rowsName(): RowsName | undefined {
    return this.rows ? nameOf(this.rows) : undefined;
  }

  /** The main process serves other rows than those that were asked about. */
  onRefused(listener: (rows: Rows) => void): void {
    this.refusedListeners.push(listener);
  }

  onStatus(listener: (status: TextViewStatus) => void): void {
    this.statusListener = listener;
  }

  /** Sentences for the reader, for the page's status line. */
  onNotice(listener: (message: string) => void): void {
    this.noticeListener = listener;
  }

  // Files

  /** Shows a file at once, from its open record: nothing is read and nothing waited for. */
  open(meta: FileOpenMeta & { readonly rows?: Rows }, options: OptionSet | null = null): void {
    const { state, surface, parts, list } = this;
    parts.markdown?.hide();
    state.generation++;
    state.path = meta.path;
    state.bytes = meta.bytes;
    state.sourceLines = meta.estimatedLines;
    state.exactLines = false;
    state.filterActive = false;
    state.reordered = false;
    state.highlight = null;
    this.markWith(null);
    state.current = null;
    state.viewMode = 'plain';
    state.sought = null;
    parts.structure = null;
    parts.json?.reset();
    parts.fog?.reset();
    state.options = options ?? defaults();
    this.characterWidth = 0;
    list.reset();
    applyMetrics(surface);
    applyTheme(surface);
    parts.fog?.optionsChanged();
    seedLines(surface, meta);
    // Beside a very long line the record holds few others: they show while the rest of the screen is read.
    const hasFewLines = meta.firstLines.length < 2 * list.linesPerPage;
    syncGutterWidth(surface, meta.estimatedLines);
    if (hasFewLines) list.setTotalLines(meta.firstLines.length, { keepPosition: false });
    setTotal(surface, meta.estimatedLines, false);
    void completeFirstLine(surface);
  }

  /** The index has counted the lines, or the file has grown. */
  setExactLineCount(count: number): void {
    const { state, surface, parts, list } = this;
    const known = state.exactLines ? state.sourceLines : null;
    state.exactLines = true;
    state.sourceLines = count;
    if (!parts.structure) parts.json?.forgetShape();
    if (parts.structure || state.filterActive) {
      syncGutterWidth(surface);
      this.emit();
      return;
    }
    if (known !== null && count > known) forgetLine(surface, known - 1);
    if (count !== list.totalLines) setTotal(surface, count);
    if (known === null) reachSought(surface);
    this.emit();
    void completeFirstLine(surface);
  }

  /** These rows are in force now: what was asked before is void. Their texts come with `reloadContent`. */
  followRows(rows: Rows): void {
    followRows(this.surface, rows);
  }

  /** The same lines read otherwise: another encoding, a saved edit. Done when the window shows the new text. */
  reloadContent(): Promise<void> {
    const { state, surface, parts } = this;
    state.generation++;
    state.viewMode = 'plain';
    parts.structure = null;
    parts.json?.reset();
    writeDataAttributes(surface);
    clearLines(surface);
    return this.list.render(true);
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
    const { state, surface, parts, list } = this;
    const start = performance.now();
    const next = { ...state.options, ...patch };
    const { changed, geometry } = diffImpact(state.options, next);
    if (changed.length === 0) return { changed, geometry: false, line: list.currentLine, ms: 0 };
    state.options = next;
    this.characterWidth = 0;
    const { lineHeight, flow } = metricsOf(next, state.fontSize);
    state.lineHeight = lineHeight;
    writeDataAttributes(surface);
    applyTheme(surface);
    parts.fog?.optionsChanged();
    parts.table?.lookChanged();
    let line = list.currentLine;
    if (geometry) line = list.setStrategy({ renderLine: this.rowRenderer, lineHeight, flow });
    else void list.render(true);
    this.emit();
    return { changed, geometry, line, ms: performance.now() - start };
  }

  applyTheme(themeId?: string): void {
    applyTheme(this.surface, themeId);
    this.parts.table?.lookChanged();
  }

  /** The base size in px, from which the typeface's own follows. */
  setFontSize(px: number): void {
    const { state, host, parts, list } = this;
    state.fontSize = px;
    this.characterWidth = 0;
    parts.markdown?.setFontSize(px * 1.4);
    const { fontSize, lineHeight } = metricsOf(state.options, px);
    state.lineHeight = lineHeight;
    host.style.fontSize = `${fontSize}px`;
    host.style.lineHeight = `${lineHeight}px`;
    parts.table?.lookChanged();
    list.setLineHeight(lineHeight);
  }

  /** Pixels of one character cell; null when the text is not laid out. */
  chPixels(): number | null {
    this.characterWidth ||= measureCharacter(this.host);
    return this.characterWidth || null;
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
  gotoFileLine(line: FileLine): void {
    goToFileLine(this.surface, line);
  }

  /** Shows the text's last line at the lower edge, and the true one as soon as the lines are counted. */
  gotoEnd(): void {
    goToEnd(this.surface);
  }

  /** The line of the file at which the reader is; null while that isn't known. */
  get fileLine(): FileLine | null {
    const { markdown } = this.parts;
    if (markdown?.active) return markdown.currentLine;
    return soughtLine(this.surface) ?? this.originalLineOf(this.list.currentLine);
  }

  nextPage(): boolean {
    return this.list.nextPage();
  }

  prevPage(): boolean {
    return this.list.prevPage();
  }

  /** Moves the text by pixels, which is what a key that scrolls means. */
  scrollBy(pixels: number): void {
    this.list.scrollByLines(pixels);
  }

  pagination(): PageStatus {
    return paginationOf(this.surface);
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
    this.selection.selectAll();
  }

  // Searching and filtering

  /** Marks the matches of a query from now on, and asks for its first hits. */
  async search(query: QueryLike, options: { limit?: number } = {}): Promise<SearchPage> {
    const { state, surface, list } = this;
    const highlight = normalizeQuery(query);
    const compiled = compileQuery(highlight);
    state.highlight = highlight;
    this.markWith(compiled.ok ? compiled : null);
    state.current = null;
    const { path } = state;
    const reply = await surface.api.search(path ?? '', highlight, options);
    if (state.path === path && state.highlight === highlight) {
      if (reply.error) this.markWith(null);
      void list.render(true);
    }
    return reply;
  }

  private markWith(query: CompiledQuery | null): void {
    const { state, list } = this;
    state.matcher?.end();
    state.matcher =
      query &&
      createMatcher(query, {
        found: () => void list.render(true),
        ranAway: () => this.noticeListener?.('这个正则表达式运算量过大，不再标出匹配的文字'),
      });
  }

  /** By which the hit list marks its own rows. */
  get matcher(): Matcher | null {
    return this.state.matcher;
  }

  /** `matches`: all of the line, for formatted JSON, which has them on many rows. */
  setCurrentHit(line: FileLine, ordinal = 0, matches: readonly LineMatch[] = []): void {
    const { state, list, surface } = this;
    state.current = Number.isInteger(line) ? hitOf(surface, line, ordinal, matches) : null;
    if (state.current?.row !== undefined) list.gotoLine(state.current.row, 'center');
    void list.render(true).then(() => revealCurrentHit(this.surface));
  }

  applyFilter(query: QueryLike): Promise<FilterReply> {
    return applyFilter(this.surface, query);
  }

  /** Asks once more for the lines that match: the texts read otherwise now. */
  filterAgain(): Promise<void> {
    return filterAgain(this.surface);
  }

  reloadAfterReorder(matched: number | null, sorted: boolean, rows?: Rows): Promise<void> {
    return reloadAfterReorder(this.surface, matched, sorted, rows);
  }

  // Lines

  fetchLinesFor(start: ScreenRow, count: number): Lines {
    return fetchLines(this.surface, start, count);
  }

  lineTextOf(row: ViewRow): string | null {
    return lineTextOf(this.surface, row);
  }

  originalTextOf(row: ViewRow): string | null {
    return originalTextOf(this.surface, row);
  }

  originalLineOf(row: ScreenRow): FileLine | null {
    return originalLineOf(this.surface, row);
  }

  viewLineOf(line: FileLine): ScreenRow {
    return viewLineOf(this.surface, line);
  }

  fillCache(rows: readonly ViewRow[]): Promise<number> {
    return fillCache(this.surface, rows);
  }

  releaseCache(): void {
    releaseCache(this.surface);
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

  /** Lays unsaved edits over the text: whole lines by their number in the file. To be told of every change of them. */
  setPendingLines(edits: Pick<ReadonlyMap<FileLine, string>, 'get' | 'size'> | null): void {
    this.state.pending = edits && edits.size > 0 ? edits : null;
    this.state.textVersion++;
    void this.list.render(true);
  }

  setDirtyCells(cells: TextState['dirty'] | null): void {
    this.state.dirty = cells ?? new Map();
    void this.list.render(true);
  }

  destroy(): void {
    this.listening.abort();
    this.parts.markdown?.dispose();
    this.parts.fog?.dispose();
    this.selection.dispose();
    this.markWith(null);
    this.list.destroy();
    clearLines(this.surface);
  }

  private readonly rowRenderer = (text: string, row: number): HTMLElement =>
    renderLine(this.surface, text, row);

  private fetchForScreen(start: number, count: number): Lines {
    forgetCut(this.surface);
    this.surface.wrapped.drawnAt.clear();
    this.selection.remember();
    return fetchForScreen(this.surface, start, count);
  }

  private onScroll(): void {
    this.parts.table?.scrolled();
    this.parts.fog?.scrolled();
  }

  private onListChange(): void {
    // The viewport has left the drawn part of a long line: the paint of the next part brings this event again.
    if (hasLeftRuns(this.surface) || hasLeftParts(this.surface)) void this.list.render(true);
    else if (!keepReadingPoint(this.surface)) {
      this.selection.restore();
      this.emit();
    }
  }

  private emit(): void {
    this.statusListener?.(statusOf(this.surface));
  }
}
