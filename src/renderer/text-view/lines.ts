/**
 * The texts behind the rows: a cache of the view's lines, and the reads that fill it. Whatever draws, copies or counts
 * lines asks here. Lines at hand are answered at once; whoever had to wait gets null when the lines have changed since,
 * which `ask` tells for the whole text view.
 */

import type { FileOpenMeta } from '../../bridge/families/files.ts';
import type { InForce } from '../../bridge/families/in-force.ts';
import type { LinesReply } from '../../bridge/families/lines.ts';
import { nameOf, type Rows, type RowsName } from '../../core/app/reading.ts';
import { gutterDigits } from '../../core/text/gutter.ts';
import type { Lines, TextSurface } from './seams.ts';
import type { FileLine, ScreenRow, ViewRow } from './state.ts';
import type { LineStore } from './stores.ts';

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

export function createLineStore(): LineStore {
  return {
    texts: new Map(),
    origins: new Map(),
    limit: CACHE_LINES,
    normalLimit: CACHE_LINES,
    source: { rows: null },
    cutRow: null,
    asked: { start: 0, end: 0 },
  };
}

/** Another file, and its first screen; `firstLineCut`: the last of its lines is not whole. */
export function seedLines(
  view: TextSurface,
  {
    firstLines,
    firstLineCut: cut,
    rows = null,
  }: Pick<FileOpenMeta, 'firstLines' | 'firstLineCut'> & { readonly rows?: Rows | null },
): void {
  const { lines } = view;
  clearLines(view, rows);
  lines.normalLimit = lines.limit = knob('__cacheLimit', CACHE_LINES);
  firstLines.forEach((text, row) => {
    lines.texts.set(row, text);
  });
  lines.cutRow = cut && firstLines.length > 0 ? firstLines.length - 1 : null;
}

/** For every change of what a row number means, and of the text behind it. `rows`: those in force from now on. */
export function clearLines(view: TextSurface, rows: Rows | null = view.lines.source.rows): void {
  const { lines, state } = view;
  lines.texts.clear();
  lines.origins.clear();
  lines.cutRow = null;
  lines.source = { rows };
  state.textVersion++;
}

/** Until the texts are read anew the old ones stay; what is asked from now on is asked of these rows. */
export function followRows({ lines }: TextSurface, rows: Rows): void {
  if (lines.source.rows && rows.id > lines.source.rows.id) lines.source = { rows };
}

/**
 * Asks about the rows that are shown, and is the one place that tells whether an answer still fits them: null when it
 * doesn't. Should the main process have other rows in force, the page is told.
 */
export async function ask<Reply extends InForce>(
  view: TextSurface,
  question: (path: string, shown: RowsName | undefined) => Promise<Reply>,
): Promise<Reply | null> {
  const { rows } = view.lines.source;
  const reply = await question(view.state.path ?? '', rows ? nameOf(rows) : undefined);
  if (view.lines.source.rows !== rows) return null;
  if (!reply.rows || reply.rows.id === rows?.id) return reply;
  view.refused(reply.rows);
  return null;
}

// Reading

/** The one source of everything that draws lines. Never async: an answer at hand must show in this very frame. */
export function fetchLines(view: TextSurface, start: number, count: number): Lines {
  const { structure } = view.parts;
  if (structure) return structure.fetch(start, count);
  return linesAtHand(view, start, count) ?? readMissing(view, start, count);
}

/** As `fetchLines`, for the list: what it asks for stays in the cache. */
export function fetchForScreen(view: TextSurface, start: number, count: number): Lines {
  view.lines.asked = { start, end: start + count };
  return fetchLines(view, start, count);
}

function linesAtHand(view: TextSurface, start: ViewRow, count: number): string[] | null {
  const found: string[] = [];
  for (let row = start; row < start + count; row++) {
    const text = view.lines.texts.get(row);
    if (text === undefined) return null;
    found.push(withPending(view, row, text));
  }
  return found;
}

/** One read from the first missing line to the last; more where they are too many, or a reply was cut short by its size. */
async function readMissing(view: TextSurface, start: ViewRow, count: number): Promise<string[] | null> {
  const { lines } = view;
  const missing = Array.from({ length: count }, (_, index) => start + index).filter(
    (row) => !lines.texts.has(row) || row === lines.cutRow,
  );
  const last = missing.at(-1) ?? start;
  let at = missing[0] ?? start;
  while (at <= last) {
    const asked = Math.min(MAX_LINES_PER_READ, last - at + 1);
    const reply = await readSome(view, at, asked);
    if (!reply) return null;
    if (reply.error !== undefined) throw new Error(reply.error);
    const got = reply.lines.length;
    store(view, at, reply);
    at += got;
    if (got === asked || (reply.cut && got > 0)) continue;
    correctTotal(view, at);
    break;
  }
  const found = linesFrom(view, start, count);
  trimCache(view, { start, end: start + count });
  return found;
}

/** For the cache, where a row may also have got another number meanwhile. */
async function readSome(view: TextSurface, start: ViewRow, count: number): Promise<LinesReply | null> {
  const { source } = view.lines;
  const reply = await ask(view, (path, shown) => view.api.readLines(path, start, count, shown));
  return view.lines.source === source ? reply : null;
}

/** The lines from `start` on, up to the first that is not in the cache. */
function linesFrom(view: TextSurface, start: ViewRow, count: number): string[] {
  const found: string[] = [];
  for (let row = start; row < start + count; row++) {
    const text = view.lines.texts.get(row);
    if (text === undefined) break;
    found.push(withPending(view, row, text));
  }
  return found;
}

