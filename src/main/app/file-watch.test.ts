/*
 * Checks the file watch with real files in a temporary folder and fake timers, so that a poll
 * comes only when a test moves the clock by one interval. The watch gets a push that records its
 * calls and a look that notes which file it is asked about; for files listed as slow, the look
 * holds its answer back until the test sends it. The tests then compare which files a poll looks
 * at and which windows hear of a change.
 */
import { appendFileSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import path from 'node:path';
import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import { versionAt } from '../../bigfile/file-version.ts';
import type { PageId } from '../../bridge/transport.ts';
import { createFileWatch, POLL_INTERVAL_MS } from './file-watch.ts';

let folder: string;
beforeEach(() => {
  // Has to come before a watch is created, or its interval would run on the real clock.
  vi.useFakeTimers();
  folder = mkdtempSync(path.join(tmpdir(), 'kovi-watch-'));
});
afterEach(() => {
  vi.useRealTimers();
  rmSync(folder, { recursive: true });
});

/**
 * The watch uses a page only as a key, so plain numbers will do.
 */
const [one, two, three] = [1, 2, 3] as PageId[] as [PageId, PageId, PageId];

function fileCalled(name: string): string {
  const file = path.join(folder, name);
  writeFileSync(file, 'one');
  return file;
}

/**
 * Gives the slow files one device of their own. The watch queues looks by the device of the known
 * version, so these files wait for each other and not for the quick one.
 */
const onSlowDisk = (file: string) => ({ ...versionAt(file)!, device: 0n });

/** `slow`: answers about these files come only when they are sent. */
function watchWith(slow: readonly string[] = []) {
  const push = vi.fn();
  const looks: string[] = [];
  const late: (() => void)[] = [];
  const watch = createFileWatch(push, undefined, async (file) => {
    looks.push(path.basename(file));
    if (!slow.includes(file)) return versionAt(file);
    // Taken before the wait: the late answer tells how the file was when the look began, not when
    // the answer arrives.
    const version = onSlowDisk(file);
    await new Promise<void>((answer) => late.push(answer));
    return version;
  });
  return {
    watch,
    push,
    /** Which files the next poll looks at. */
    async looks() {
      // Forgets earlier looks, so that the result holds only those begun during this one interval.
      looks.length = 0;
      await vi.advanceTimersByTimeAsync(POLL_INTERVAL_MS);
      return looks.toSorted();
    },
    async news() {
      push.mockClear();
      await vi.advanceTimersByTimeAsync(POLL_INTERVAL_MS);
      return push.mock.calls.map(([page, , { reason }]) => `${page} ${reason}`);
    },
    async answerLate() {
      // Emptying the list first means that no answer is sent twice; a look that begins afterwards
      // waits for the next call.
      for (const answer of late.splice(0)) answer();
      await vi.advanceTimersByTimeAsync(0);
    },
  };
}

it('tells the windows of a file what other programs do to it, while any window watches', async () => {
  const { watch, push, news } = watchWith();
  const file = fileCalled('a.log');
  watch.watchFileFor(one, file);
  watch.watchFileFor(two, file);
  // Two windows share one timer.
  expect(vi.getTimerCount()).toBe(1);
  appendFileSync(file, 'two');
  // The second poll is silent because the first one has already made the new version the known
  // one.
  expect([await news(), await news()]).toEqual([['1 changed', '2 changed'], []]);
  appendFileSync(file, 'by us');
  watch.rebaseWatch(file);
  expect(await news()).toEqual([]);
  appendFileSync(file, 'three');
  // The window that read the file again knows the change, so only the other one is told. The next
  // poll finds nothing new.
  watch.fileReadAgain(one, file, versionAt(file));
  expect(push.mock.lastCall).toEqual([two, 'file:changed', { path: file, reason: 'changed' }]);
  expect(await news()).toEqual([]);
  watch.unwatchFileFor(one);
  rmSync(file);
  expect([await news(), await news()]).toEqual([['2 gone'], []]);
  writeFileSync(file, 'back');
  expect([await news(), await news()]).toEqual([['2 changed'], []]);
  watch.unwatchFileFor(two, file);
  expect(vi.getTimerCount()).toBe(0);
});

it('looks at the file that a window shows, and at the one on its way to it', async () => {
  const { watch, looks } = watchWith();
  const [a, b, c] = ['a', 'b', 'c'].map(fileCalled) as [string, string, string];
  watch.watchFileFor(one, a);
  watch.fileShown(one, a);
  watch.watchFileFor(one, b);
  expect(await looks()).toEqual(['a', 'b']);
  // Chosen before the other one was there.
  watch.watchFileFor(one, c);
  expect(await looks()).toEqual(['a', 'c']);
  watch.fileShown(one, c);
  expect(await looks()).toEqual(['c']);
  watch.watchFileFor(two, a);
  expect(await looks()).toEqual(['a', 'c']);
});

it('waits for no slow disk, and drops an answer that a save or a reload has overtaken', async () => {
  const [slow, beside, quick] = ['slow', 'beside', 'quick'].map(fileCalled) as [string, string, string];
  const { watch, push, looks, news, answerLate } = watchWith([slow, beside]);
  watch.watchFileFor(one, slow, onSlowDisk(slow));
  watch.watchFileFor(three, beside, onSlowDisk(beside));
  watch.watchFileFor(two, quick);
  appendFileSync(slow, 'by another program');
  // The file beside the slow one is missing here: it waits for its turn on the same disk.
  expect(await looks()).toEqual(['quick', 'slow']);
  appendFileSync(quick, 'two');
  expect(await news()).toEqual(['2 changed']);
  // Both slow files still await an answer, so a poll skips them and they don't pile up.
  expect(await looks()).toEqual(['quick']);

  appendFileSync(slow, 'by us');
  // Replaces the known version while the look is under way; the answer no longer belongs to it and
  // is dropped.
  watch.rebaseWatch(slow, onSlowDisk(slow));
  push.mockClear();
  await answerLate();
  expect(push).not.toHaveBeenCalled();
  // Only then it is asked about its next file.
  expect(await looks()).toEqual(['quick']);
  await answerLate();
  expect(push).not.toHaveBeenCalled();
});
