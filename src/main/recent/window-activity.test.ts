import { mkdtemp, rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import path from 'node:path';
import { expect, it } from 'vitest';
import type { PageId } from '../../bridge/transport.ts';
import { createWorkspaces } from '../project/workspaces.ts';
import { RecentFolders } from './recent-folders.ts';
import { type ActivityContext, createWindowActivity, recordLastWindow } from './window-activity.ts';

it('goes on with the window used last, though another one on the same folder reported later', async () => {
  const userDataDir = await mkdtemp(path.join(tmpdir(), 'kovi-activity-'));
  const recentFolders = new RecentFolders(userDataDir);
  const workspaces = createWorkspaces({ userDataDir });
  const activity = createWindowActivity({ recentFolders, workspaces });
  const [novel, notes] = [1, 2] as PageId[] as [PageId, PageId];
  for (const [page, file] of [
    [novel, '/books/novel.txt'],
    [notes, '/books/notes.md'],
  ] as const) {
    activity.windowActiveFile.set(page, file);
    await activity.recordWindowActivity(page, file, { kind: 'text', line: page });
  }
  const ctx = { ...activity, workspaces, recentFolders } as unknown as ActivityContext;
  await recordLastWindow(ctx, novel);
  expect(await recentFolders.getMostRecent()).toMatchObject({ filePath: '/books/novel.txt', position: null });
  await rm(userDataDir, { recursive: true });
});
