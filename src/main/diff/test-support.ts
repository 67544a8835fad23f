/** Comparisons behind the page's own object, worked on in this very thread. */

import { expect, vi } from 'vitest';
import type { DiffErrorEvent, DiffOptions, DiffSummary } from '../../bridge/families/diff.ts';
import { type TestFiles, testFiles } from '../files/test-support.ts';
import { createWorkspaces } from '../project/workspaces.ts';
import { registerDiffChannels } from './channels.ts';
import { createComparisons } from './comparisons.ts';
import { compare } from './work/compare.ts';

/**
 * Wires the real comparisons and their channels to the files of a test, with the work done in this
 * thread instead of a worker. A test opens a pair through a window, waits until the end of the
 * comparison is pushed to that window's page, and then reads the rows. The list of pushes is
 * shared by the windows, and each wait takes one end out of it.
 */
export function testDiffs() {
  const files = testFiles();
  const startDiff = vi.fn<Parameters<typeof createComparisons>[0]['startDiff']>((job) => ({
    result: compare(job, () => {}),
    // Nothing can be stopped here: the result still settles after an end, which that of a real
    // thread doesn't.
    end() {},
  }));
  const comparisons = createComparisons({
    handlers: files.ctx.handlers,
    logError: () => {},
    isPageAlive: files.ctx.isPageAlive,
    registry: files.files.registry,
    startDiff,
    workspaces: createWorkspaces({ userDataDir: files.folder }),
  });
  registerDiffChannels({ handlers: files.ctx.handlers, comparisons });
  return { ...files, comparisons, startDiff };
}

type TestWindow = ReturnType<TestFiles['window']>;

/** What the next end of a comparison says that a window hears of. Others may hear of theirs before. */
export async function nextEnd(
  { pushes }: TestFiles,
  { page }: TestWindow,
): Promise<DiffSummary | DiffErrorEvent> {
  // The pattern is anchored at both ends, so other channels, such as one for progress, don't
  // count.
  const isEnd = (push: { readonly page: unknown; readonly channel: string }) =>
    push.page === page && /^diff:(done|error)$/.test(push.channel);
  await expect.poll(() => pushes.some(isEnd)).toBe(true);
  // Taken out of the list, or the next wait would find this same end again. The poll before it
  // makes sure that there is one, since an index of -1 would remove the last push.
  const [push] = pushes.splice(pushes.findIndex(isEnd), 1);
  return push!.channel === 'diff:done' ? push!.payload.summary : push!.payload;
}

/** Opens a pair and waits for its result. */
export async function compared(
  files: TestFiles,
  window: TestWindow,
  [a, b]: readonly [string, string],
  options?: DiffOptions,
) {
  const opened = await window.diff.open(a, b, options);
  if (opened.error !== undefined) throw new Error(opened.error);
  const summary = (await nextEnd(files, window)) as DiffSummary;
  const { rows } = await window.diff.readRows(a, b, 0, 2000);
  return { opened, summary, rows };
}
