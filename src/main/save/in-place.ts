/**
 * Saves edited lines into the file itself. A complete copy is written beside it and takes its place in one step, once it
 * is on the disk and only if the file is still the one that was edited. Until then nothing has changed, and no window
 * waits: reads go on from the old file.
 */

import { renameSync } from 'node:fs';
import { open, statfs } from 'node:fs/promises';
import { dirname } from 'node:path';
import { versionAt } from '../../bigfile/file-version.ts';
import { LineIndex } from '../../bigfile/line-index.ts';
import { NotReplaceableError, writeNewFile } from '../../bigfile/new-file.ts';
import { encodeEdits, RewriteError, rewriteLines } from '../../bigfile/rewrite.ts';
import type {
  InPlaceSaveResult,
  SaveFailure,
  SaveFailureCode,
  SaveProgress,
  SaveRequest,
  SaveStage,
} from '../../bridge/families/edit.ts';
import type { PageId } from '../../bridge/transport.ts';
import { isSameStamp, isSameVersion, stampOf } from '../../core/app/file-version.ts';
import { sentenceOf } from '../../core/app/system-errors.ts';
import { type EditPlan, validateOps } from '../../core/edit/operations.ts';
import type { EncodingId } from '../../core/text/encodings.ts';
import type { FileWatch } from '../app/file-watch.ts';
import type { FileRegistry } from '../files/registry.ts';
import { type BigFileSession, INDEX_SLICE_BYTES } from '../files/session.ts';
import type { Hold } from '../files/sessions.ts';
import { withRenameRetry } from '../rename-retry.ts';
import { type ReadingData, shiftReadingData } from './reading-data.ts';

export interface SavesContext extends Pick<FileWatch, 'rebaseWatch'> {
  readonly registry: Pick<FileRegistry, 'isOpen' | 'hold' | 'rewritten' | 'sendToViewsOf'>;
  /** The store that keeps what belongs to the file. */
  readonly workspaces: { projectStoreForWindow(page: PageId, path: string): ReadingData };
  /** What the disk of a folder has left; null where that can't be told. */
  readonly freeBytes?: (folder: string) => Promise<number | null>;
}

export interface Saves {
  /** Never fails: the answer says what went wrong. One save a file at a time. */
  save(page: PageId, request: SaveRequest): Promise<InPlaceSaveResult>;
  /** False when no save of the file is under way. From the moment in which the file is replaced it comes too late. */
  cancel(path: string): boolean;
}

/** Beyond the size of the copy. */
const SPACE_MARGIN_BYTES = 64 * 1024 * 1024;
const MIB = 1024 * 1024;

class Refusal extends Error {
  constructor(
    readonly code: SaveFailureCode,
    message: string,
    readonly details: Partial<SaveFailure> = {},
  ) {
    super(message);
  }
}

const changedMeanwhile = () =>
  new Refusal('stamp-mismatch', '文件已被其他程序修改 —— 为避免覆盖对方的改动，本次未保存');

/** Why the file's text can't be edited at all; undefined when it can. */
export function whyNotEditable({ detected }: BigFileSession): string | undefined {
  // Read as another encoding it looks almost right, and one character more would shift all that follow.
  return detected.supported ? undefined : `${detected.reason}，不能编辑。请先用其他程序把它存成 UTF-8`;
}

