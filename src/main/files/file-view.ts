/**
 * How one window looks at one open line file: all its lines, those that match a filter, or the rows of a sorted and
 * filtered table. The page scrolls through view rows and need not know which of these it shows.
 *
 * Changes of the rows take effect in the order in which they were asked for. One that is overtaken ends early and
 * answers with what the later one has led to; until then, and when a change fails, the rows before it stay in force.
 */

import { isDeepStrictEqual } from 'node:util';
import { IndexClosedError } from '../../bigfile/line-index.ts';
import type { FilterReply, LineCountReply, LinesReply } from '../../bridge/families/lines.ts';
import type { TableViewReply } from '../../bridge/families/table.ts';
import { mayFail } from '../../core/app/faults.ts';
import type { Reading, Rows } from '../../core/app/reading.ts';
import { sentenceOf } from '../../core/app/system-errors.ts';
import { compileQuery, normalizeQuery, type QueryLike } from '../../core/text/query.ts';
import type { ColumnFacet } from '../../table/facet.ts';
import type { SortDirection } from '../../table/sort.ts';
import type { RowOrder, TableShape } from '../table/rows.ts';
import type { RunTableWork } from '../table/work.ts';
import { readRows, readWindow } from './line-window.ts';
import { type BigFileSession, linesToRead } from './session.ts';
import type { Hold } from './sessions.ts';

/** Replaced as a whole, so that no row is ever read by another's lines. */
interface InForce {
  readonly rows: Rows;
  /** Row i of the view is this original line. Those that match a query ascend. Null: row n is line n. */
  readonly lines: Uint32Array | null;
  /** Stays while a text filter shows other rows: the next sort or column filter goes on from it. */
  readonly order: RowOrder;
  readonly filtered: Filtered | null;
}

/** What a text filter has looked through: so many lines, as they were read then. */
interface Filtered {
  readonly reading: Reading;
  readonly lines: number;
}

export interface TableRequest extends TableShape {
  /** Reads the table's columns in a thread, and answers row numbers. */
  readonly work: RunTableWork;
  readonly maxRows?: number;
}

/** Lines of a file up to which its columns can be sorted, filtered and counted. */
const MAX_TABLE_ROWS = 200_000;

const UNTOUCHED: RowOrder = { sort: null, filters: new Map() };

let made = 0;

export class FileView {
  #inForce: InForce;
  /** What the table's order will be once the changes under way are done. */
  #wanted = UNTOUCHED;

  #changes = 0;
  #lastChange: Promise<unknown> = Promise.resolve();

  readonly #hold: Pick<Hold, 'session'>;

  constructor(hold: Pick<Hold, 'session'>) {
    this.#hold = hold;
    this.#inForce = this.#make(null, null, UNTOUCHED);
  }

  get session(): BigFileSession {
    return this.#hold.session;
  }

  get path(): string {
    return this.session.path;
  }

  /** What the window is served now. */
  get rows(): Rows {
    return this.#now.rows;
  }

  get hasOwnRows(): boolean {
    return this.#now.lines !== null;
  }

