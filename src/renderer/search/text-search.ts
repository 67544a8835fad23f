/**
 * Searches the text that shows: its first hits at once, all others in the background. The hits belong to the file; those
 * of another one are dropped, and when this one is read anew or in another encoding, they are looked for again.
 */

import type { SearchPage } from '../../bridge/families/lines.ts';
import { isSameFilePath } from '../../core/project/identity.ts';
import { messageOf } from '../../core/project/json.ts';
import { SCAN_FIRST_PAGE, type ScanState, scanStatusSuffix } from '../../core/search/budget.ts';
import { HitLines, hitLabel, ordinalInLine, stepCursor } from '../../core/search/hits.ts';
import { queryIdOf } from '../../core/search/keywords.ts';
import { fmtNum } from '../../core/text/numbers.ts';
import type { QueryValidity } from '../../core/text/query.ts';
import type { FilePage } from '../shell/file-page.ts';
import { withKeys } from '../shell/keys/names.ts';
import type { TextMode } from '../shell/text-mode/text-mode.ts';
import type { FileLine } from '../text-view/numberings.ts';
import { createHitTexts } from './hit-texts.ts';
import { createFullScan, type ScanEnd } from './scan.ts';
import type { SearchSurface, SearchTab } from './surface.ts';
import { createTextRows } from './text-rows.ts';

export type TextPage = FilePage & { readonly text: TextMode };

export interface TextSearch extends SearchSurface {
  /** Searches now. Done when the first hits are in the list; false when something else was searched for meanwhile. */
  doSearch(): Promise<boolean>;
  gotoHit(step: number): void;
  /** The line of the current hit; null without one. */
  currentLine(): FileLine | null;
}

export interface TextSearchTab extends SearchTab {
  readonly list: HTMLElement;
  refreshQueryValidity(): QueryValidity['state'];
  /** Writes every matching line to a file of its own, which no memory limits. */
  saveAllMatchesToFile(): Promise<void>;
}

const NOTHING: SearchPage = { hits: [], truncated: false };
const TYPING_PAUSE_MS = 220;
/** A rare word in a large file may take long to turn up: until then the old hits would pass for the new ones. */
const SLOW_SEARCH_MS = 300;

