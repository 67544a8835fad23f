/**
 * How one window looks at one open line file: all its lines, those that match a filter, or the rows of a sorted and
 * filtered table. The page scrolls through view rows and need not know which of these it shows.
 *
 * Changes of the rows take effect in the order in which they were asked for. One that is overtaken ends early and
 * answers with what the later one has led to; until then reads answer from the rows in force.
 */

import { IndexClosedError } from '../../bigfile/line-index.ts';
import type { FilterReply, LineCountReply, LinesReply } from '../../bridge/families/lines.ts';
import type { TableViewReply } from '../../bridge/families/table.ts';
import { sentenceOf } from '../../core/app/system-errors.ts';
import { compileQuery, normalizeQuery, type QueryLike } from '../../core/text/query.ts';
import type { ColumnFacet } from '../../table/facet.ts';
import type { SortDirection } from '../../table/sort.ts';
import type { RowOrder, TableShape } from '../table/rows.ts';
import type { RunTableWork } from '../table/work.ts';
import { readRows, readWindow } from './line-window.ts';
import { type BigFileSession, linesToRead } from './session.ts';
import type { Hold } from './sessions.ts';

export interface ViewFilter {
  /** Null for the rows of a table, which may stand in any order. */
  readonly query: QueryLike;
  /** Row i of the view is this original line. Those that match a query ascend. */
  readonly lines: Uint32Array;
}

export interface TableRequest extends TableShape {
  /** Reads the table's columns in a thread, and answers row numbers. */
  readonly work: RunTableWork;
  readonly maxRows?: number;
}

/** Lines of a file up to which its columns can be sorted, filtered and counted. */
const MAX_TABLE_ROWS = 200_000;

const UNTOUCHED: RowOrder = { sort: null, filters: new Map() };

export class FileView {
  /** Null: row n is line n. */
  filter: ViewFilter | null = null;
  tableView: RowOrder = UNTOUCHED;

  #changes = 0;
  #lastChange: Promise<unknown> = Promise.resolve();

  readonly #hold: Pick<Hold, 'session'>;

  constructor(hold: Pick<Hold, 'session'>) {
    this.#hold = hold;
  }

  get session(): BigFileSession {
    return this.#hold.session;
  }

  get path(): string {
    return this.session.path;
  }

  /** Waits until these rows can be read at once. */
  readable(start: number, count: number): Promise<void> {
    // Tables are sorted once their index is complete, so the last row is the last line wherever it matters.
    const rows = this.filter?.lines.subarray(start, start + linesToRead(count));
    return this.session.indexed(rows ? (rows.at(-1) ?? 0) : start);
  }

  async readLines(start: number, count: number): Promise<LinesReply> {
    const { index } = this.session;
    const wanted = linesToRead(count);
    if (!(start >= 0) || wanted === 0) return { lines: [], originalLineNumbers: [] };
    const rows = this.filter?.lines.subarray(start, start + wanted);
    const { lines, cut } = await (rows ? readRows(index, rows) : readWindow(index, start, wanted));
    const originalLineNumbers = lines.map((_, i) => (rows ? rows[i]! : start + i));
    // In the page every line is a text.
    return { lines: lines as readonly string[], originalLineNumbers, ...(cut && { cut }) };
  }

  lineCount(): LineCountReply {
    return this.filter
      ? { count: this.filter.lines.length, exact: true, filtered: true }
      : this.session.lineCount();
  }

  /** −1 outside the rows. */
  toOriginalLine(viewRow: number): number {
    return this.filter ? (this.filter.lines[viewRow] ?? -1) : viewRow;
  }

  /** The row of the line, or of the next one that matches the filter; in a table view 0 for a line it doesn't hold. */
  toFilteredIndex(originalLine: number): number {
    if (!this.filter) return originalLine;
    const { lines, query } = this.filter;
    if (query === null) return Math.max(0, lines.indexOf(originalLine));
    let [low, high] = [0, lines.length];
    while (low < high) {
      const middle = (low + high) >>> 1;
      if (lines[middle]! < originalLine) low = middle + 1;
      else high = middle;
    }
    return low;
  }

