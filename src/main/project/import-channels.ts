/** Lets a page import from a folder that a person picked, and secure annotations before it merges them. */

import { realpath, stat } from 'node:fs/promises';
import type { Handlers } from '../../bridge/handlers.ts';
import type { PageId } from '../../bridge/transport.ts';
import { mayFail, messageOf } from '../../core/app/faults.ts';
import { saveConflictBackup } from './conflict-backup.ts';
import { importProject } from './import.ts';
import { createImportTokens } from './import-tokens.ts';
import { openProject } from './store.ts';
import type { Workspaces } from './workspaces.ts';

/**
 * Passed on whole as the options of the source's store and to the conflict backup, so its members
 * have to keep the names these two read.
 */
export interface ImportContext {
  readonly handlers: Pick<Handlers, 'handle'>;
  readonly userDataDir: string;
  /** Milliseconds since the epoch. */
  readonly now: () => number;
  readonly logError: (message: string) => void;
  readonly workspaces: Workspaces;
  /** The system's folder dialog, attached to the window; null when it was cancelled. */
  pickFolder(page: PageId, title?: string): Promise<string | null>;
}

export function registerImportChannels(ctx: ImportContext): void {
  const { handle } = ctx.handlers;
  // Both handlers have to share this one set: a token issued by another would be answered with
  // `invalid-token`.
  const tokens = createImportTokens(ctx.now);

  handle('project:pick-source-folder', async (page) => {
    try {
      const picked = await ctx.pickFolder(page, '选择要导入的项目文件夹');
      if (!picked) return { ok: false, canceled: true };
      // A path that can't be resolved is kept as it was picked; the import resolves it again and
      // refuses it then if it is still missing.
      const srcRoot = await realpath(picked).catch(() => picked);
      return { ok: true, token: tokens.issue(page, srcRoot) };
    } catch (error) {
      return { ok: false, error: messageOf(error) };
    }
  });

  handle('project:import-data', async (page, { token }) => {
    const root = ctx.workspaces.windowProjectRoot.get(page);
    // Checked before the token is redeemed, so a window without a workspace keeps its token. Every
    // refusal further down has spent it, and the folder must be picked again.
    if (root === undefined) return { ok: false, error: 'no-current-project' };
    const redeemed = tokens.redeem(page, token);
    if ('error' in redeemed) return { ok: false, error: redeemed.error };

    const status = await stat(redeemed.srcRoot).catch(mayFail);
    if (status && !status.isDirectory()) return { ok: false, error: 'source-not-directory' };
    const source = await realpath(redeemed.srcRoot).catch(mayFail);
    if (!status || source === null) return { ok: false, error: 'source-not-found' };
    const target = await realpath(root).catch(mayFail);
    if (target === null) return { ok: false, error: 'target-not-found' };
    // Both paths are resolved by now, so a workspace that was picked through a link is still
    // recognised as the same folder.
    if (source === target) return { ok: false, error: 'same-project' };

    // The target's store goes by `root` as the window knows it; the two real paths serve to find
    // out whether one folder lies in the other.
    const report = await importProject(openProject(source, ctx), {
      store: ctx.workspaces.storeOfRoot(page, root),
      sourceRoot: source,
      targetRoot: target,
      recordsOf: (path) => ctx.workspaces.recordsOf(page, path),
    });
    // Reached even if the report lists errors, because other files may have been written all the
    // same. For that reason `ok` says only that the import ran.
    ctx.workspaces.lookAgain();
    return { ok: true, report };
  });

  handle('project:save-conflict-backup', (_page, { path, conflicts }) =>
    saveConflictBackup(ctx, path, conflicts),
  );
}