export function createTextSearch(page: TextPage, tab: TextSearchTab): TextSearch {
  const { state, koviReader } = page;
  const { bigfile } = koviReader;
  const { textView, minimap } = page.text;

  let hits = new HitLines();
  let hitCursor = -1;
  let hitsTruncated = false;
  let lastQueryId = '';
  let notice: SearchSurface['notice'] = null;
  /** Raised by every search, and by every step: what was asked for before is void. */
  let searchToken = 0;
  let navToken = 0;
  let searchDebounce: ReturnType<typeof setTimeout> | undefined;
  let searching = Promise.resolve(false);
  let file = pathOf();

  const texts = createHitTexts(readLine, () => textView.matcher);
  const rows = createTextRows(tab.list, () => hits.lines, texts);
  const scan = createFullScan({
    koviReader,
    memory: tab.memory,
    path: pathOf,
    queryId: () => queryIdOf(tab.query()),
    held: () => hits.length,
    add: (batch) => hits.add(batch),
    started: () => showProgress(0, 0),
    progressed(scanned, total) {
      paintTextHits('scanning');
      showProgress(scanned, total);
    },
    repaint: showMoreHits,
    ended: endScan,
    after(ms, act) {
      const timer = setTimeout(act, ms);
      return () => clearTimeout(timer);
    },
  });

  function pathOf(): string | null {
    return state.file?.kind === 'text' ? state.file.path : null;
  }

  // Searching

  function doSearch(): Promise<boolean> {
    clearTimeout(searchDebounce);
    searching = searchNow();
    return searching;
  }

  async function searchNow(): Promise<boolean> {
    const query = tab.query();
    const id = queryIdOf(query);
    const isNew = id !== lastQueryId;
    lastQueryId = id;
    const token = ++searchToken;
    notice = null;
    stopFullScan();
    if (tab.refreshQueryValidity() !== 'ok' || pathOf() === null) {
      showNothing();
      if (pathOf() !== null) void textView.search('').catch(() => {});
      return true;
    }
    const started = performance.now();
    const slow = setTimeout(() => {
      if (token !== searchToken) return;
      notice = [`正在查找「${query.text.trim()}」`, ''];
      if (isNew) take(NOTHING, true);
      tab.setHits('搜索中…');
    }, SLOW_SEARCH_MS);
    const reply = await textView
      .search(query, { limit: SCAN_FIRST_PAGE })
      .catch((error): SearchPage => ({ hits: [], truncated: false, error: messageOf(error) }));
    clearTimeout(slow);
    if (token !== searchToken) return false;
    notice = reply.error ? ['查找失败', reply.error] : null;
    const ms = `${Math.round(performance.now() - started)}ms`;
    take(reply, isNew);
    tab.setHits(
      reply.error ? `查找失败：${reply.error}` : `${hitLabel(-1, hits.length, hitsTruncated)} · ${ms}`,
    );
    const { nextByte, nextLine = 0 } = reply;
    if (hitsTruncated && nextByte !== undefined) scan.start(query, { nextByte, nextLine });
    return true;
  }

  function showNothing(): void {
    notice = null;
    take(NOTHING, true);
    tab.setHits('');
  }

  /** The first page of a search, or nothing. */
  function take({ hits: found, truncated, error }: SearchPage, fromTop: boolean): void {
    hits = new HitLines();
    hits.add(error ? [] : found);
    hitCursor = -1;
    hitsTruncated = truncated && !error;
    texts.clear();
    rows.setLineCount(pathOf() === null ? 0 : textView.sourceLines);
    tab.repaintList(fromTop);
    minimap.setLandmarks(hits.lines, hitsTruncated);
  }

  function showMoreHits(): void {
    tab.growList();
    minimap.setLandmarks(hits.lines, hitsTruncated);
  }

  // The whole file

  function showProgress(scanned: number, total: number): void {
    const unguarded = tab.memory.isBroken ? ' · 内存未知' : '';
    const suffix = scanStatusSuffix('scanning', { scanned, total });
    tab.gate.showProgress(`已取回 ${fmtNum(hits.length)} 条${suffix}${unguarded}`);
  }

  function endScan(end: ScanEnd): void {
    tab.gate.showProgress(null);
    paintTextHits(end.state);
    showMoreHits();
    if (end.state === 'stopped' && end.reason) page.keepStatus(`没有找完：${end.reason}`);
    if (end.state !== 'gated') return;
    tab.gate.open({
      usedKB: end.usedKB,
      matched: hits.length,
      resume: end.resume,
      extract: () => void tab.saveAllMatchesToFile(),
    });
  }

  function stopFullScan(): void {
    scan.stop();
    tab.gate.showProgress(null);
    tab.gate.close();
  }

  /** Only a scan that has found everything ends without "+". */
  function paintTextHits(scanState: ScanState): void {
    hitsTruncated = scanState !== 'done';
    tab.setHits(hitLabel(hitCursor, hits.length, hitsTruncated));
  }

  // Going to hits

  async function gotoHitAt(index: number): Promise<void> {
    const line = hits.lines[index] as FileLine | undefined;
    const path = pathOf();
    if (line === undefined || path === null) return;
    hitCursor = index;
    tab.setHits(hitLabel(index, hits.length, hitsTruncated));
    tab.markCurrent();
    const token = ++navToken;
    // Formatted, a line may have thousands of rows: its matches tell which of them is meant.
    if (textView.viewMode === 'json') await texts.read([line]);
    const row = textView.filterActive ? await rowUnderFilter(path, line) : textView.viewLineOf(line);
    // Of several quick steps only the last one lands.
    if (token !== navToken) return;
    textView.gotoLine(row, 'center');
    textView.setCurrentHit(line, ordinalInLine(hits.lines, index), texts.of(line)?.matches);
  }

  async function rowUnderFilter(path: string, line: number): Promise<number> {
    const reply = await bigfile.toFilteredIndex(path, line).catch(() => null);
    return reply?.filteredIndex ?? line;
  }

  function gotoHit(step: number): void {
    void gotoHitAt(stepCursor(hitCursor, step, hits.length));
  }

  /** Null for a line that a filter hides. */
  async function readLine(line: number): Promise<string | null> {
    const path = pathOf();
    if (path === null) return null;
    // What the text view has read need not come again: a line may be tens of megabytes long.
    const isPlain = textView.viewMode === 'plain';
    const known = isPlain ? textView.originalTextOf(textView.viewLineOf(line) as number) : null;
    if (known !== null) return known;
    const row = textView.filterActive ? await rowUnderFilter(path, line) : line;
    const { lines, originalLineNumbers } = await bigfile.readLines(path, row, 1);
    return originalLineNumbers[0] === line ? (lines[0] ?? null) : null;
  }

  // The file

  /** The same lines read otherwise: the old hits stay until the new ones are there. */
  function renew(): void {
    stopFullScan();
    texts.clear();
    if (lastQueryId !== '') void doSearch();
  }

  page.onChange(['file'], () => {
    const path = pathOf();
    const isSame = path !== null && isSameFilePath(path, file);
    file = path;
    if (isSame) {
      renew();
      return;
    }
    clearTimeout(searchDebounce);
    searchToken++;
    navToken++;
    lastQueryId = '';
    stopFullScan();
    showNothing();
  });
  // The line of the hit has become many rows, of which the first one shows.
  page.onChange(['viewMode'], () => {
    const isAtHit = hitCursor >= 0 && textView.fileLine === hits.lines[hitCursor];
    if (state.viewMode === 'json' && isAtHit) void gotoHitAt(hitCursor);
  });
  koviReader.on('encoding:changed', ({ path }) => {
    if (isSameFilePath(path, pathOf())) renew();
  });
  // A resume point is a place in the old content.
  for (const change of ['file:changed', 'book:content-replaced'] as const) {
    koviReader.on(change, ({ path }) => {
      if (!isSameFilePath(path, pathOf())) return;
      stopFullScan();
      if (hits.length > 0) paintTextHits(hitsTruncated ? 'stopped' : 'done');
    });
  }

  return {
    placeholder: '搜索（Enter 下一个）',
    keyHint: withKeys('Enter 下一个 · ↓↑ 逐条 · PageDown 翻屏 · Ctrl+H 替换'),
    missHint: withKeys('换一个词，或按 Alt+R 用正则；大小写角标在输入框右侧'),
    caseCounts: true,
    get total() {
      return hits.length;
    },
    get cursor() {
      return hitCursor;
    },
    get query() {
      return lastQueryId === '' ? '' : tab.query().text.trim();
    },
    get notice() {
      return notice;
    },
    drawHit: rows.draw,
    rowsShown: (shown) => void rows.fill(shown),
    queryChanged(atOnce) {
      clearTimeout(searchDebounce);
      tab.refreshQueryValidity();
      if (atOnce) void doSearch();
      else searchDebounce = setTimeout(() => void doSearch(), TYPING_PAUSE_MS);
    },
    async enter(step) {
      // Right after typing, Enter goes to a hit of what was typed, never to one of the old query.
      if (queryIdOf(tab.query()) !== lastQueryId) void doSearch();
      if (await searching) gotoHit(step);
    },
    goTo: (index) => void gotoHitAt(index),
    stop() {
      scan.stop();
      tab.gate.showProgress(null);
      paintTextHits('stopped');
    },
    doSearch,
    gotoHit,
    currentLine: () => (hits.lines[hitCursor] as FileLine | undefined) ?? null,
  };
}
