/**
 * The preferences that all windows share: one record in memory, which every change replaces before it is written. The
 * file is read once a run.
 */

import path from 'node:path';
import type { PageId } from '../../bridge/transport.ts';
import { messageOf } from '../../core/app/faults.ts';
import { type AppPrefs, samePrefs, sanitizePrefs } from '../../core/app/prefs.ts';
import { getTheme } from '../../core/paper/theme.ts';
import { STORED_MAX_BYTES } from '../../core/project/stored-files.ts';
import type { AppContext } from '../context.ts';
import { readOrdinarySync } from '../ordinary-file.ts';
import { writeJSONAtomic } from '../stored/json-record.ts';

export type PrefsContext = Pick<AppContext, 'userDataDir' | 'handlers' | 'desktop'>;

export interface Prefs {
  loadPrefs(): AppPrefs;
  /** Answers the whole record after the change. */
  setPrefs(patch: unknown, originWcId: PageId): Promise<AppPrefs>;
  /** Completes once no change is under way any more. */
  settled(): Promise<void>;
}

export function createPrefs({ userDataDir, handlers, desktop }: PrefsContext): Prefs {
  const prefsPath = prefsFileIn(userDataDir);
  // Changes that have begun and not yet ended, for settled to wait on.
  const changes = new Set<Promise<unknown>>();
  let prefsData: AppPrefs | undefined;

  function loadPrefs(): AppPrefs {
    prefsData ??= readPrefs(prefsPath);
    return prefsData;
  }

  // Everything up to the write runs without a wait. Two changes in the same moment therefore can't
  // start from the same old record: with { size } and then { theme }, the second one already sees
  // the size.
  async function change(patch: unknown, origin: PageId): Promise<AppPrefs> {
    const before = loadPrefs();
    const prefs = { ...before, ...sanitizePrefs(patch) };
    // Compared after sanitizing, so a patch of nothing but unusable values also ends here, with no
    // write and no message.
    if (samePrefs(prefs, before)) return before;
    // Must stay before the first await, or a change that comes during the write would start from
    // the old record and undo this one.
    prefsData = prefs;
    desktop.setPaper(getTheme(prefs.theme).bg);
    await writeJSONAtomic(prefsPath, prefs);
    // The windows hear of it after the write has completed, the one that asked included; `self`
    // lets it recognize its own change.
    for (const { page } of desktop.windows()) {
      handlers.push(page, 'prefs:changed', { prefs, self: page === origin });
    }
    return prefs;
  }

  return {
    loadPrefs,
    async setPrefs(patch, originWcId) {
      const running = change(patch, originWcId);
      changes.add(running);
      try {
        return await running;
      } finally {
        // Also after a failure, or settled would never complete.
        changes.delete(running);
      }
    },
    async settled() {
      // One round waits for the changes known when it starts. Others may begin meanwhile, hence
      // the loop. A failed change counts as ended and throws nothing here.
      while (changes.size > 0) await Promise.allSettled(changes);
    },
  };
}

export function registerPrefsChannels({ handle }: PrefsContext['handlers'], prefs: Prefs): void {
  handle('prefs:load', prefs.loadPrefs);
  handle('prefs:set', async (page, patch) => {
    // A failure is logged and answered as an error, so the page always gets a reply.
    try {
      return await prefs.setPrefs(patch, page);
    } catch (error) {
      console.error(`[prefs] 保存失败：${messageOf(error)}`);
      return { error: messageOf(error) };
    }
  });
}

export function prefsFileIn(userDataDir: string): string {
  return path.join(userDataDir, 'prefs.json');
}

/**
 * Never throws: whatever can't be read or parsed gives an empty record. The size limit keeps an
 * oversized file from being loaded.
 */
export function readPrefs(file: string): AppPrefs {
  try {
    return sanitizePrefs(JSON.parse(readOrdinarySync(file, STORED_MAX_BYTES.record).toString()));
  } catch (error) {
    // A file that isn't there yet is normal and stays silent; other failures are worth a warning.
    if ((error as NodeJS.ErrnoException).code !== 'ENOENT') {
      console.warn(`[prefs] 读取失败，按默认处理：${messageOf(error)}`);
    }
    return {};
  }
}
