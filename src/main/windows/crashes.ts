/**
 * Loads the page of a window again after a crash, with the file that was open in it. One that crashes soon again comes
 * back without the file, and says so.
 */
import type { PageId } from '../../bridge/transport.ts';
import type { AppWindow } from '../../platform/types.ts';
import type { AppContext } from '../context.ts';

export type CrashContext = Pick<
  AppContext,
  'desktop' | 'intents' | 'now' | 'windowActiveFile' | 'workspaces' | 'recordWindowActivity'
> & { readonly files: Pick<AppContext['files'], 'openingFileOf'> };

const SOON_MS = 60_000;

interface Revival {
  readonly at: number;
  readonly hasFile: boolean;
}

/** Answers what to call when a page is gone, before anything of it is forgotten. */
export function createRevival(ctx: CrashContext): (page: PageId) => void {
  const last = new WeakMap<AppWindow, Revival>();

  return (page) => {
    const window = ctx.desktop.windowOf(page);
    if (!window || window.closed) return;
    const before = last.get(window);
    const isAgain = before !== undefined && ctx.now() - before.at < SOON_MS;
    // Without a file it would go on crashing: the browser offers to load it.
    if (isAgain && !before.hasFile) return;
    last.set(window, { at: ctx.now(), hasFile: !isAgain });
    const filePath = ctx.files.openingFileOf(page) ?? ctx.windowActiveFile.get(page);
    const root = ctx.workspaces.effectiveRootFor(page, filePath ?? null);
    if (filePath && root) {
      const file = isAgain ? { filePath: null, unshown: filePath } : { filePath };
      ctx.intents.set(window.id, { kind: 'restore', root, position: null, ...file });
      // The next start doesn't open it either.
      if (isAgain) void ctx.recordWindowActivity(page);
    }
    window.reload();
  };
}
