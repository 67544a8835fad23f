/**
 * What each window shows and which one was used last, and the record of it that the next start goes by. Only the main
 * process can tell: a page knows of no other window.
 */

import type { Handlers } from '../../bridge/handlers.ts';
import type { PageId } from '../../bridge/transport.ts';
import { mayFail } from '../../core/app/faults.ts';
import type { ReadingPosition } from '../../core/project/positions.ts';
import type { Workspaces } from '../project/workspaces.ts';
import { PageRecords, type Part } from '../windows/records.ts';
import type { RecentFolders } from './recent-folders.ts';
import type { StartMark } from './start-mark.ts';

export interface WindowActivity {
  /** The file each window shows, as the open request named it. Kept of a window that is gone: the next start may go on with it. */
  readonly windowActiveFile: Part<string>;
  /** The page of the window that gained the focus last; it may be gone. */
  readonly lastFocused: { page: PageId | null };
  /** Notes the window's workspace as the one used last. Completes when it is written; never fails. */
  recordWindowActivity(
    page: PageId,
    filePath?: string | null,
    position?: ReadingPosition | null,
  ): Promise<void>;
}

export interface ActivityContext extends WindowActivity {
  readonly handlers: Pick<Handlers, 'handle'>;
  readonly workspaces: Pick<Workspaces, 'effectiveRootFor'>;
  readonly recentFolders: RecentFolders;
  readonly startMark: StartMark;
}

export function createWindowActivity(
  { recentFolders, workspaces }: Pick<ActivityContext, 'recentFolders' | 'workspaces'>,
  records = new PageRecords(),
): WindowActivity {
  return {
    windowActiveFile: records.lastingPart(),
    lastFocused: { page: null },
    async recordWindowActivity(page, filePath = null, position = null) {
      const root = workspaces.effectiveRootFor(page, filePath);
      if (root) await recentFolders.recordActivity({ root, filePath, position }).catch(mayFail);
    },
  };
}

/**
 * Puts the workspace of this page's window first, with its own file, whatever the others have reported since, and with the
 * position that is known of that file. The window may be gone.
 */
export async function recordLastWindow(ctx: ActivityContext, page: PageId): Promise<void> {
  const filePath = ctx.windowActiveFile.get(page) ?? null;
  const root = ctx.workspaces.effectiveRootFor(page, filePath);
  await ctx.recentFolders.flush();
  const stored = (await ctx.recentFolders.getRecent()).find((entry) => entry.root === root);
  const position = stored?.filePath === filePath ? stored.position : null;
  await ctx.recordWindowActivity(page, filePath, position);
}

export function registerRecentChannels(ctx: ActivityContext): void {
  const { handle } = ctx.handlers;

  handle('session:recent', async () => {
    const entries = await ctx.recentFolders.getRecent().catch(() => []);
    return entries.map(({ root, filePath, lastActive }) => ({ root, filePath, lastActive }));
  });

  handle('session:report-readable', (page) => ctx.startMark.end(page));
  handle('session:report-position', (page, { position }) => {
    const filePath = ctx.windowActiveFile.get(page);
    if (filePath === undefined) return false;
    void ctx.recordWindowActivity(page, filePath, position ?? null);
    return true;
  });
}