function store(view: TextSurface, from: ViewRow, reply: LinesReply): void {
  const { lines } = view;
  reply.lines.forEach((text, index) => {
    const row = from + index;
    lines.texts.set(row, text);
    lines.origins.set(row, reply.originalLineNumbers[index] ?? row);
    if (row === lines.cutRow) lines.cutRow = null;
  });
}

/** A read has met the file's end before the estimated one. Only a reader who is beyond it is moved. */
function correctTotal(view: TextSurface, realTotal: number): void {
  const { state, list } = view;
  if (state.exactLines || realTotal <= 0 || realTotal >= list.totalLines) return;
  if (!state.filterActive) state.sourceLines = realTotal;
  setTotal(view, realTotal);
}

/** Sets the width of the line numbers first, so that the paint that follows is laid out only once. */
export function setTotal(view: TextSurface, total: number, keepPosition = true): void {
  syncGutterWidth(view, total);
  view.list.setTotalLines(total, { keepPosition });
}

export function syncGutterWidth({ host, list, state }: TextSurface, viewTotal = list.totalLines): void {
  const { sourceLines, filterActive } = state;
  const digits = String(gutterDigits({ totalLines: viewTotal, sourceLines, filtered: filterActive }));
  if (host.style.getPropertyValue('--gutter-digits') !== digits) {
    host.style.setProperty('--gutter-digits', digits);
  }
}

/** Drops what came first, except what is on the screen or was just asked for. */
function trimCache({ lines }: TextSurface, wanted = lines.asked): void {
  const isNeeded = (row: ViewRow) =>
    (row >= wanted.start && row < wanted.end) || (row >= lines.asked.start && row < lines.asked.end);
  let surplus = lines.texts.size - lines.limit;
  let chars = 0;
  for (const text of lines.texts.values()) chars += text.length;
  for (const [row, text] of lines.texts) {
    if (surplus <= 0 && chars <= CACHE_CHARS) break;
    if (isNeeded(row)) continue;
    lines.texts.delete(row);
    lines.origins.delete(row);
    surplus--;
    chars -= text.length;
  }
}

/** Reads all rows of a selection and returns how many are new. The cache stays so large until `releaseCache`. */
export async function fillCache(view: TextSurface, rows: readonly ViewRow[] = []): Promise<number> {
  const { lines } = view;
  const wanted = rows.filter((row) => !lines.texts.has(row) || row === lines.cutRow);
  if (wanted.length === 0) return 0;
  lines.limit = Math.max(lines.limit, lines.texts.size + wanted.length + 64);
  const chunk = knob('__fillChunk', MAX_LINES_PER_READ);
  const last = wanted.reduce((highest, row) => Math.max(highest, row));
  let at = wanted.reduce((lowest, row) => Math.min(lowest, row));
  let filled = 0;
  for (let reads = 0; at <= last && reads < MAX_FILL_READS; reads++) {
    const reply = await readSome(view, at, Math.min(chunk, last - at + 1));
    if (!reply) break;
    if (reply.error !== undefined) throw new Error(reply.error);
    if (reply.lines.length === 0) break;
    const before = lines.texts.size;
    store(view, at, reply);
    filled += lines.texts.size - before;
    at += reply.lines.length;
  }
  return filled;
}

export function releaseCache(view: TextSurface): void {
  view.lines.limit = view.lines.normalLimit;
  trimCache(view);
}

/** The open record may hold only the start of a very long line: reads the rest of it. */
export async function completeFirstLine(view: TextSurface): Promise<void> {
  const { cutRow } = view.lines;
  if (cutRow === null || view.parts.structure) return;
  const completed = await readMissing(view, cutRow, 1).catch(() => null);
  if (!completed || view.lines.cutRow !== null) return;
  view.state.textVersion++;
  await view.list.render(true);
}

/** For the last line of a file that has grown: it may have been completed, so the next paint reads it again. */
export function forgetLine({ lines, state }: TextSurface, row: ViewRow): void {
  if (!lines.texts.delete(row)) return;
  lines.origins.delete(row);
  lines.source = { ...lines.source };
  state.textVersion++;
}

// Single lines

/** What the screen shows of a row at hand, unsaved edits included; null when there is nothing whole to copy from. */
export function lineTextOf(view: TextSurface, row: ViewRow): string | null {
  const text = originalTextOf(view, row);
  return text === null ? null : withPending(view, row, text);
}

/** The text on disk, without unsaved edits: undoing one starts from it. */
export function originalTextOf({ lines }: TextSurface, row: ViewRow): string | null {
  return row === lines.cutRow ? null : (lines.texts.get(row) ?? null);
}

function withPending(view: TextSurface, row: ViewRow, text: string): string {
  const { pending } = view.state;
  if (!pending) return text;
  const line = viewRowToFileLine(view, row);
  return (line === null ? undefined : pending.get(line)) ?? text;
}

/** Null when it isn't known: a guess would save positions and edits to another line. */
export function originalLineOf(view: TextSurface, row: ScreenRow): FileLine | null {
  const { structure } = view.parts;
  return structure ? structure.fileLineOf(row) : viewRowToFileLine(view, row as number);
}

function viewRowToFileLine({ lines, state }: TextSurface, row: ViewRow): FileLine | null {
  return lines.origins.get(row) ?? (state.filterActive ? null : (row as number));
}

/** −1 when a filter hides the line, or hasn't shown it yet. */
export function viewLineOf(view: TextSurface, line: FileLine): ScreenRow {
  const { parts, state, lines } = view;
  if (parts.structure) return parts.structure.rowOf(line);
  if (!state.filterActive) return line as number;
  for (const [row, origin] of lines.origins) if (origin === line) return row as number;
  return -1;
}
