// The line channels of a main process over a generated file, with the delays of the real ones.
import type { FileOpenMeta } from '../../src/bridge/families/files.ts';
import type { Rows } from '../../src/core/app/reading.ts';
import type { LineApi } from '../../src/renderer/text-view/seams.ts';
import type { GeneratedFile } from './files.ts';

export interface Delays {
  /** Milliseconds a reply takes; tests make them long and out of order. */
  next: () => number;
}

export interface TestApi extends LineApi {
  /** Every read as [start, count]. */
  readonly reads: [start: number, count: number][];
  /** The next read is refused. */
  failNext: boolean;
  /** The most lines of one reply. */
  replyLines: number;
}

export function lineApi(open: () => GeneratedFile, delays: Delays): TestApi {
  // Ascending numbers of the lines the filter kept, or null without a filter. They belong to this
  // api and not to the file, so they stay when `open` begins to return another one.
  let matches: readonly number[] | null = null;
  // The reply is computed when the delay is over, not at the call, so it shows the file and the
  // filter of that later moment.
  const after = <Reply>(reply: () => Reply): Promise<Reply> => {
    const ms = delays.next();
    return new Promise((resolve) => {
      if (ms >= 4) setTimeout(() => resolve(reply()), ms);
      // A timer can't wait for less than some milliseconds; a message comes after a real fraction of one.
      else {
        const start = performance.now();
        const { port1, port2 } = new MessageChannel();
        // Each message that comes too early posts the next one, so the two ports keep each other
        // going until `ms` have passed.
        port1.onmessage = () => (performance.now() - start < ms ? port2.postMessage(0) : resolve(reply()));
        port2.postMessage(0);
      }
    });
  };
  const count = () => matches?.length ?? open().lines;
  return {
    reads: [],
    failNext: false,
    replyLines: 2000,
    readLines(_path, start, wanted) {
      this.reads.push([start, wanted]);
      // Taken at the call: with replies out of order, the refused read is still the one asked for
      // next.
      const { failNext, replyLines } = this;
      this.failNext = false;
      return after(() => {
        if (failNext) return { lines: [], originalLineNumbers: [], error: '读取失败' };
        const { lineAt } = open();
        // Of 60,000 lines, 50 wanted from 59,990 give 10; a start behind the end gives none
        // instead of a negative length.
        const length = Math.max(0, Math.min(wanted, replyLines, count() - start));
        const numbers = Array.from({ length }, (_, i) => matches?.[start + i] ?? start + i);
        // A reply is cut when `replyLines` shortened it, not when the rows ran out: 3000 wanted
        // from 0 give 2000 and `cut`, the 10 last lines come without it.
        const cut = length < wanted && start + length < count() ? ({ cut: true } as const) : {};
        return { lines: numbers.map(lineAt), originalLineNumbers: numbers, ...cut };
      });
    },
    lineCount: () => after(() => ({ count: count(), exact: true, filtered: matches !== null })),
    search: () => after(() => ({ hits: [], truncated: false })),
    filter: (_path, query) =>
      after(() => {
        const text = typeof query === 'string' ? query : query.text;
        const { lines, lineAt } = open();
        matches = text
          ? Array.from({ length: lines }, (_, line) => line).filter((line) => lineAt(line).includes(text))
          : null;
        return { active: matches !== null, matched: matches?.length ?? 0, total: lines };
      }),
    toFilteredIndex: (_path, line) =>
      after(() => {
        const index = matches?.findIndex((match) => match >= line) ?? line;
        return { filteredIndex: index < 0 ? count() : index };
      }),
  };
}

const ALL_LINES: Rows = {
  id: 1,
  reading: { id: 1, encoding: 'utf8', lines: 1 },
  query: null,
  sort: null,
  filters: [],
};

const FIRST_SCREEN_CHARS = 32_768;

export function openRecord(file: GeneratedFile, estimatedLines = file.lines): FileOpenMeta {
  const firstLines: string[] = [];
  let chars = 0;
  while (firstLines.length < Math.min(400, file.lines) && chars < FIRST_SCREEN_CHARS) {
    const line = file.lineAt(firstLines.length);
    chars += line.length;
    firstLines.push(line);
  }
  const tooLong = chars > FIRST_SCREEN_CHARS;
  // The line that crossed the limit is dropped whole, unless it is the first: then its beginning
  // stays, so that there is something to show.
  if (tooLong && firstLines.length > 1) firstLines.pop();
  const firstLineCut = tooLong && firstLines.length === 1;
  if (firstLineCut) firstLines[0] = firstLines[0]!.slice(0, FIRST_SCREEN_CHARS);
  return {
    ok: true,
    path: file.path,
    name: file.path.slice(1),
    bytes: file.lines * 80,
    firstLines,
    firstLineCut,
    estimatedLines,
    exact: false,
    rows: ALL_LINES,
  } as unknown as FileOpenMeta;
}