  /** An empty query shows the whole file again; one that can't be used changes nothing. */
  async applyFilter(query: QueryLike): Promise<FilterReply> {
    const { session } = this;
    const { ok, empty, error } = compileQuery(query, session.encoding);
    if (empty) {
      this.invalidateFilter();
      return this.#filterReply();
    }
    if (!ok) return { ...this.#filterReply(), total: 0, error: error ?? '' };
    return this.#change(
      async (isOvertaken) => {
        try {
          const found = await session.scanFilter(query, isOvertaken);
          const { lines, totalLines: total, ms } = found;
          if (!isOvertaken()) this.filter = { query, lines };
          return {
            active: true,
            needle: normalizeQuery(query).text,
            matched: lines.length,
            total,
            ms,
            memoryBytes: lines.byteLength,
            ...(found.error && { error: found.error }),
          };
        } catch (error) {
          return { ...this.#filterReply(), total: 0, error: sentenceOf(error) };
        }
      },
      () => this.#filterReply(),
    );
  }

  sortByColumn({
    col,
    dir,
    ...table
  }: TableRequest & { readonly col: number; readonly dir: SortDirection }): Promise<TableViewReply> {
    this.tableView = { ...this.tableView, sort: dir === 'none' ? null : { col, dir } };
    return this.rebuildTableView(table);
  }

  /** Without values to keep the column's filter ends; an empty list keeps no row. */
  setColumnFilter({
    col,
    keep,
    ...table
  }: TableRequest & {
    readonly col: number;
    readonly keep: Iterable<string> | null;
  }): Promise<TableViewReply> {
    const filters = new Map(this.tableView.filters);
    if (keep) filters.set(col, new Set(keep));
    else filters.delete(col);
    this.tableView = { ...this.tableView, filters };
    return this.rebuildTableView(table);
  }

  /** The rows anew from the stored settings: filters first, then the sort. Header lines are never among them. */
  rebuildTableView({ work, maxRows = MAX_TABLE_ROWS, ...shape }: TableRequest): Promise<TableViewReply> {
    const order = this.tableView;
    return this.#change(
      async (isOvertaken) => {
        const total = await this.#exactLineCount();
        if (total > maxRows) return { error: tooManyRows(total), active: this.filter !== null };
        const isWhole = order.sort === null && order.filters.size === 0;
        const lines = isWhole
          ? null
          : await work('rows', { ...(await this.session.shownFile()), ...shape }, order);
        // Another window may have had the file read anew: its rows can be read once it is indexed.
        await this.#exactLineCount();
        if (!isOvertaken()) this.filter = lines && { query: null, lines };
        return this.#tableReply(total);
      },
      () => this.#tableReply(this.session.lineCount().count),
    );
  }

  /** Shows the whole file again, in its own order: no sort, no filter of a column or of text. */
  resetTableView(): TableViewReply {
    this.tableView = UNTOUCHED;
    this.invalidateFilter();
    return { active: false, sorted: false, filtered: false };
  }

  /** The values of a column in the rows that the filters of the other columns keep. */
  async facetOfColumn({
    col,
    work,
    maxRows = MAX_TABLE_ROWS,
    ...shape
  }: TableRequest & { readonly col: number }): Promise<ColumnFacet> {
    const total = await this.#exactLineCount();
    if (total > maxRows) throw new Error(tooManyRows(total));
    return work('facet', { ...(await this.session.shownFile()), ...shape }, col, this.tableView);
  }

  /** Drops the rows, as their line numbers mean nothing any more, and whatever change of them is under way. */
  invalidateFilter(): void {
    this.#changes++;
    this.filter = null;
  }

  async #change<Reply>(
    work: (isOvertaken: () => boolean) => Promise<Reply>,
    outcome: () => Reply,
  ): Promise<Reply> {
    const change = ++this.#changes;
    const isOvertaken = () => change !== this.#changes;
    const done = work(isOvertaken);
    this.#lastChange = done;
    try {
      const reply = await done;
      if (!isOvertaken()) return reply;
    } catch (error) {
      if (!isOvertaken()) {
        // Another window has read the same file anew: its new index serves as well.
        if (error instanceof IndexClosedError && !this.session.closed) return this.#change(work, outcome);
        throw error;
      }
    }
    for (let last: unknown; last !== this.#lastChange; ) {
      last = this.#lastChange;
      await this.#lastChange.catch(() => {});
    }
    return outcome();
  }

  /** Cap and rows go by the real count: an estimate would cut off the last rows. */
  async #exactLineCount(): Promise<number> {
    return (await this.session.buildIndex()).lines;
  }

  #filterReply(): FilterReply {
    const matched = this.filter?.lines.length ?? 0;
    return { active: this.filter !== null, matched, total: this.session.index.lineCount, ms: 0 };
  }

  #tableReply(total: number): TableViewReply {
    const { sort, filters } = this.tableView;
    const state = { active: this.filter !== null, sorted: sort !== null, filtered: filters.size > 0, total };
    return this.filter ? { ...state, matched: this.filter.lines.length } : state;
  }
}

function tooManyRows(total: number): string {
  return `行数过多（${total}），暂不支持排序与筛选`;
}
