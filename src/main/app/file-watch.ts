/**
 * Tells a window when another program changes or removes the file that it shows, by looking at it at intervals. While the next
 * one is on its way, the old one counts as well. Nobody waits for a look: a file on a slow disk holds up no window.
 */

import { inDiskTurn } from '../../bigfile/disk-turns.ts';
import { versionAt, versionSoon } from '../../bigfile/file-version.ts';
import type { Pusher } from '../../bridge/handlers.ts';
import type { PageId } from '../../bridge/transport.ts';
import type { FileVersion } from '../../core/app/file-version.ts';
import { FileWatchRegistry } from '../../core/app/file-watch.ts';
import { isSameFilePath } from '../../core/project/identity.ts';
import { PageRecords } from '../windows/records.ts';

export const POLL_INTERVAL_MS = 1500;

export interface FileWatch {
  /**
   * The window opens the file. A version taken before it was read also tells of a change during the read. What the window was
   * to show before and doesn't is watched no more.
   */
  watchFileFor(page: PageId, path: string, version?: FileVersion | null): void;
  /** The file is on the screen, and no other one is. Null: one that has no path. `next`: the one on its way there. */
  fileShown(page: PageId, path: string | null, next?: string): void;
  /** What the window shows, and what is on its way there. */
  watchedBy(page: PageId): readonly string[];
  /** The window has read the file anew. When it found another version, the other windows hear of it. */
  fileReadAgain(page: PageId, path: string, version: FileVersion | null): void;
  /** Ends the window's watch of one file, or of all its files. Nothing is polled once nobody watches. */
  unwatchFileFor(page: PageId, path?: string): void;
  /** To be called after the application itself has written the file. */
  rebaseWatch(path: string, version?: FileVersion | null): void;
}

export function createFileWatch(
  push: Pusher['push'],
  records = new PageRecords(),
  look: (path: string) => Promise<FileVersion | null> = versionSoon,
): FileWatch {
  const fileWatch = new FileWatchRegistry<PageId>();
  const shown = records.part<string>();
  /** The files about which an answer is awaited. */
  const asked = new Set<string>();
  let watchPollTimer: NodeJS.Timeout | undefined;

  function tell(path: string, version: FileVersion | null, reader?: PageId): void {
    const { verdict, subscribers } = fileWatch.feed(path, version);
    if (verdict !== 'changed' && verdict !== 'gone') return;
    for (const page of subscribers)
      if (page !== reader) push(page, 'file:changed', { path, reason: verdict });
  }

  async function lookAt(path: string): Promise<void> {
    asked.add(path);
    const known = fileWatch.versionOf(path);
    const version = await inDiskTurn(known?.device ?? path, () => look(path));
    asked.delete(path);
    // A save or a reload may have overtaken the answer.
    if (fileWatch.versionOf(path) === known) tell(path, version);
  }

  function pollWatchedFiles(): void {
    for (const path of fileWatch.paths()) if (!asked.has(path)) void lookAt(path);
  }

  function unwatchFileFor(page: PageId, path?: string): void {
    fileWatch.unsubscribe(page, path);
    if (fileWatch.size > 0) return;
    clearInterval(watchPollTimer);
    watchPollTimer = undefined;
  }
  records.onEnd((page) => unwatchFileFor(page));

  function watchOnly(page: PageId, ...paths: readonly (string | null | undefined)[]): void {
    for (const path of fileWatch.pathsOf(page)) {
      if (!paths.some((each) => isSameFilePath(each, path))) unwatchFileFor(page, path);
    }
  }

  return {
    watchFileFor(page, path, version = versionAt(path)) {
      if (!path) return;
      fileWatch.subscribe(path, page, version);
      watchPollTimer ??= setInterval(pollWatchedFiles, POLL_INTERVAL_MS).unref();
      watchOnly(page, path, shown.get(page));
    },
    fileShown(page, path, next) {
      if (path === null) shown.delete(page);
      else shown.set(page, path);
      watchOnly(page, path, next);
    },
    watchedBy: (page) => fileWatch.pathsOf(page),
    unwatchFileFor,
    fileReadAgain: (page, path, version) => tell(path, version, page),
    rebaseWatch(path, version = versionAt(path)) {
      fileWatch.rebase(path, version);
    },
  };
}
