/*
 * Checks how the file dialogs of two windows are asked for and answered, with fakes in place of
 * the system's dialogs. One test holds the answers back so that requests overlap, the other
 * compares the folder or path proposed.
 */
import { join } from 'node:path';
import { expect, it, vi } from 'vitest';
import type { PageId } from '../../bridge/transport.ts';
import type { SystemDialogs } from '../../platform/system/dialogs.ts';
import { createWindowDialogs } from './dialogs.ts';

const [one, two] = [1, 2] as PageId[] as [PageId, PageId];

it('shows a window one dialog for opening something at a time, and gives a closed one no answer', async () => {
  const answers: ((path: string | null) => void)[] = [];
  const openFile = vi.fn(() => new Promise<string | null>((resolve) => void answers.push(resolve)));
  const openFolder = vi.fn().mockRejectedValue(new Error('no dialog'));
  const alive = new Set([one, two]);
  const dialogs = createWindowDialogs({ openFile, openFolder } as unknown as SystemDialogs, {
    isPageAlive: (page) => alive.has(page),
    folderOf: () => null,
  });

  // The failed dialog must leave its window free, or the first pickFile below would get null
  // instead of a path.
  await expect(dialogs.pickFolder(one)).rejects.toThrow('no dialog');
  const [first, other] = [dialogs.pickFile(one), dialogs.pickFile(two)];
  // Window one still has its dialog open, so both requests give null without waiting for it. The
  // two answers below belong to the requests made before.
  expect([await dialogs.pickFile(one), await dialogs.pickFolder(one)]).toEqual([null, null]);
  alive.delete(two);
  await expect.poll(() => answers).toHaveLength(2);
  for (const answer of answers) answer('/a.txt');
  expect([await first, await other]).toEqual(['/a.txt', null]);
});

it('begins each dialog where the person reads, if that folder is still there', async () => {
  const [here, gone] = [import.meta.dirname, join(import.meta.dirname, 'gone')];
  const asked: unknown[] = [];
  const ask = async (options: { folder?: string; proposed?: string }) => {
    asked.push(options.proposed ?? options.folder);
    return null;
  };
  const system = { openFile: ask, openFolder: ask, saveFile: ask } as unknown as SystemDialogs;
  const folderOf = (page: PageId) => (page === one ? here : gone);
  const dialogs = createWindowDialogs(system, { isPageAlive: () => true, folderOf });
  // The folder of window two doesn't exist, so its dialogs get no folder and the bare file name,
  // where window one gets the name joined to its folder.
  for (const page of [one, two]) {
    await dialogs.pickFile(page);
    await dialogs.pickFolder(page);
    await dialogs.askSavePath(page, '批注.md');
  }
  expect(asked).toEqual([here, here, join(here, '批注.md'), undefined, undefined, '批注.md']);
});
