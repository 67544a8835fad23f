/**
 * Searches the text that shows: its first hits at once, all others in the background. The hits belong to the file; those
 * of another one are dropped, and when this one is read anew or in another encoding, they are looked for again.
 */

import type { SearchPage } from '../../bridge/families/lines.ts';
import { mayFail, messageOf } from '../../core/app/faults.ts';
import { isSameFilePath } from '../../core/project/identity.ts';
import { excerptOf } from '../../core/search/excerpt.ts';
import { HitLines, hitLabel, placeOfHit, stepCursor } from '../../core/search/hits.ts';
import { queryIdOf } from '../../core/search/keywords.ts';
import { SCAN_FIRST_PAGE, type ScanState, scanStatusSuffix } from '../../core/search/memory-limit.ts';
import { fmtNum } from '../../core/text/format-numbers.ts';
import type { QuerySpec, QueryValidity } from '../../core/text/query.ts';
import type { FilePage } from '../shell/file-page.ts';
import { withKeys } from '../shell/keys/names.ts';
import type { TextMode } from '../shell/text-mode/text-mode.ts';
import type { FileLine } from '../text-view/numberings.ts';
import { createFullScan, type FullScan, type ScanEnd } from './all-hits.ts';
import { SearchedGrowth } from './appended-hits.ts';
import { createHitTexts, type HitTexts } from './hit-lines.ts';
import type { SearchSurface, SearchTab } from './surface.ts';
import { createTextRows, type TextRows } from './text-rows.ts';

export type TextPage = FilePage & { readonly text: TextMode };

export interface TextSearchTab extends SearchTab {
  readonly list: HTMLElement;
  refreshQueryValidity(): QueryValidity['state'];
  /** Writes every matching line to a file of its own, which no memory limits. */
  saveAllMatchesToFile(): Promise<void>;
}

const NOTHING: SearchPage = { hits: [], truncated: false };
/** For an expression that is none: its fault stands under the field. */
const NOT_SEARCHED = ['还没有搜索', '先改正上面的表达式'] as const;
/** Columns of a hit's line that a screen reader reads at most. */
const HEARD_COLUMNS = 200;
const TYPING_PAUSE_MS = 220;
/** A rare word in a large file may take long to turn up: until then the old hits would pass for the new ones. */
const SLOW_SEARCH_MS = 300;

export class TextSearch implements SearchSurface {
  readonly placeholder = '搜索（Enter 下一个）';
  readonly keyHint = withKeys('Enter 下一个 · ↓↑ 逐条 · PageDown 翻屏 · Ctrl+H 替换');
  readonly missHint = withKeys('换一个词，或按 Alt+R 用正则；大小写角标在输入框右侧');
  readonly caseCounts = true;

  readonly #page: TextPage;
  readonly #tab: TextSearchTab;
  readonly #texts: HitTexts;
  readonly #rows: TextRows;
  readonly #scan: FullScan;
  readonly #growth: SearchedGrowth;

  #hits = new HitLines();
  #cursor = -1;
  /** More hits may follow those that are held. */
  #isPart = false;
  #notice: SearchSurface['notice'] = null;
  /** What was searched for last; "" for nothing. */
  #queryId = '';
  #path: string | null;
  /** The search and the step under way: what was asked for before them is void. */
  #search: object | null = null;
  #step: object | null = null;
  #typing: ReturnType<typeof setTimeout> | undefined;
  #searching = Promise.resolve(false);

