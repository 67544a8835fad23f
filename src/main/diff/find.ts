/**
 * Finds a text in the rows of a comparison, some rows at a time, and tells its hits while it goes on. Only one find runs in a
 * comparison; one that was stopped or overtaken tells nothing more.
 */

import { yieldToLoop } from '../../bigfile/scan/pass.ts';
import type {
  DiffSearchBatchEvent,
  DiffSearchDoneEvent,
  DiffSearchHit,
  DiffSearchOptions,
  DiffSearchStarted,
} from '../../bridge/families/diff.ts';
import { sentenceOf } from '../../core/app/system-errors.ts';
import { collectRowMatches, createMatcher } from '../../core/diff/find.ts';
import { readRuns, totalOf } from '../../core/diff/runs.ts';
import { cellLayout } from '../../table/diff/layout.ts';
import { fillRows, type ShownResult } from './rows.ts';
import { LONGEST_TEXT } from './texts.ts';

const MAX_SEARCH_MATCHES = 5_000;
const MAX_SEARCH_SCAN_ROWS = 2_000_000;
const SEARCH_SCAN_WINDOW = 512;
const SEARCH_BATCH_MATCHES = 200;
/** Windows without a hit after which the progress is told all the same. */
const SEARCH_PROGRESS_WINDOWS = 16;

type Told<Event> = Omit<Event, 'pathA' | 'pathB'>;

export interface FindNotices {
  batch(batch: Told<DiffSearchBatchEvent>): void;
  done(end: Told<DiffSearchDoneEvent>): void;
}

/** Rows that are read first: their lines may be long. */
const FIRST_WINDOW = 32;
/** Characters of the rows that are searched in one go. */
const WINDOW_CHARS = 16_000_000;

const RESULT_CHANGED = '对比结果已变化，请重新查找';

export class DiffFind {
  /** The find under way. */
  #current: object | null = null;

  stop(): void {
    this.#current = null;
  }

  /** `isShown`: the result is still the one that the page has. */
  start(
    shown: ShownResult,
    { query, caseSensitive = false, side = 'both', searchId }: DiffSearchOptions,
    isShown: () => boolean,
    notices: FindNotices,
  ): DiffSearchStarted {
    const { runs, mode, table } = shown.result;
    const total = totalOf(runs);
    const scanRows = Math.min(total, MAX_SEARCH_SCAN_ROWS);
    const match = createMatcher(query, { caseSensitive, anyBlanks: mode === 'doc' });
    const layout = mode === 'table' ? cellLayout(table!.columns.order) : null;
    const find = {};
    this.#current = find;
    const state = { searchId, scanned: 0, total, matched: 0 };

    const scan = async () => {
      let matches: DiffSearchHit[] = [];
      let windows = 0;
      let rowsAtOnce = FIRST_WINDOW;
      const tell = () => {
        notices.batch({ ...state, matches });
        matches = [];
        windows = 0;
      };
      while (state.scanned < scanRows && state.matched < MAX_SEARCH_MATCHES) {
        const window = readRuns(runs, state.scanned, Math.min(rowsAtOnce, scanRows - state.scanned));
        const rows = await fillRows(shown, window, LONGEST_TEXT);
        if (this.#current !== find) return;
        if (!isShown()) throw new Error(RESULT_CHANGED);
        let chars = 0;
        for (const [at, row] of rows.entries()) {
          chars += (row.aText?.length ?? 0) + (row.bText?.length ?? 0);
          const limit = MAX_SEARCH_MATCHES - state.matched;
          for (const hit of collectRowMatches(row, match, { side, limit, layout })) {
            matches.push({ row: state.scanned + at, ...hit, line: hit.side === 'a' ? row.aLine : row.bLine });
            state.matched++;
          }
        }
        state.scanned += rows.length;
        rowsAtOnce =
          chars > WINDOW_CHARS ? Math.ceil(rowsAtOnce / 8) : Math.min(2 * rowsAtOnce, SEARCH_SCAN_WINDOW);
        if (matches.length >= SEARCH_BATCH_MATCHES || ++windows >= SEARCH_PROGRESS_WINDOWS) tell();
        await yieldToLoop();
        if (this.#current !== find) return;
      }
      tell();
      const truncated = state.matched >= MAX_SEARCH_MATCHES;
      const partial = !truncated && state.scanned < total;
      notices.done({ ...state, truncated, partial, limit: MAX_SEARCH_MATCHES });
    };
    scan().catch((error) => {
      if (this.#current !== find) return;
      const isChanged = !isShown();
      const end = isChanged ? { truncated: false, partial: true } : {};
      notices.done({ ...state, ...end, error: isChanged ? RESULT_CHANGED : sentenceOf(error) });
    });
    return { ok: true, searchId, total, scanRows };
  }
}
