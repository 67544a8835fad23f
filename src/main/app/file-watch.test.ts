import { appendFileSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import path from 'node:path';
import { expect, it, onTestFinished, vi } from 'vitest';
import { versionAt } from '../../bigfile/file-version.ts';
import type { PageId } from '../../bridge/transport.ts';
import { createFileWatch, POLL_INTERVAL_MS } from './file-watch.ts';

it('tells the windows of a file what other programs do to it, while any window watches', () => {
  vi.useFakeTimers();
  const folder = mkdtempSync(path.join(tmpdir(), 'kovi-watch-'));
  onTestFinished(() => {
    vi.useRealTimers();
    rmSync(folder, { recursive: true });
  });
  const file = path.join(folder, 'a.log');
  writeFileSync(file, 'one');
  const push = vi.fn();
  const watch = createFileWatch(push);
  const [one, two] = [1, 2] as PageId[] as [PageId, PageId];
  const news = () => {
    push.mockClear();
    vi.advanceTimersByTime(POLL_INTERVAL_MS);
    return push.mock.calls.map(([page, , { reason }]) => `${page} ${reason}`);
  };

  watch.watchFileFor(one, file);
  watch.watchFileFor(two, file);
  expect(vi.getTimerCount()).toBe(1);
  appendFileSync(file, 'two');
  expect([news(), news()]).toEqual([['1 changed', '2 changed'], []]);
  appendFileSync(file, 'by us');
  watch.rebaseWatch(file);
  expect(news()).toEqual([]);
  appendFileSync(file, 'three');
  watch.fileReadAgain(one, file, versionAt(file));
  expect(push.mock.lastCall).toEqual([two, 'file:changed', { path: file, reason: 'changed' }]);
  expect(news()).toEqual([]);
  watch.unwatchFileFor(one);
  rmSync(file);
  expect([news(), news()]).toEqual([['2 gone'], []]);
  writeFileSync(file, 'back');
  expect([news(), news()]).toEqual([['2 changed'], []]);
  watch.unwatchFileFor(two, file);
  expect(vi.getTimerCount()).toBe(0);
});