  constructor(page: TextPage, tab: TextSearchTab) {
    this.#page = page;
    this.#tab = tab;
    this.#path = this.#openPath;
    this.#texts = createHitTexts(
      (line) => this.#readLine(line),
      () => page.text.textView.matcher,
    );
    this.#rows = createTextRows(tab.list, () => this.#hits.lines, this.#texts);
    this.#scan = this.#createScan();
    this.#growth = this.#createGrowth();
    this.#followFile();
  }

  get total(): number {
    return this.#hits.length;
  }

  get cursor(): number {
    return this.#cursor;
  }

  get query(): string {
    return this.#queryId === '' ? '' : this.#tab.query().text.trim();
  }

  get notice(): SearchSurface['notice'] {
    return this.#notice;
  }

  get #openPath(): string | null {
    const { file } = this.#page.state;
    return file?.kind === 'text' ? file.path : null;
  }

  // Searching

  queryChanged(atOnce: boolean): void {
    clearTimeout(this.#typing);
    this.#tab.refreshQueryValidity();
    if (atOnce) void this.doSearch();
    else this.#typing = setTimeout(() => void this.doSearch(), TYPING_PAUSE_MS);
  }

  /** Searches now. Done when the first hits are in the list; false when something else was searched for meanwhile. */
  doSearch(): Promise<boolean> {
    clearTimeout(this.#typing);
    this.#searching = this.#searchNow();
    return this.#searching;
  }

  async #searchNow(): Promise<boolean> {
    const tab = this.#tab;
    const { textView } = this.#page.text;
    const query = tab.query();
    const id = queryIdOf(query);
    const isNew = id !== this.#queryId;
    const search = {};
    this.#queryId = id;
    this.#search = search;
    this.#notice = null;
    this.#stopScan();
    const validity = tab.refreshQueryValidity();
    if (validity !== 'ok' || this.#openPath === null) {
      this.#showNothing(validity === 'error' ? NOT_SEARCHED : null);
      if (this.#openPath !== null) void textView.search('').catch(mayFail);
      return true;
    }
    const started = performance.now();
    const slow = setTimeout(() => {
      if (search !== this.#search) return;
      this.#notice = [`正在查找「${query.text.trim()}」`, ''];
      if (isNew) this.#take(NOTHING, true);
      tab.setHits('搜索中…');
    }, SLOW_SEARCH_MS);
    const reply = await textView
      .search(query, { limit: SCAN_FIRST_PAGE })
      .catch((error): SearchPage => ({ hits: [], truncated: false, error: messageOf(error) }));
    clearTimeout(slow);
    if (search !== this.#search) return false;
    this.#notice = reply.error ? ['查找失败', reply.error] : null;
    const ms = `${Math.round(performance.now() - started)}ms`;
    this.#take(reply, isNew);
    tab.setHits(
      reply.error ? `查找失败：${reply.error}` : `${hitLabel(-1, this.total, this.#isPart)} · ${ms}`,
    );
    this.#goOnFrom(reply, query);
    return true;
  }

  /** Behind these hits there are others, or what is appended later. */
  #goOnFrom({ nextByte, nextLine = 0, truncated, error }: SearchPage, query: QuerySpec): void {
    if (error || nextByte === undefined) return;
    if (truncated) this.#scan.start(query, { nextByte, nextLine });
    else this.#growth.searchedTo({ nextByte, nextLine });
  }

  #showNothing(notice: SearchSurface['notice'] = null): void {
    this.#notice = notice;
    this.#take(NOTHING, true);
    this.#tab.setHits('');
  }

  /** The first page of a search, or nothing. */
  #take({ hits, truncated, error }: SearchPage, fromTop: boolean): void {
    this.#hits = new HitLines();
    this.#hits.add(error ? [] : hits);
    this.#cursor = -1;
    this.#isPart = truncated && !error;
    this.#texts.clear();
    this.#rows.setLineCount(this.#openPath === null ? 0 : this.#page.text.textView.sourceLines);
    this.#tab.repaintList(fromTop);
    this.#markPlaces();
  }

  #markPlaces(): void {
    this.#page.text.minimap.setLandmarks(this.#hits.lines, this.#isPart);
  }

  // The whole file

  #createScan(): FullScan {
    return createFullScan({
      koviReader: this.#page.koviReader,
      memory: this.#tab.memory,
      path: () => this.#openPath,
      rowsName: () => this.#page.text.textView.rowsName,
      queryId: () => queryIdOf(this.#tab.query()),
      held: () => this.total,
      add: (batch) => this.#hits.add(batch),
      started: () => this.#showProgress(0, 0),
      progressed: (scanned, total) => {
        this.#paintCount('scanning');
        this.#showProgress(scanned, total);
      },
      repaint: () => this.#showMoreHits(),
      ended: (end) => this.#endScan(end),
      after(ms, act) {
        const timer = setTimeout(act, ms);
        return () => clearTimeout(timer);
      },
    });
  }

  #createGrowth(): SearchedGrowth {
    const { koviReader, text } = this.#page;
    let query = this.#tab.query();
    return new SearchedGrowth({
      search: async (fromLine) => {
        // A hit in a line that the filter doesn't know could be neither read nor reached.
        await text.textView.filterAgain().catch(mayFail);
        query = this.#tab.query();
        const { rowsName } = text.textView;
        return koviReader.bigfile
          .search(this.#openPath ?? '', query, { fromLine, limit: SCAN_FIRST_PAGE }, rowsName)
          .catch((error): SearchPage => ({ ...NOTHING, error: messageOf(error) }));
      },
      take: (fromLine, page) => {
        if (page.error || queryIdOf(query) !== this.#queryId) return;
        const known = this.#hits.cutAt(fromLine);
        this.#hits.add(page.hits);
        if (page.hits.length > 0 || known > 0) this.#showGrown(fromLine, page.truncated);
        this.#goOnFrom(page, query);
      },
    });
  }

  /** From this line on there may be other hits than before. */
  #showGrown(line: number, isPart: boolean): void {
    this.#isPart = isPart;
    if (this.#cursor >= this.total) this.#cursor = -1;
    this.#texts.forgetFrom(line);
    this.#rows.setLineCount(this.#page.text.textView.sourceLines);
    this.#tab.repaintList();
    this.#tab.setHits(hitLabel(this.#cursor, this.total, isPart));
    this.#markPlaces();
  }

  #showMoreHits(): void {
    this.#tab.growList();
    this.#markPlaces();
  }

  #showProgress(scanned: number, total: number): void {
    const unguarded = this.#tab.memory.isBroken ? ' · 内存未知' : '';
    const suffix = scanStatusSuffix('scanning', { scanned, total });
    this.#tab.gate.showProgress(`已取回 ${fmtNum(this.total)} 条${suffix}${unguarded}`);
  }

  #endScan(end: ScanEnd): void {
    const { gate } = this.#tab;
    gate.showProgress(null);
    this.#paintCount(end.state);
    this.#showMoreHits();
    if (end.state === 'done') this.#growth.searchedTo(end.reached);
    if (end.state === 'stopped' && end.reason) this.#page.keepStatus(`没有找完：${end.reason}`);
    if (end.state !== 'gated') return;
    gate.open({
      usedKB: end.usedKB,
      matched: this.total,
      resume: end.resume,
      extract: () => void this.#tab.saveAllMatchesToFile(),
    });
  }

  #stopScan(): void {
    this.#scan.stop();
    this.#growth.end();
    this.#tab.gate.showProgress(null);
    this.#tab.gate.close();
  }

  stop(): void {
    this.#scan.stop();
    this.#tab.gate.showProgress(null);
    this.#showStopped();
  }

  /** The list follows a scan at intervals: it may hold fewer hits than were counted. */
  #showStopped(): void {
    this.#paintCount('stopped');
    this.#showMoreHits();
  }

  /** Only a scan that has found everything ends without "+". */
  #paintCount(state: ScanState): void {
    this.#isPart = state !== 'done';
    this.#tab.setHits(hitLabel(this.#cursor, this.total, this.#isPart));
  }

  // Going to hits

  async enter(step: 1 | -1): Promise<void> {
    // Right after typing, Enter goes to a hit of what was typed, never to one of the old query.
    if (queryIdOf(this.#tab.query()) !== this.#queryId) void this.doSearch();
    if (await this.#searching) this.gotoHit(step);
  }

  gotoHit(step: number): void {
    this.goTo(stepCursor(this.#cursor, step, this.total));
  }

  goTo(index: number): void {
    void this.#goTo(index);
  }

  async #goTo(index: number): Promise<void> {
    const { textView } = this.#page.text;
    const line = this.#hits.lines[index] as FileLine | undefined;
    const path = this.#openPath;
    if (line === undefined || path === null) return;
    this.#cursor = index;
    this.#tab.setHits(hitLabel(index, this.total, this.#isPart));
    this.#tab.markCurrent();
    const step = {};
    this.#step = step;
    // Formatted, a line may have thousands of rows: its matches tell which of them is meant.
    const hit = placeOfHit(this.#hits.lines, index);
    if (textView.viewMode === 'json') await this.#texts.read([hit]);
    const row = textView.filterActive ? await this.#rowUnderFilter(path, line) : textView.viewLineOf(line);
    // Only the last one of several quick steps lands.
    if (step !== this.#step) return;
    if (textView.viewMode === 'json') textView.gotoFileLine(line, 'center');
    else textView.gotoLine(row, 'center');
    textView.setCurrentHit(line, hit.ordinal, this.#texts.of(hit));
    await this.#texts.read([hit]);
    const found = this.#texts.of(hit);
    if (step !== this.#step || !found) return;
    const match = found.matches[hit.ordinal - found.first];
    const { from, to } = excerptOf(found.text, match, HEARD_COLUMNS);
    this.#tab.tellHit(`第 ${line + 1} 行 ${found.text.slice(from, Math.min(to, from + HEARD_COLUMNS))}`);
  }

  /** The line of the current hit; null without one. */
  currentLine(): FileLine | null {
    return (this.#hits.lines[this.#cursor] as FileLine | undefined) ?? null;
  }

  async #rowUnderFilter(path: string, line: number): Promise<number> {
    const reply = await this.#page.koviReader.bigfile.toFilteredIndex(path, line).catch(mayFail);
    return reply?.filteredIndex ?? line;
  }

  // The list

  drawHit(index: number): readonly HTMLElement[] {
    return this.#rows.draw(index);
  }

  rowsShown(rows: readonly HTMLElement[]): void {
    void this.#rows.fill(rows);
  }

  /** Null for a line that a filter hides. */
  async #readLine(line: number): Promise<string | null> {
    const { textView } = this.#page.text;
    const path = this.#openPath;
    if (path === null) return null;
    // What the text view has read need not come again: a line may be tens of megabytes long.
    const isPlain = textView.viewMode === 'plain';
    const known = isPlain ? textView.textOfNow(line as FileLine) : null;
    if (known !== null) return known;
    const row = textView.filterActive ? await this.#rowUnderFilter(path, line) : line;
    const { lines, originalLineNumbers } = await this.#page.koviReader.bigfile.readLines(path, row, 1);
    return originalLineNumbers[0] === line ? (lines[0] ?? null) : null;
  }

  // The file

  #followFile(): void {
    const { state, text, onChange } = this.#page;
    onChange(['file'], () => this.#takeFile());
    // The line of the hit has become many rows, of which the first one shows.
    onChange(['viewMode'], () => {
      const isAtHit = this.#cursor >= 0 && text.textView.fileLine === this.currentLine();
      if (state.viewMode === 'json' && isAtHit) this.goTo(this.#cursor);
    });
    // The numbers of the old hits are those of other lines now.
    const areOthers = () => {
      // Whoever edits reads the file again afterwards: until then no save is followed by a search.
      if (state.over?.kind === 'edit') this.#stopScan();
      else this.#renew();
    };
    text.news.listen({
      'bigfile:replaced': areOthers,
      'encoding:changed': areOthers,
      'book:content-replaced': areOthers,
      'bigfile:index-done': (_file, { bytes }) => this.#growth.grownTo(bytes),
      'file:changed': ({ path }) => void this.#takeUpChange(path),
    });
  }

  /** What was appended is told and searched. Of another file's content nobody has looked through anything. */
  async #takeUpChange(path: string): Promise<void> {
    if (this.#queryId === '') return;
    const growth = await this.#page.koviReader.bigfile.extend(path, { keepsRows: true }).catch(mayFail);
    if (growth && !growth.error && !growth.truncated) return;
    if (!isSameFilePath(path, this.#openPath)) return;
    this.#stopScan();
    if (this.total > 0) this.#showStopped();
  }

  #takeFile(): void {
    const path = this.#openPath;
    const isSame = path !== null && isSameFilePath(path, this.#path);
    this.#path = path;
    if (isSame) {
      this.#renew();
      return;
    }
    clearTimeout(this.#typing);
    this.#search = this.#step = null;
    this.#queryId = '';
    this.#stopScan();
    this.#showNothing();
  }

  /** The same lines read otherwise: the old hits stay until the new ones are there. */
  #renew(): void {
    this.#stopScan();
    this.#texts.clear();
    if (this.#queryId !== '') void this.doSearch();
  }
}
