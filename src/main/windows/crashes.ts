/** Loads the page of a window again after a crash, with the file that was open in it. */
import type { PageId } from '../../bridge/transport.ts';
import type { AppWindow } from '../../platform/types.ts';
import type { AppContext } from '../context.ts';

export type CrashContext = Pick<
  AppContext,
  'desktop' | 'intents' | 'now' | 'windowActiveFile' | 'workspaces'
>;

/** A page that crashes again within this time would go on doing so. It stays as it is; the browser offers to load it. */
const TOO_SOON_MS = 60_000;

/** Answers what to call when a page is gone, before anything of it is forgotten. */
export function createRevival(ctx: CrashContext): (page: PageId) => void {
  const revivedAt = new WeakMap<AppWindow, number>();

  return (page) => {
    const window = ctx.desktop.windowOf(page);
    if (!window || window.closed || ctx.now() - (revivedAt.get(window) ?? -Infinity) < TOO_SOON_MS) return;
    revivedAt.set(window, ctx.now());
    const filePath = ctx.windowActiveFile.get(page);
    const root = ctx.workspaces.effectiveRootFor(page, filePath ?? null);
    if (filePath && root) ctx.intents.set(window.id, { kind: 'restore', root, filePath, position: null });
    window.reload();
  };
}
