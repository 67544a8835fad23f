/**
 * Opening and reading again what a window shows, and the bytes behind pictures and PDF files. An open that succeeds
 * makes the file the window's current one, unless the person has chosen another meanwhile.
 */

import { normalize } from 'node:path';
import { inFolderTurn } from '../../bigfile/disk-turns.ts';
import { versionAt, versionSoon } from '../../bigfile/file-version.ts';
import { putBack } from '../../bigfile/replace-file.ts';
import type { FileBytes, ImageNeighbors, OpenResult, OpenSuccess } from '../../bridge/families/files.ts';
import type { Handlers, Pusher } from '../../bridge/handlers.ts';
import type { PageId } from '../../bridge/transport.ts';
import { JsonText } from '../../bridge/wire/json-text.ts';
import { mayFail } from '../../core/app/faults.ts';
import { isSameStamp, stampOf } from '../../core/app/file-version.ts';
import type { RowsName } from '../../core/app/reading.ts';
import { sentenceOf } from '../../core/app/system-errors.ts';
import { WholeFile } from '../../platform/whole-file.ts';
import type { FileWatch } from '../app/file-watch.ts';
import { readOrdinary } from '../ordinary-file.ts';
import type { StartMark } from '../recent/start-mark.ts';
import type { Part } from '../windows/records.ts';
import type { RunFileWork } from './file-work.ts';
import { type ReadHow, sizeOf } from './open-any-file.ts';
import { OVERTAKEN } from './read-ahead.ts';
import type { FileService, UnderWay } from './service.ts';

export interface OpenContext extends Pick<FileWatch, 'watchFileFor' | 'fileShown' | 'fileReadAgain'> {
  readonly handlers: Pick<Handlers, 'handle'> & Pusher;
  readonly fileWork: RunFileWork;
  isPageAlive(page: PageId): boolean;
  /** The file each window shows. */
  readonly windowActiveFile: Part<string>;
  readonly workspaces: {
    ensureWorkspaceRootFor(page: PageId, path: string): unknown;
    readAgain(path: string): void;
  };
  /** The system's dialog for one existing file; null when it was cancelled. */
  pickFile(page: PageId): Promise<string | null>;
  /** Notes for the next start what the window shows. Never fails. */
  recordWindowActivity(page: PageId, path: string): Promise<void>;
  /** Remembers the file until the page has surely shown it. */
  readonly startMark: Pick<StartMark, 'begin'>;
}

/** More at once would hold up what other windows are sent. */
const PART_BYTES = 512 * 1024;
const CHANGED = '文件在读取时改变了';

const NO_NEIGHBORS: ImageNeighbors = { files: [], index: -1 };

export function registerOpenChannels(ctx: OpenContext, files: FileService): void {
  const { handle } = ctx.handlers;

  async function read(path: string, page?: PageId, how?: ReadHow): Promise<OpenResult> {
    try {
      return await files.openAnyFile(path, page, how);
    } catch (error) {
      return { error: sentenceOf(error) };
    }
  }

  /** The answer to a window that shows the file from now on. */
  function shownFrom(page: PageId, result: OpenSuccess, shown?: RowsName): OpenResult {
    if (result.channel !== 'indexed') {
      ctx.workspaces.readAgain(result.path);
      return result;
    }
    const { registry } = files;
    const rows = registry.showWhole(page, result.path, shown);
    // Another window may have chosen an encoding since the first screen was read.
    return rows.reading === result.rows.reading
      ? { ...result, rows }
      : registry.openBigFile(result.path, page);
  }

  /** Null where there is no file. What was overtaken meanwhile is not looked at: its disk may hang. */
  const versionFor = ({ isLatest }: UnderWay, path: string) =>
    inFolderTurn(path, async () => (isLatest() ? versionSoon(path) : null));

  /** Null once the window waits for another file. */
  async function open(page: PageId, path: string, shown?: RowsName): Promise<OpenResult | null> {
    const opening = files.beginOpen(page, path);
    const { isLatest: isWanted } = opening;
    // From before the reading, so that a change during it is noticed.
    const seen = await versionFor(opening, path);
    const version = seen ?? (isWanted() && putBack(path) ? versionAt(path) : null);
    const result = await read(path, page, { isWanted });
    if (!opening.end()) return null;
    if (result.error !== undefined) return result;
    ctx.workspaces.ensureWorkspaceRootFor(page, path);
    ctx.windowActiveFile.set(page, path);
    ctx.startMark.begin(path, page);
    void ctx.recordWindowActivity(page, path);
    ctx.watchFileFor(page, path, version);
    files.letGoOfOthers(page);
    return shownFrom(page, result, shown);
  }

  // One spelling a file: sessions, watches and pushes go by its path.
  handle(
    'book:open-path',
    async (page, path, shown) => (await open(page, normalize(path), shown)) ?? { error: OVERTAKEN },
  );

  handle('book:shown', (page, path) => {
    if (!ctx.isPageAlive(page)) return;
    // One that was chosen in the system's dialog meanwhile is read before the page hears of it.
    ctx.fileShown(page, path, path === null ? undefined : ctx.windowActiveFile.get(page));
    files.letGoOfOthers(page);
  });

  handle('open-file', async (page, options) => {
    try {
      const path = await ctx.pickFile(page);
      if (!path) return null;
      if (options?.selectOnly === true) return await read(path);
      ctx.handlers.push(page, 'file:chosen', { path });
      return await open(page, path);
    } catch (error) {
      return { error: sentenceOf(error) };
    }
  });

  handle('book:reload', async (page, path, options) => {
    if (!path) return { error: '缺少文件路径' };
    const reading = files.beginOpen(page, path);
    const version = await versionFor(reading, path);
    const result = await read(path, page, { isWanted: reading.isLatest, again: options ?? {} });
    // From a slow disk the answer may come when the window shows another file.
    if (!reading.end() || result.error !== undefined) return result;
    ctx.watchFileFor(page, path, version);
    ctx.fileReadAgain(page, path, version);
    return shownFrom(page, result);
  });

  handle('book:binary-bytes', async (_page, path) => {
    try {
      await sizeOf(path);
      return { bytes: fileInPage(path), stamp: stampOf(versionAt(path)!) };
    } catch (error) {
      return { error: sentenceOf(error) };
    }
  });

  handle('book:binary-part', async (_page, { path, stamp, from, to }) => {
    try {
      const bytes = await readOrdinary(path, stamp.size, { from, to: Math.min(to, from + PART_BYTES) });
      const version = versionAt(path);
      if (bytes.length === 0 || !version || !isSameStamp(stampOf(version), stamp)) throw new Error(CHANGED);
      return { bytes };
    } catch (error) {
      return { error: sentenceOf(error) };
    }
  });

  handle('book:image-neighbors', async (page) => {
    const active = ctx.windowActiveFile.get(page);
    if (active === undefined) return NO_NEIGHBORS;
    const neighbors = await ctx.fileWork('neighbors', active).catch(mayFail);
    return neighbors === null ? NO_NEIGHBORS : (new JsonText(neighbors) as unknown as ImageNeighbors);
  });

  handle('book:asset', (_page, path, entry) => files.pictures.asset(path, entry));
}

/** What leaves here as a path arrives in the page as a `File`. */
function fileInPage(path: string): FileBytes {
  return new WholeFile(path) as unknown as FileBytes;
}