export function createSaves(ctx: SavesContext): Saves {
  const { registry, freeBytes = freeBytesOf } = ctx;
  const savingPaths = new Map<string, { canceled: boolean }>();

  async function saveLocked(
    page: PageId,
    { path, ops, expectStamp, baseLineCount }: SaveRequest,
    hold: Hold,
    isCanceled: () => boolean,
  ): Promise<InPlaceSaveResult> {
    const { index, version, encoding } = hold.session;
    const refusal = whyNotEditable(hold.session);
    if (refusal) throw new Refusal('not-editable', refusal);
    if (!index.complete) throw new Refusal('index-not-ready', '索引尚未建完，请稍候再保存');
    if (Number.isInteger(baseLineCount) && baseLineCount !== index.lineCount) {
      const counts = `编辑基准（${baseLineCount} 行）与当前文件（${index.lineCount} 行）`;
      throw new Refusal('base-mismatch', `${counts}不一致，请刷新后重试`);
    }
    const checked = validateOps(ops, index.lineCount);
    if (!checked.ok) throw new Refusal('invalid-ops', `编辑操作非法：${checked.error}`);
    const { plan } = checked;
    if (plan.empty) return { ok: true, noop: true, changed: false, lineCount: plan.baseLineCount };

    const isSameFile = () => isSameVersion(versionAt(path), version);
    if ((expectStamp && !isSameStamp(expectStamp, stampOf(version))) || !isSameFile())
      throw changedMeanwhile();
    const edits = encodeEdits(plan, encoding);
    await refuseFullDisk(path, index.size);

    const tell = (stage: SaveStage, progress: Partial<SaveProgress> = {}) =>
      registry.sendToViewsOf(path, 'book:save-progress', { path, stage, ...progress });
    tell('writing');
    const source = await open(path);
    let written: LineIndex;
    const { bytes: bytesWritten } = await writeNewFile(
      path,
      (write, cut) =>
        rewriteLines({ fd: source.fd, size: index.size }, edits, write, cut, {
          isCanceled,
          onProgress: ({ bytes, total }) => tell('writing', { bytes, total, ratio: bytes / total }),
        }),
      {
        async readBack(copy) {
          written = await indexOf(copy, encoding);
        },
        async replace(copy, target) {
          if (isCanceled()) throw new Refusal('canceled', '已取消');
          // Windows replaces no open file. Elsewhere the old one is gone when it is closed, which takes long for a large one.
          if (process.platform === 'win32') await source.close();
          tell('replacing');
          // From here to the new index nothing else runs: no window meets a closed file.
          if (!isSameFile()) throw changedMeanwhile();
          await replaceOpenFile(hold.session, copy, target);
          ctx.rebaseWatch(path);
          tell('rebuilding');
          readAnew(path, written);
        },
      },
    ).finally(() => void source.close().catch(() => {}));

    tell('shifting');
    const notes = await shiftedNotes(page, path, plan);
    const result = {
      ok: true,
      saved: true,
      changed: true,
      bytesWritten,
      lineCount: hold.session.index.lineCount,
      removed: plan.deleted,
      added: plan.inserted,
      delta: plan.changed.delta,
      windowStart: plan.changed.from,
      windowEnd: plan.changed.to,
      dataShift: notes.length === 0 ? 'ok' : 'failed',
      shiftNote: notes.join('；'),
      stamp: stampOf(hold.session.version),
    } as const;
    registry.sendToViewsOf(path, 'book:content-replaced', { ...result, path });
    return result;
  }

  function readAnew(path: string, written: LineIndex): void {
    try {
      registry.rewritten(path, written);
    } catch (error) {
      const message = `文件已保存，但索引重建失败：${sentenceOf(error)}。请刷新当前文件。`;
      throw new Refusal('reindex-failed', message, {
        saved: true,
        changed: true,
        bytesWritten: written.size,
      });
    }
  }

  async function refuseFullDisk(path: string, size: number): Promise<void> {
    const free = await freeBytes(dirname(path));
    const needed = size + SPACE_MARGIN_BYTES;
    if (free === null || free >= needed) return;
    const figures = `需要约 ${Math.ceil(needed / MIB)}MB，当前可用约 ${Math.floor(free / MIB)}MB`;
    throw new Refusal('no-space', `磁盘空间不足：${figures}`);
  }

  async function shiftedNotes(page: PageId, path: string, plan: EditPlan): Promise<string[]> {
    try {
      return await shiftReadingData(ctx.workspaces.projectStoreForWindow(page, path), path, plan);
    } catch (error) {
      return [`阅读数据存储不可用：${sentenceOf(error)}`];
    }
  }

  return {
    async save(page, request) {
      const { path, ops } = request;
      if (!path || !Array.isArray(ops)) return failure('bad-request', '缺少文件路径或编辑操作');
      if (savingPaths.has(path)) return failure('busy', '该文件正在保存，请稍候再试');
      if (!registry.isOpen(path)) return failure('not-open', '文件尚未打开或已关闭');
      const run = { canceled: false };
      savingPaths.set(path, run);
      // The file stays open until the end, even if its window closes.
      const hold = registry.hold(path, () => {});
      try {
        return await saveLocked(page, request, hold, () => run.canceled);
      } catch (error) {
        return failureOf(error);
      } finally {
        hold.release();
        savingPaths.delete(path);
      }
    },
    cancel(path) {
      const run = savingPaths.get(path);
      if (run) run.canceled = true;
      return run !== undefined;
    },
  };
}

/** Waits for nothing but its own microtasks. */
async function replaceOpenFile(session: BigFileSession, copy: string, target: string): Promise<void> {
  const known = session.index;
  session.close();
  try {
    await withRenameRetry(() => renameSync(copy, target), { sleep: () => {} });
  } catch (error) {
    try {
      session.reindex(known);
    } catch {
      // Why the file could not be replaced tells the person more.
    }
    const { code: cause } = error as NodeJS.ErrnoException;
    throw new Refusal('replace-failed', `替换原文件失败：${sentenceOf(error)}`, { cause });
  }
}

/** Closed, and complete. */
async function indexOf(path: string, encoding: EncodingId): Promise<LineIndex> {
  const index = new LineIndex(path, { encoding });
  try {
    for (;;) {
      const { done, scanned } = await index.buildAhead(INDEX_SLICE_BYTES);
      if (done) return index;
      if (scanned === 0) throw new Error('写入的副本被其他程序改动了，请再试一次');
    }
  } finally {
    index.close();
  }
}

async function freeBytesOf(folder: string): Promise<number | null> {
  const disk = await statfs(folder).catch(() => null);
  return disk && disk.bavail * disk.bsize;
}

function failure(code: SaveFailureCode, error: string, details: Partial<SaveFailure> = {}): SaveFailure {
  return { ok: false, code, error, ...details };
}

function failureOf(error: unknown): SaveFailure {
  if (error instanceof Refusal) return failure(error.code, error.message, error.details);
  if (error instanceof RewriteError) return failure(error.code, error.message, error.details);
  if (error instanceof NotReplaceableError) return failure('write-failed', '这个文件是只读的，不能保存修改');
  return failure('write-failed', sentenceOf(error));
}
