/** Tells windows when another program changes or removes a file they have opened, by looking at it at intervals. */

import { versionAt } from '../../bigfile/file-version.ts';
import type { Pusher } from '../../bridge/handlers.ts';
import type { PageId } from '../../bridge/transport.ts';
import type { FileVersion } from '../../core/app/file-version.ts';
import { FileWatchRegistry } from '../../core/app/file-watch.ts';
import { PageRecords } from '../windows/records.ts';

export const POLL_INTERVAL_MS = 1500;

export interface FileWatch {
  /** A version taken before the file was read also tells of a change during the read. */
  watchFileFor(page: PageId, path: string, version?: FileVersion | null): void;
  /** The window has read the file anew. When it found another version, the other windows hear of it. */
  fileReadAgain(page: PageId, path: string, version: FileVersion | null): void;
  /** Ends the window's watch of one file, or of all its files. Nothing is polled once nobody watches. */
  unwatchFileFor(page: PageId, path?: string): void;
  /** After the application itself has written the file. */
  rebaseWatch(path: string, version?: FileVersion | null): void;
}

export function createFileWatch(push: Pusher['push'], records = new PageRecords()): FileWatch {
  const fileWatch = new FileWatchRegistry<PageId>();
  let watchPollTimer: NodeJS.Timeout | undefined;

  function tell(path: string, version: FileVersion | null, reader?: PageId): void {
    const { verdict, subscribers } = fileWatch.feed(path, version);
    if (verdict !== 'changed' && verdict !== 'gone') return;
    for (const page of subscribers)
      if (page !== reader) push(page, 'file:changed', { path, reason: verdict });
  }

  function pollWatchedFiles(): void {
    for (const path of fileWatch.paths()) tell(path, versionAt(path));
  }

  function stopWatchPollIfIdle(): void {
    if (fileWatch.size > 0) return;
    clearInterval(watchPollTimer);
    watchPollTimer = undefined;
  }

  function unwatchFileFor(page: PageId, path?: string): void {
    fileWatch.unsubscribe(page, path);
    stopWatchPollIfIdle();
  }
  records.onEnd((page) => unwatchFileFor(page));

  return {
    watchFileFor(page, path, version = versionAt(path)) {
      if (!path) return;
      fileWatch.subscribe(path, page, version);
      watchPollTimer ??= setInterval(pollWatchedFiles, POLL_INTERVAL_MS).unref();
    },
    unwatchFileFor,
    fileReadAgain: (page, path, version) => tell(path, version, page),
    rebaseWatch(path, version = versionAt(path)) {
      fileWatch.rebase(path, version);
    },
  };
}
