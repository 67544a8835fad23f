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
  const dialogs = createWindowDialogs({ openFile, openFolder } as unknown as SystemDialogs, (page) =>
    alive.has(page),
  );

  await expect(dialogs.pickFolder(one)).rejects.toThrow('no dialog');
  const [first, other] = [dialogs.pickFile(one), dialogs.pickFile(two)];
  expect([await dialogs.pickFile(one), await dialogs.pickFolder(one)]).toEqual([null, null]);
  alive.delete(two);
  for (const answer of answers) answer('/a.txt');
  expect([await first, await other]).toEqual(['/a.txt', null]);
});
