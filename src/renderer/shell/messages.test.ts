/*
 * Drives PageMessages with a real state store and plain objects in place of page elements, so a
 * sentence takes the same path from owner to place as in the window. State changes decide whether
 * the line or the band is written, and fake timers let the passing seconds go by at once. The
 * tests read both places together as the pair line, band, which also shows that the other place
 * stayed empty.
 */
import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import { PageMessages } from './messages.ts';
import type { OpenFile, Over } from './open-file.ts';
import { createStateStore } from './state.ts';

beforeEach(() => void vi.useFakeTimers());
afterEach(() => void vi.useRealTimers());

const text = { kind: 'text' } as OpenFile;
const book = { kind: 'book' } as OpenFile;
/**
 * Serves both as what lies over the file and as the owner of a sentence. It has paths but no
 * `say`, so a sentence without a place of its own is dropped while it is open.
 */
const comparison = { paths: ['/a', '/b'] } as unknown as Over;

function page() {
  const place = () => ({
    ...{ textContent: '', title: '', scrollHeight: 1, clientHeight: 1 },
    classList: { toggle: () => true },
    press: () => {},
    addEventListener(name: string, listener: () => void) {
      // Keeps the click listener in place of `press`, so that a test clicks by calling it; the
      // pointer listener is ignored.
      if (name === 'click') this.press = listener;
    },
  });
  const heard = { replaceChildren: () => {} };
  const places = { line: place(), band: place(), heard };
  const store = createStateStore();
  const messages = new PageMessages(store, places as never);
  return { ...store, messages, ...places, seen: () => [places.line.textContent, places.band.textContent] };
}

it('gives the place back to the file after some seconds, and keeps a failure until the next sentence', () => {
  const { messages, change, seen } = page();
  change({ file: text });
  messages.describeFile('3.0 MB');
  messages.showStatus('已回到原文');
  messages.describeFile('3.0 MB · 9 行');
  expect(seen()).toEqual(['已回到原文', '']);
  vi.advanceTimersByTime(10_000);
  expect(seen()).toEqual(['3.0 MB · 9 行', '']);
  messages.keepStatus('索引失败');
  vi.advanceTimersByTime(60_000);
  expect(seen()).toEqual(['索引失败', '']);
});

it('lets nobody take back what another one has said', () => {
  const { messages, change, seen } = page();
  change({ file: text });
  // Owners are compared by identity, so two empty objects are two owners.
  const [sum, filter] = [{}, {}];
  messages.say(sum, '3 格');
  messages.say(filter, '过滤中…');
  messages.say(sum, '');
  expect(seen()).toEqual(['过滤中…', '']);
  messages.say(filter, '');
  expect(seen()).toEqual(['', '']);
});

it('lets what was said of a file go with it, and leaves the band to a comparison', () => {
  const { messages, change, seen } = page();
  messages.showStatus('请先打开一个文件');
  expect(seen()).toEqual(['', '请先打开一个文件']);
  messages.describeFile('书较大，翻页略慢');
  change({ file: book });
  expect(seen()).toEqual(['', '书较大，翻页略慢']);
  change({ over: comparison });
  messages.say(comparison, '正在对比…', { at: 'band' });
  messages.showStatus('字号：大');
  // The file beneath is read again.
  change({ file: { ...book } as OpenFile });
  expect(seen()).toEqual(['', '正在对比…']);
  change({ over: null });
  messages.say(comparison, '');
  expect(seen()).toEqual(['', '书较大，翻页略慢']);
});

it('does what a sentence offers for as long as nobody else has the word', () => {
  const { messages, change, line } = page();
  change({ file: text });
  const act = vi.fn();
  // The line lets its sentence go after 6000 ms, but the offer outlives it: the first press at 10
  // seconds still acts, and the second finds another owner's sentence there.
  messages.say({}, '3 个表', { passes: true, action: { title: '导出', act } });
  vi.advanceTimersByTime(10_000);
  line.press();
  messages.showStatus('已保存');
  line.press();
  expect(act).toHaveBeenCalledTimes(1);
});
