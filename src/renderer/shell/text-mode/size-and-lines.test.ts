/*
 * Runs the index status behind a real `TextNews` and state store, on fake timers, and reads what
 * it reports from `counts`, `told` and the style of the bar. `open` puts a file into the state and
 * lets the status follow it; `progress` and `done` then push as the main process would. A file has
 * to be opened before its pushes, because `TextNews` drops news for any path but the open one.
 */
import { afterEach, beforeEach, describe, expect, it, vi } from 'vitest';
import type { KoviReader } from '../../../bridge/api.ts';
import type { Pushes } from '../../../bridge/catalogue.ts';
import type { LineCountReply } from '../../../bridge/families/lines.ts';
import type { Rows } from '../../../core/app/reading.ts';
import type { TextFile } from '../open-file.ts';
import { createStateStore } from '../state.ts';
import { TextNews } from './news.ts';
import { createIndexStatus } from './size-and-lines.ts';

beforeEach(() => void vi.useFakeTimers());
afterEach(() => void vi.useRealTimers());

const MIB = 1024 ** 2;

const rows = { id: 1 } as Rows;

/**
 * By default `whenLetGo` acts at once; a test that passes its own can hold the acts back and
 * release them later.
 */
function indexedPage(whenLetGo = (act: () => void) => act()) {
  const store = createStateStore();
  const listeners: Partial<{ [C in keyof Pushes]: (payload: Pushes[C]) => void }> = {};
  const style = { width: '', opacity: '' };
  const counts: number[] = [];
  const told: string[] = [];
  let closing = new AbortController();
  let answer: (reply: LineCountReply) => void = () => {};
  const status = createIndexStatus({
    elements: { 'text-index': { style } },
    koviReader: { bigfile: { lineCount: () => new Promise((resolve) => (answer = resolve)) } },
    whenLetGo,
    onExactCount: (count) => void counts.push(count),
    jsonRows: () => null,
    describeFile: (text) => void told.push(text),
    showStatus: () => {},
    keepStatus: () => {},
  });
  const koviReader = {
    on(channel: string, listener: object) {
      Object.assign(listeners, { [channel]: listener });
      return () => {};
    },
  } as KoviReader;
  new TextNews({ state: store.state, koviReader }, status.hears);
  return {
    style,
    counts,
    told,
    open(path: string, bytes = 3 * MIB) {
      // The signal of the file before is aborted first, so whatever still waits on it can tell
      // that its file is closed.
      closing.abort();
      closing = new AbortController();
      const file = { kind: 'text', path, meta: { bytes }, closed: closing.signal } as TextFile;
      store.change({ file });
      status.follow(file);
      // Keeps the resolver of this very request, since the next `open` replaces `answer`. It is
      // taken right after `follow`, which therefore has to ask for the count before it returns.
      const ask = answer;
      return (reply: LineCountReply) => ask(reply);
    },
    progress: (path: string, indexedBytes: number, totalBytes: number) =>
      listeners['bigfile:index-progress']!({ path, rows, indexedBytes, totalBytes, lines: 1 }),
    done: (path: string, lines: number, bytes = 3 * MIB) =>
      listeners['bigfile:index-done']!({ path, rows, lines, bytes, ms: 451.4, memoryBytes: 40_960 }),
  };
}

describe('the index of the open file', () => {
  it.each(['reply first', 'push first'])(
    'is counted once and quietly when it is quick: %s',
    async (order) => {
      const { open, done, counts, told, style } = indexedPage();
      const answer = open('/a');
      if (order === 'push first') done('/a', 1234);
      answer({ count: 1234, exact: true });
      await vi.advanceTimersByTimeAsync(0);
      // The same count arrives once more, after the reply and perhaps an earlier push, and must
      // not be reported again.
      done('/a', 1234);
      await vi.runAllTimersAsync();
      expect(counts).toEqual([1234]);
      expect(told).toEqual(['3.0 MB', '3.0 MB · 1,234 行']);
      expect(style.opacity).toBe('0');
    },
  );

  it('shows how far it is from 150 ms on', async () => {
    const { open, progress, done, told, style } = indexedPage();
    const answer = open('/a', 2048 * MIB);
    answer({ count: 9, exact: false });
    progress('/a', 1, 2048 * MIB);
    // One millisecond short of the limit the bar is still hidden, and the progress of one byte
    // never shows up as a percentage in `told`.
    await vi.advanceTimersByTimeAsync(149);
    expect(style.opacity).toBe('0');
    await vi.advanceTimersByTimeAsync(1);
    progress('/a', 1024 * MIB, 2048 * MIB);
    expect([style.opacity, style.width]).toEqual(['1', '50.0%']);
    done('/a', 20_000_000, 2048 * MIB);
    expect(style.opacity).toBe('0');
    expect(told).toEqual([
      '2.00 GB',
      '2.00 GB · 索引中…',
      '2.00 GB · 索引 50%',
      '2.00 GB · 20,000,000 行 · 索引 451ms / 40KB',
    ]);
  });

  it('counts the lines of the file, however few of them a filter shows', async () => {
    const { open, counts } = indexedPage();
    // The filter shows 252 lines, but the file has 900, and `total` is the number that counts.
    open('/a')({ count: 252, exact: true, filtered: true, total: 900 });
    await vi.advanceTimersByTimeAsync(0);
    expect(counts).toEqual([900]);
  });

  it('brings the last count of the open file once no text is marked any more', () => {
    const held: (() => void)[] = [];
    const { open, done, counts } = indexedPage((act) => void held.push(act));
    const letGo = () => held.splice(0).forEach((act) => void act());
    open('/a');
    // All three counts are held back, and only the last, 7, comes through when the acts run.
    for (const lines of [5, 6, 7]) done('/a', lines);
    expect(counts).toEqual([]);
    letGo();
    expect(counts).toEqual([7]);
    // This count is held while `/b` opens, so letting go afterwards must not bring it.
    done('/a', 8);
    open('/b');
    letGo();
    expect(counts).toEqual([7]);
  });

  it('takes nothing that was meant for the file before', async () => {
    const { open, done, counts, told } = indexedPage();
    const late = open('/a');
    await vi.advanceTimersByTimeAsync(100);
    open('/b');
    late({ count: 5, exact: true });
    done('/a', 5);
    // By now 200 ms have passed since `/a` opened but only 100 since `/b`, so a timer left over
    // from `/a` would have shown itself in `told`.
    await vi.advanceTimersByTimeAsync(100);
    expect(counts).toEqual([]);
    expect(told).toEqual(['3.0 MB', '3.0 MB']);
  });
});
