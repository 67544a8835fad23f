/** Tells windows when another program changes or removes a file they have opened, by looking at it at intervals. */

import type { FileStamp } from '../../bridge/families/files.ts';
import type { Pusher } from '../../bridge/handlers.ts';
import type { PageId } from '../../bridge/transport.ts';
import { FileWatchRegistry } from '../../core/app/file-watch.ts';
import { fileStamp } from '../file-stamp.ts';

export const POLL_INTERVAL_MS = 1500;

export interface FileWatch {
  /** A stamp taken before the file was read also tells of a change during the read. */
  watchFileFor(page: PageId, path: string, stamp?: FileStamp | null): void;
  /** Ends the window's watch of one file, or of all its files. Nothing is polled once nobody watches. */
  unwatchFileFor(page: PageId, path?: string): void;
  /** After the application itself has written the file or read it again. */
  rebaseWatch(path: string, stamp?: FileStamp | null): void;
}

export function createFileWatch(push: Pusher['push']): FileWatch {
  const fileWatch = new FileWatchRegistry();
  let watchPollTimer: NodeJS.Timeout | undefined;

  function pollWatchedFiles(): void {
    for (const path of fileWatch.paths()) {
      const { verdict, subscribers } = fileWatch.feed(path, fileStamp(path));
      if (verdict !== 'changed' && verdict !== 'gone') continue;
      for (const page of subscribers) push(page, 'file:changed', { path, reason: verdict });
    }
  }

  function stopWatchPollIfIdle(): void {
    if (fileWatch.size > 0) return;
    clearInterval(watchPollTimer);
    watchPollTimer = undefined;
  }

  return {
    watchFileFor(page, path, stamp = fileStamp(path)) {
      if (!path) return;
      fileWatch.subscribe(path, page, stamp);
      watchPollTimer ??= setInterval(pollWatchedFiles, POLL_INTERVAL_MS).unref();
    },
    unwatchFileFor(page, path) {
      fileWatch.unsubscribe(page, path);
      stopWatchPollIfIdle();
    },
    rebaseWatch(path, stamp = fileStamp(path)) {
      fileWatch.rebase(path, stamp);
    },
  };
}
