/**
 * The texts of the rows that the main process serves: a cache, and the reads that fill it. Lines at hand are answered at
 * once. Whoever had to wait gets null when the lines have changed since, or are no longer the ones that are served; `ask`
 * tells that for every question about them.
 */

import type { KoviReader } from '../../bridge/api.ts';
import type { FileOpenMeta } from '../../bridge/families/files.ts';
import type { InForce } from '../../bridge/families/in-force.ts';
import type { LinesReply } from '../../bridge/families/lines.ts';
import { mayFail } from '../../core/app/faults.ts';
import { nameOf, type Rows, type RowsName } from '../../core/app/reading.ts';
import { type NumberedView, setTotal } from './gutter-width.ts';
import type { FileLine, ScreenRow, ViewRow } from './numberings.ts';

/** The most lines of one request. */
const MAX_LINES_PER_READ = 2000;

const CACHE_LINES = 4000;

/** Lines of a megabyte each would fill the memory long before there are so many. */
const CACHE_CHARS = 64 * 1024 * 1024;

/** The most reads of one fill, should each reply bring only a line or two. */
const MAX_FILL_READS = 1001;

/** Set by a test on the page's global object, in place of the constants of the same meaning. */
interface Knobs {
  readonly __cacheLimit?: number;
  readonly __fillChunk?: number;
}

const knob = (name: keyof Knobs, normal: number): number => {
  const value = (globalThis as Knobs)[name];
  return typeof value === 'number' && value > 0 ? value : normal;
};

/** `firstLineCut`: the last of these lines is not whole. */
type FirstScreen = Pick<FileOpenMeta, 'firstLines' | 'firstLineCut'>;

/**
 * Line texts: at once when they are at hand, which puts them on the screen in the same frame, else later. Null: the
 * lines have changed while they were read, so whoever still wants them asks again.
 */
export type Lines = readonly string[] | Promise<readonly string[] | null>;

/** What the lines need of the view that shows them. */
export interface ServedView extends NumberedView {
  readonly api: Pick<KoviReader['bigfile'], 'readLines'>;
  readonly file: { readonly path: string | null };
  readonly rows: {
    readonly chosen: unknown;
    readonly formatted: unknown;
    lineOf(row: ScreenRow): FileLine | null;
  };
  readonly unsaved: { readonly pending: Pick<ReadonlyMap<FileLine, string>, 'get'> | null };
  readonly textsChanged: () => void;
  readonly refused: (rows: Rows) => void;
}

export class ServedLines {
  /** The lines in force for each text view: older ones are asked for nothing any more. */
  static readonly #newest = new WeakMap<ServedView, ServedLines>();

  readonly #view: ServedView;
  /** The texts as on disk, in the order in which they first came. */
  readonly #texts = new Map<ViewRow, string>();
  /** File lines of the rows read; rows of the first screen have no entry. */
  readonly #origins = new Map<ViewRow, FileLine>();
  #served: Rows | null;
  #areOld = false;
  /** Another one when a line says something else by now: reads under way are void. */
  #edition = {};
  readonly #normalLimit = knob('__cacheLimit', CACHE_LINES);
  #limit = this.#normalLimit;
  /** How many are at work with rows that they have read. */
  #users = 0;
  /** A row of the first screen that holds only the start of its line. */
  #cutRow: ViewRow | null = null;
  #completing: Promise<void> | null = null;
  /** What the list asked for last: never dropped, it may be on the screen. */
  #onScreen = { start: 0, end: 0 };

  /** From now on these are the rows in force. `served`: as the main process has told them; null for lines that come from elsewhere. */
  constructor(view: ServedView, served: Rows | null, first: FirstScreen | null = null) {
    this.#view = view;
    this.#served = served;
    ServedLines.#newest.set(view, this);
    const firstLines = first?.firstLines ?? [];
    firstLines.forEach((text, row) => {
      this.#texts.set(row, text);
    });
    if (first?.firstLineCut && firstLines.length > 0) this.#cutRow = firstLines.length - 1;
  }