  /** Lines that are read otherwise, or have other cells, are other rows too, though each stands where it stood. */
  get #now(): InForce {
    const { reading } = this.session;
    const { rows } = this.#inForce;
    if (rows.reading !== reading) {
      this.#inForce = { ...this.#inForce, rows: { ...rows, id: ++made, reading } };
    }
    return this.#inForce;
  }

  #make(lines: Uint32Array | null, query: QueryLike | null, order: RowOrder): InForce {
    const ofTable = lines !== null && query === null;
    return {
      lines,
      order,
      filtered: null,
      rows: {
        id: ++made,
        reading: this.session.reading,
        query,
        sort: ofTable ? order.sort : null,
        filters: ofTable ? [...order.filters].map(([col, keep]) => ({ col, keep: [...keep] })) : [],
      },
    };
  }

  /** Waits until these rows can be read at once. */
  readable(start: number, count: number): Promise<void> {
    // Tables are sorted once their index is complete, so the last row is the last line wherever it matters.
    const rows = this.#now.lines?.subarray(start, start + linesToRead(count));
    return this.session.indexed(rows ? (rows.at(-1) ?? 0) : start);
  }

  async readLines(start: number, count: number): Promise<LinesReply> {
    const { index } = this.session;
    const wanted = linesToRead(count);
    if (!(start >= 0) || wanted === 0) return { lines: [], originalLineNumbers: [] };
    const rows = this.#now.lines?.subarray(start, start + wanted);
    const { lines, cut } = await (rows ? readRows(index, rows) : readWindow(index, start, wanted));
    const originalLineNumbers = lines.map((_, i) => (rows ? rows[i]! : start + i));
    // In the page every line is a text.
    return { lines: lines as readonly string[], originalLineNumbers, ...(cut && { cut }) };
  }

  lineCount(): LineCountReply {
    const { lines } = this.#now;
    const ofFile = this.session.lineCount();
    if (!lines) return ofFile;
    return { count: lines.length, exact: true, filtered: true, ...(ofFile.exact && { total: ofFile.count }) };
  }

  /** −1 outside the rows. */
  toOriginalLine(viewRow: number): number {
    const { lines } = this.#now;
    return lines ? (lines[viewRow] ?? -1) : viewRow;
  }

  /** The row of the line, or of the next one that matches the filter; in a table view 0 for a line it doesn't hold. */
  toFilteredIndex(originalLine: number): number {
    const { lines, rows } = this.#now;
    if (!lines) return originalLine;
    if (rows.query === null) return Math.max(0, lines.indexOf(originalLine));
    let [low, high] = [0, lines.length];
    while (low < high) {
      const middle = (low + high) >>> 1;
      if (lines[middle]! < originalLine) low = middle + 1;
      else high = middle;
    }
    return low;
  }

  /**
   * An empty query shows the whole file again; one that can't be used changes nothing. The same query once more adds what was
   * appended, to rows that stay the same ones.
   */
  async applyFilter(query: QueryLike): Promise<FilterReply> {
    const { session } = this;
    const { ok, empty, error } = compileQuery(query, session.encoding);
    if (empty) {
      this.#changes++;
      this.#showAll(this.#wanted);
      return this.#filterReply();
    }
    if (!ok) return { ...this.#filterReply(), total: 0, error: error ?? '' };
    return this.#change(
      async (isOvertaken) => {
        const { reading } = session;
        const known = this.#filteredBy(query);
        // The last line may have been half written.
        const from = Math.max(0, (known?.filtered.lines ?? 0) - 1);
        try {
          const found = await session.scanFilter(query, isOvertaken, from);
          const { totalLines: total, ms } = found;
          const lines = known ? withAppended(known.lines, from, found.lines) : found.lines;
          if (!isOvertaken()) {
            const rows = known ? this.#now : this.#make(lines, query, this.#wanted);
            this.#inForce = { ...rows, lines, filtered: { reading, lines: total } };
          }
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

  /** The rows in force, where this very query has chosen them among the lines of now. */
  #filteredBy(query: QueryLike): { readonly lines: Uint32Array; readonly filtered: Filtered } | null {
    const { rows, lines, filtered } = this.#now;
    if (!lines || filtered?.reading !== this.session.reading) return null;
    return isDeepStrictEqual(normalizeQuery(rows.query), normalizeQuery(query)) ? { lines, filtered } : null;
  }

  sortByColumn({
    col,
    dir,
    ...table
  }: TableRequest & { readonly col: number; readonly dir: SortDirection }): Promise<TableViewReply> {
    return this.#order({ ...this.#wanted, sort: dir === 'none' ? null : { col, dir } }, table);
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
    const filters = new Map(this.#wanted.filters);
    if (keep) filters.set(col, new Set(keep));
    else filters.delete(col);
    return this.#order({ ...this.#wanted, filters }, table);
  }

  /** Sort and filters at once, in place of those that were in force. */
  orderRows({
    sort,
    filters,
    ...table
  }: TableRequest & Pick<Rows, 'sort' | 'filters'>): Promise<TableViewReply> {
    return this.#order(
      { sort, filters: new Map(filters.map(({ col, keep }) => [col, new Set(keep)])) },
      table,
    );
  }

  /** The rows anew: filters first, then the sort. Header lines are never among them. */
  #order(
    order: RowOrder,
    { work, maxRows = MAX_TABLE_ROWS, ...shape }: TableRequest,
  ): Promise<TableViewReply> {
    this.#wanted = order;
    return this.#change(
      async (isOvertaken) => {
        const isWhole = order.sort === null && order.filters.size === 0;
        // First, since it takes up what was appended.
        const file = isWhole ? null : await this.session.shownFile();
        const total = await this.#exactLineCount();
        if (total > maxRows) return { error: tooManyRows(total), active: this.hasOwnRows };
        const lines = file && (await work('rows', { ...file, ...shape }, order));
        // Another window may have had the file read anew: its rows can be read once it is indexed.
        await this.#exactLineCount();
        if (!isOvertaken()) this.#inForce = this.#make(lines, null, order);
        return this.#tableReply(total);
      },
      () => this.#tableReply(this.session.lineCount().count),
    );
  }

  /** Shows the whole file again, in its own order: no sort, no filter of a column or of text. */
  resetTableView(): TableViewReply {
    this.showWhole();
    return { active: false, sorted: false, filtered: false };
  }

  /** The values of a column in the rows that the filters of the other columns keep. */
  async facetOfColumn({
    col,
    work,
    maxRows = MAX_TABLE_ROWS,
    ...shape
  }: TableRequest & { readonly col: number }): Promise<ColumnFacet> {
    const file = await this.session.shownFile();
    const total = await this.#exactLineCount();
    if (total > maxRows) throw new Error(tooManyRows(total));
    return work('facet', { ...file, ...shape }, col, this.#wanted);
  }

  /** All lines in the file's own order. Ends whatever change is under way: its line numbers may mean nothing any more. */
  showWhole(): void {
    this.#changes++;
    this.#wanted = UNTOUCHED;
    this.#showAll(UNTOUCHED);
  }

  /** Rows that are whole already stay the same ones. */
  #showAll(order: RowOrder): void {
    const now = this.#now;
    if (now.lines || now.order !== order) this.#inForce = this.#make(null, null, order);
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
      if (!isOvertaken()) {
        this.#wanted = this.#now.order;
        return reply;
      }
    } catch (error) {
      if (!isOvertaken()) {
        // Another window has read the same file anew: its new index serves as well.
        if (error instanceof IndexClosedError && !this.session.closed) return this.#change(work, outcome);
        this.#wanted = this.#now.order;
        throw error;
      }
    }
    for (let last: unknown; last !== this.#lastChange; ) {
      last = this.#lastChange;
      await this.#lastChange.catch(mayFail);
    }
    return outcome();
  }

  /** Cap and rows go by the real count: an estimate would cut off the last rows. */
  async #exactLineCount(): Promise<number> {
    return (await this.session.buildIndex()).lines;
  }

  #filterReply(): FilterReply {
    const matched = this.#now.lines?.length ?? 0;
    return { active: this.hasOwnRows, matched, total: this.session.index.lineCount, ms: 0 };
  }

  #tableReply(total: number): TableViewReply {
    const { lines, order } = this.#now;
    const { sort, filters } = order;
    const state = { active: lines !== null, sorted: sort !== null, filtered: filters.size > 0, total };
    return lines ? { ...state, matched: lines.length } : state;
  }
}

/** The known lines before `from`, and behind them the others. */
function withAppended(known: Uint32Array, from: number, others: Uint32Array): Uint32Array {
  const kept = known.at(-1)! >= from ? known.length - 1 : known.length;
  const lines = new Uint32Array(kept + others.length);
  lines.set(known.subarray(0, kept));
  lines.set(others, kept);
  return lines;
}

function tooManyRows(total: number): string {
  return `行数过多（${total}），暂不支持排序与筛选`;
}
