/** What a page may ask about the machine: where the application keeps its data, and how much memory the page takes. */
import { existsSync } from 'node:fs';
import { totalmem } from 'node:os';
import type { PageId } from '../../bridge/transport.ts';
import { describeAppPaths } from '../../core/app/data-locations.ts';
import { sentenceOf } from '../../core/app/system-errors.ts';
import { openFolderInSystem } from '../../platform/system/open.ts';
import type { AppContext } from '../context.ts';
import { dirSize } from './folder-size.ts';

export type MachineContext = Pick<AppContext, 'handlers' | 'run' | 'workspaces' | 'desktop'>;

/** The page names a row, never a path: no other folder can be opened through it. */
export function registerAppPathChannels(ctx: MachineContext): void {
  // Built anew for each request, since the window's workspace and what exists on the disk may have
  // changed since the last one. The installation folder is handed over only in a packaged run.
  const describeFor = (page: PageId) =>
    describeAppPaths({
      userDataDir: ctx.run.userDataDir,
      profileDir: ctx.desktop.profileElsewhere,
      installDir: ctx.run.packaged ? ctx.run.folder : null,
      workspaceRoot: ctx.workspaces.windowProjectRoot.get(page),
      exists: existsSync,
    });

  ctx.handlers.handle('app:paths', async (page) => {
    const { rows, notes } = describeFor(page);
    const sized = rows.map(async (row) => {
      // A row without a folder gets null and not 0, so that the page can tell "nothing to measure"
      // from "empty".
      const size = row.exists && row.path ? await dirSize(row.path) : { bytes: null, truncated: false };
      return { ...row, sizeBytes: size.bytes, sizeTruncated: size.truncated };
    });
    // The rows are measured side by side; their order stays that of the description.
    return { rows: await Promise.all(sized), notes };
  });

  ctx.handlers.handle('app:open-path', async (page, { id }) => {
    // The id is looked up in a fresh description, so a folder removed since the page listed it is
    // answered with 'not-exist' and not opened.
    const row = describeFor(page).rows.find((candidate) => candidate.id === id);
    if (!row) return { ok: false, error: 'unknown-id' };
    if (row.path === null) return { ok: false, error: 'no-path', reason: row.reason ?? null };
    if (!row.exists) return { ok: false, error: 'not-exist' };
    try {
      await openFolderInSystem(row.path);
      return { ok: true };
    } catch (error) {
      // A failure to open becomes an answer with a sentence, like the refusals above, and the
      // request itself doesn't fail.
      return { ok: false, error: sentenceOf(error) };
    }
  });
}

export function registerMemoryChannel({ handlers, desktop }: MachineContext): void {
  handlers.handle('app:memory-info', async (page) => {
    const memory = await desktop.windowOf(page)?.memory();
    // Covers a page without a window as well as figures that are both missing or 0. One figure
    // other than 0 is enough for an answer.
    if (!memory?.usedKB && !memory?.reservedKB) return { error: `拿不到渲染进程 ${page} 的内存占用` };
    return {
      privateKB: memory.usedKB,
      residentSetKB: memory.reservedKB,
      sharedKB: 0,
      systemTotalKB: Math.floor(totalmem() / 1024),
      source: 'app-metrics',
    };
  });
}
