/**
 * Everything the main process holds of open files, and the one place that lets go of it: with a window, with a file a
 * window closes, or at the end of the process.
 */

import type { OpenResult } from '../../bridge/families/files.ts';
import type { PageId } from '../../bridge/transport.ts';
import { isSameFilePath } from '../../core/project/identity.ts';
import type { FileWatch } from '../app/file-watch.ts';
import type { PageRecords } from '../windows/records.ts';
import { type AskedRows, createAskedRows } from './asked-rows.ts';
import { type BookPictures, createBookPictures } from './book-pictures.ts';
import type { RunFileWork } from './file-work.ts';
import { openAnyFile, type ReadHow } from './open-any-file.ts';
import { createFileRegistry, type FileRegistry, type RegistryContext } from './open-files.ts';
import { createScanJobs, type ScanJobs } from './scan-jobs.ts';

export interface ServiceContext extends RegistryContext, Pick<FileWatch, 'watchedBy' | 'unwatchFileFor'> {
  readonly fileWork: RunFileWork;
  readonly records: PageRecords;
}

/** An open under way for a window. */
export interface UnderWay {
  /** False once the window waits for another file, or for none. */
  isLatest(): boolean;
  /** Ends it, and answers whether it was the latest until now. */
  end(): boolean;
}

export interface FileService {
  readonly registry: FileRegistry;
  readonly asked: AskedRows;
  readonly pictures: BookPictures;
  readonly scanJobs: ScanJobs;
  /** Fails when the file can't be read. Without a page nobody gets a view of it. */
  openAnyFile(path: string, page?: PageId, how?: ReadHow): Promise<OpenResult>;
  beginOpen(page: PageId, path: string): UnderWay;
  /** The window no longer waits for a file. */
  cancelOpen(page: PageId): void;
  /** The file that is being read for the window. */
  openingFileOf(page: PageId): string | undefined;
  /** The window keeps the files that it watches: what it shows, and what is on its way there. The disks of others can be taken out. */
  letGoOfOthers(page: PageId): void;
  /** The window shows no file any more. */
  releaseFilesOf(page: PageId): void;
  closeAll(): void;
}

export function createFileService(ctx: ServiceContext): FileService {
  const { records } = ctx;
  const registry = createFileRegistry(ctx);
  const pictures = createBookPictures(ctx.fileWork);
  const scanJobs = createScanJobs();
  /** What is on its way to each window. */
  const latestOpens = records.part<{ readonly path: string }>();
  records.onEnd((page) => {
    pictures.release(page);
    scanJobs.cancelScanJobs(page);
  });

  function letGoOfOthers(page: PageId): void {
    const kept = ctx.watchedBy(page);
    for (const path of registry.filesOf(page)) {
      if (kept.some((each) => isSameFilePath(each, path))) continue;
      registry.dropViews(page, path);
      scanJobs.cancelScanJobs(page, path);
    }
    pictures.release(page, kept);
  }

  return {
    registry,
    asked: createAskedRows(registry),
    pictures,
    scanJobs,
    openAnyFile: (path, page, how) =>
      openAnyFile({ registry, pictures, warn: console.warn }, path, page, how),
    beginOpen(page, path) {
      const open = { path };
      if (ctx.isPageAlive(page)) latestOpens.set(page, open);
      const isLatest = () => latestOpens.get(page) === open;
      return { isLatest, end: () => isLatest() && latestOpens.delete(page) };
    },
    cancelOpen: (page) => void latestOpens.delete(page),
    openingFileOf: (page) => latestOpens.get(page)?.path,
    letGoOfOthers,
    releaseFilesOf(page) {
      ctx.unwatchFileFor(page);
      letGoOfOthers(page);
    },
    closeAll: registry.closeAll,
  };
}