  get served(): Rows | null {
    return this.#served;
  }

  get size(): number {
    return this.#texts.size;
  }

  /** Until other lines take their place the old texts stay, and no more are read; questions are about these rows. */
  follow(rows: Rows): boolean {
    if (!this.#served || rows.id <= this.#served.id) return false;
    this.#served = rows;
    this.#areOld = true;
    return true;
  }

  /** The texts at hand are those of rows that were in force before. */
  get areOld(): boolean {
    return this.#areOld;
  }

  /** Once others are, nothing is read of these any more, though their rows may still be on the screen. */
  get areInForce(): boolean {
    return ServedLines.#newest.get(this.#view) === this;
  }

  /** Asks about these rows; null when the answer is about others. Should those be in force, the page is told. */
  async ask<Reply extends InForce>(
    question: (path: string, shown: RowsName | undefined) => Promise<Reply>,
  ): Promise<Reply | null> {
    const served = this.#served;
    if (!this.areInForce) return null;
    const reply = await question(this.#view.file.path ?? '', served ? nameOf(served) : undefined);
    if (!this.areInForce || served !== this.#served) return null;
    if (!reply.rows || reply.rows.id === served?.id) return reply;
    this.#view.refused(reply.rows);
    return null;
  }

  // Reading

  fetch(start: ViewRow, count: number): Lines {
    const found = this.#from(start, count);
    return found.length === count ? found : this.#readMissing(start, count);
  }

  /** These rows are about to show: they stay at hand until others are. */
  keep(start: ViewRow, count: number): void {
    this.#onScreen = { start, end: start + count };
  }

  /** One read from the first missing line to the last; more where they are too many, or a reply was cut short by its size. */
  async #readMissing(start: ViewRow, count: number): Promise<string[] | null> {
    const missing = Array.from({ length: count }, (_, index) => start + index).filter((row) =>
      this.#lacks(row),
    );
    const last = missing.at(-1) ?? start;
    let at = missing[0] ?? start;
    while (at <= last) {
      const asked = Math.min(MAX_LINES_PER_READ, last - at + 1);
      const reply = await this.#read(at, asked);
      if (!reply) return null;
      const got = reply.lines.length;
      at += got;
      if (got === asked || (reply.cut && got > 0)) continue;
      this.#correctTotal(at);
      break;
    }
    const found = this.#from(start, count);
    this.#trim({ start, end: start + count });
    return found;
  }

  /** Null when the rows or their texts have become others meanwhile. */
  async #read(start: ViewRow, count: number): Promise<LinesReply | null> {
    if (this.#areOld) return null;
    const edition = this.#edition;
    const reply = await this.ask((path, shown) => this.#view.api.readLines(path, start, count, shown));
    if (!reply || this.#edition !== edition) return null;
    if (reply.error !== undefined) throw new Error(reply.error);
    reply.lines.forEach((text, index) => {
      const row = start + index;
      this.#texts.set(row, text);
      this.#origins.set(row, reply.originalLineNumbers[index] ?? row);
      if (row === this.#cutRow) this.#cutRow = null;
    });
    return reply;
  }

  #lacks(row: ViewRow): boolean {
    return !this.#texts.has(row) || row === this.#cutRow;
  }

  /** The lines from `start` on, up to the first that is not in the cache. */
  #from(start: ViewRow, count: number): string[] {
    const found: string[] = [];
    for (let row = start; row < start + count; row++) {
      const text = this.#texts.get(row);
      if (text === undefined) break;
      found.push(this.#withPending(row, text));
    }
    return found;
  }

  /** A read has met the file's end before the estimated one. Only a reader who is beyond it is moved. */
  #correctTotal(realTotal: number): void {
    const { count, list, rows } = this.#view;
    if (count.isExact || realTotal <= 0 || realTotal >= list.totalLines) return;
    if (!rows.chosen) count.correct(realTotal);
    setTotal(this.#view, realTotal);
  }

  /** Drops what came first, except what is on the screen or was just asked for. */
  #trim(wanted = this.#onScreen): void {
    if (this.#users > 0) return;
    const shown = this.#onScreen;
    const isNeeded = (row: ViewRow) =>
      (row >= wanted.start && row < wanted.end) || (row >= shown.start && row < shown.end);
    let surplus = this.#texts.size - this.#limit;
    let chars = 0;
    for (const text of this.#texts.values()) chars += text.length;
    for (const [row, text] of this.#texts) {
      if (surplus <= 0 && chars <= CACHE_CHARS) break;
      if (isNeeded(row)) continue;
      this.#texts.delete(row);
      this.#origins.delete(row);
      surplus--;
      chars -= text.length;
    }
  }

  /** Reads all rows of a selection and returns how many are new. The cache stays so large until `release`. */
  async fill(rows: readonly ViewRow[] = []): Promise<number> {
    const wanted = rows.filter((row) => this.#lacks(row));
    if (wanted.length === 0) return 0;
    this.#limit = Math.max(this.#limit, this.#texts.size + wanted.length + 64);
    const chunk = knob('__fillChunk', MAX_LINES_PER_READ);
    const last = wanted.reduce((highest, row) => Math.max(highest, row));
    let at = wanted.reduce((lowest, row) => Math.min(lowest, row));
    let filled = 0;
    for (let reads = 0; at <= last && reads < MAX_FILL_READS; reads++) {
      const before = this.#texts.size;
      const reply = await this.#read(at, Math.min(chunk, last - at + 1));
      if (!reply || reply.lines.length === 0) break;
      filled += this.#texts.size - before;
      at += reply.lines.length;
    }
    return filled;
  }

  /** No text is dropped before `work` is done, whoever releases the cache. */
  async keepDuring<Result>(work: () => Promise<Result>): Promise<Result> {
    this.#users++;
    try {
      return await work();
    } finally {
      this.#users--;
    }
  }

  release(): void {
    this.#limit = this.#normalLimit;
    this.#trim();
  }

  /** The open record may hold only the start of a very long line: reads the rest of it, which may take seconds. */
  async completeFirstLine(): Promise<void> {
    if (this.#cutRow === null || this.#view.rows.formatted) return;
    this.#completing ??= this.#complete(this.#cutRow).finally(() => {
      this.#completing = null;
    });
    await this.#completing;
  }

  async #complete(row: ViewRow): Promise<void> {
    const completed = await this.#readMissing(row, 1).catch(mayFail);
    if (!completed || this.#cutRow !== null) return;
    this.#view.textsChanged();
    await this.#view.list.render(true);
  }

  /** For a line that may say more by now: the next paint reads it again. False when it wasn't at hand. */
  forget(row: ViewRow): boolean {
    if (!this.#texts.delete(row)) return false;
    this.#origins.delete(row);
    this.#edition = {};
    this.#view.textsChanged();
    return true;
  }

  // Single lines

  /** What the screen shows of a row at hand, unsaved edits included; null when there is nothing whole to copy from. */
  textOf(row: ViewRow): string | null {
    const text = this.textOnDisk(row);
    return text === null ? null : this.#withPending(row, text);
  }

  /** The text of a row without unsaved edits: undoing one starts from it. */
  textOnDisk(row: ViewRow): string | null {
    return row === this.#cutRow ? null : (this.#texts.get(row) ?? null);
  }

  /** The first texts at hand, in the order in which they came. */
  firstTexts(count: number): string[] {
    return [...this.#texts.values()].slice(0, count);
  }

  /** Null for a row that was not read yet. */
  lineOf(row: ViewRow): FileLine | null {
    return this.#origins.get(row) ?? null;
  }

  /** −1 for a line that was not read yet. */
  rowOf(line: FileLine): ViewRow {
    for (const [row, origin] of this.#origins) if (origin === line) return row;
    return -1;
  }

  #withPending(row: ViewRow, text: string): string {
    const { pending } = this.#view.unsaved;
    if (!pending) return text;
    const line = this.#view.rows.lineOf(row as number);
    return (line === null ? undefined : pending.get(line)) ?? text;
  }
}
