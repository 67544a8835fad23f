/** Reads rows of the file for JSON, which needs more of them than the screen, and their exact number. */

import type { SourceRow } from '../../../core/json/lint.ts';
import { piecesOf } from '../../json/worker-messages.ts';
import type { Turn } from '../newest-only.ts';
import type { TextSurface } from '../seams.ts';
import type { TextView } from '../text-view.ts';
import { REASON, Refusal } from './refusal.ts';

/** The most lines of one request. */
const MAX_LINES_PER_READ = 2000;

/** How long a person waits for the index of a large file before being told so, and how often it is asked for. */
const INDEX_WAIT_MS = 5000;
const FIRST_POLL_MS = 40;
const LONGEST_POLL_MS = 400;

const WORK_MS = 10;

type Check = Turn['check'];

const pause = (ms = 0) => new Promise((resolve) => setTimeout(resolve, ms));

/** For long work on the page's thread: to be asked often, it lets the page answer input every few milliseconds. */
export function createBreath(): () => Promise<unknown> | null {
  let last = performance.now();
  return () => {
    if (performance.now() - last < WORK_MS) return null;
    return pause().then(() => (last = performance.now()));
  };
}

/** The whole file, should the text view hold all its rows: a single one may have taken seconds to read. */
export function rowsAtHand(view: TextSurface, total: number): SourceRow[] | null {
  const rows: SourceRow[] = [];
  for (let line = 0; line < total; line++) {
    const text = view.rows.lines.textOnDisk(line);
    if (text === null) return null;
    rows.push({ line, text });
  }
  return rows;
}

/** One request: fewer rows than wanted come back when they are long or the file ends. */
export async function readSomeRows(
  view: TextSurface,
  from: number,
  wanted: number,
  check: Check,
): Promise<SourceRow[]> {
  const count = Math.min(MAX_LINES_PER_READ, wanted);
  const reply = await view.rows.lines.ask((path, shown) => view.api.readLines(path, from, count, shown));
  check();
  if (!reply) throw new Refusal(REASON.otherLines);
  if (reply.error !== undefined) throw new Refusal(reply.error);
  return reply.lines.map((text, i) => ({ line: reply.originalLineNumbers[i] ?? from + i, text }));
}

/** The rows before `end`; fewer when the file has become shorter. */
export async function readRows(
  view: TextSurface,
  start: number,
  end: number,
  check: Check,
): Promise<SourceRow[]> {
  const rows: SourceRow[] = [];
  while (start + rows.length < end) {
    const from = start + rows.length;
    const some = await readSomeRows(view, from, end - from, check);
    if (some.length === 0) break;
    for (const row of some) rows.push(row);
  }
  return rows;
}

/** All rows, some of which may be at hand; a text with a part missing is refused. */
export async function readAllRows(
  view: TextSurface,
  total: number,
  check: Check,
  first: readonly SourceRow[] = [],
): Promise<readonly SourceRow[]> {
  const rows = [...first, ...(await readRows(view, first.length, total, check))];
  if (rows.length < total) throw new Refusal(REASON.shortRead(rows.length, total));
  return rows;
}

/** Null while the index is being built. */
async function askRowCount(view: TextView, check: Check): Promise<number | null> {
  const { api, count, rows } = view.surface;
  if (count.isExact) return count.lines;
  const reply = await rows.lines.ask(api.lineCount);
  check();
  if (!reply || reply.error !== undefined || !reply.exact) return null;
  view.setExactLineCount(reply.count);
  return reply.count;
}

export async function exactRowCount(view: TextView, check: Check, waitMs = 0): Promise<number> {
  const deadline = performance.now() + waitMs;
  for (let delay = FIRST_POLL_MS; ; delay = Math.min(2 * delay, LONGEST_POLL_MS)) {
    const count = await askRowCount(view, check);
    if (count !== null) return count;
    if (performance.now() >= deadline) throw new Refusal(REASON.indexing);
    await pause(delay);
    check();
  }
}

/** For who has just asked for a view, and would rather wait a moment than ask again. */
export const awaitRowCount = (view: TextView, check: Check) => exactRowCount(view, check, INDEX_WAIT_MS);

/** Does work on many rows in pieces of a few milliseconds; between two of them the page answers input. */
export async function inPieces<Result>(
  rows: readonly SourceRow[],
  check: Check,
  work: (piece: readonly SourceRow[]) => Result,
): Promise<Result[]> {
  const results: Result[] = [];
  for (const [from, to] of piecesOf(rows.length, (i) => rows[i]!.text.length)) {
    if (from > 0) {
      await pause();
      check();
    }
    results.push(work(rows.slice(from, to)));
  }
  return results;
}
