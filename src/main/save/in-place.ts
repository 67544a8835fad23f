/**
 * Saves edited lines into the file itself, those of a text as well as the cells of a table. A complete copy is written
 * beside it and takes its place in one step, once it is on the disk and only if the file is still the one that was edited.
 * Until then nothing has changed, and no window waits: reads go on from the old file.
 */

import { dirname } from 'node:path';
import { encodeEdits } from '../../bigfile/edited-lines.ts';
import { type ReadVersion, versionAt, versionOfOpen } from '../../bigfile/file-version.ts';
import { IndexClosedError, type LentFile, LineIndex } from '../../bigfile/line-index.ts';
import { writeNewFile } from '../../bigfile/new-file.ts';
import { removeOld, replaceFile } from '../../bigfile/replace-file.ts';
import { rewriteLines } from '../../bigfile/rewrite.ts';
import type {
  InPlaceSaveResult,
  SavedInPlace,
  SaveProgress,
  SaveRequest,
  SaveStage,
} from '../../bridge/families/edit.ts';
import type { PageId } from '../../bridge/transport.ts';
import { type FileStamp, haveSameLines, isSameVersion } from '../../core/app/file-version.ts';
import { sentenceOf } from '../../core/app/system-errors.ts';
import { type EditPlan, validateOps } from '../../core/edit/operations.ts';
import { PathMap } from '../../core/project/path-map.ts';
import type { EncodingId } from '../../core/text/encodings.ts';
import type { FileWatch } from '../app/file-watch.ts';
import type { FileRegistry } from '../files/open-files.ts';
import { type BigFileSession, INDEX_SLICE_BYTES } from '../files/session.ts';
import type { Hold } from '../files/sessions.ts';
import { freeBytesOf } from '../free-bytes.ts';
import type { Workspaces } from '../project/workspaces.ts';
import { appendGrowth, saveGrowing } from './growth.ts';
import { shiftReadingData } from './reading-data.ts';
import { changedMeanwhile, failure, failureOf, Refusal } from './refusal.ts';
import { ReplacedFiles } from './replaced-files.ts';
import { type Writer, writerOf } from './writers.ts';

export interface SavesContext extends Pick<FileWatch, 'rebaseWatch'> {
  readonly registry: Pick<
    FileRegistry,
    'isOpen' | 'sessionFor' | 'hold' | 'rebuildSession' | 'rewritten' | 'sendToViewsOf'
  >;
  /** The store that keeps what belongs to the file. */
  readonly workspaces: Pick<Workspaces, 'recordsOf' | 'moveFog'>;
  /** What the disk of a folder has left; null where that can't be told. */
  readonly freeBytes?: (folder: string) => Promise<number | null>;
  readonly writerOf?: (fd: number) => Promise<Writer>;
}

export interface Saves {
  /** Never fails: the answer says what went wrong. One save a file at a time. `linesStay`: other windows keep their rows. */
  save(
    page: PageId,
    request: SaveRequest,
    options?: { readonly linesStay?: boolean },
  ): Promise<InPlaceSaveResult>;
  /** False when no save of the file is under way. From the moment in which the file is replaced it comes too late. */
  cancel(path: string): boolean;
  /** To be awaited before the application ends: takes over what programs have appended to replaced files. */
  end(): Promise<void>;
}

/** The file in the turn in which it was replaced: a moment later it may have grown or be another one. */
interface Written {
  readonly version: ReadVersion;
  /** What the page is told of it. */
  readonly facts: Pick<SavedInPlace, 'lineCount' | 'bytesWritten' | 'stamp'>;
}

const MIB = 1024 * 1024;
/** The room that must be free beyond the size of the copy: as much again, and of a large file no more than this. */
const MOST_SPACE_MARGIN_BYTES = 64 * MIB;

/** Why the file's text can't be edited at all; undefined when it can. */
export function whyNotEditable({ detected }: BigFileSession): string | undefined {
  // Read as another encoding it looks almost right, and one character more would shift all that follow.
  return detected.supported ? undefined : `${detected.reason}，不能编辑。请先用其他程序把它存成 UTF-8`;
}

/** Why the file can't be saved now, as a sentence; undefined when nobody is known to write to it. */
export function whyNotNow(writer: Writer): string | undefined {
  if (writer === null || writer === 'unknown') return undefined;
  const name = writer.name ? `“${writer.name}”` : '另一个程序';
  return `${name}正在写入这个文件，保存会丢失它之后写入的内容。请先结束它的写入`;
}

export function createSaves(ctx: SavesContext): Saves {
  const running = new PathMap<{ canceled: boolean }>();
  const replaced = new ReplacedFiles();

  return {
    async save(page, request, { linesStay = false } = {}) {
      const { path, ops, baseLineCount } = request;
      if (!path || !Array.isArray(ops)) return failure('bad-request', '缺少文件路径或编辑操作');
      if (running.has(path)) return failure('busy', '该文件正在保存，请稍候再试');
      if (!ctx.registry.isOpen(path)) return failure('not-open', '文件尚未打开或已关闭');
      // A file that was deleted is written again, also when nothing is to be changed in it.
      if (ops.length === 0 && versionAt(path) !== null) {
        return { ok: true, noop: true, changed: false, lineCount: baseLineCount };
      }
      const run = { canceled: false };
      running.set(path, run);
      // The file stays open until the end, even if its window closes.
      const hold = ctx.registry.hold(path, () => {});
      try {
        const attempt = (isLast: boolean) =>
          new Save(ctx, replaced, hold, page, request, linesStay, () => run.canceled, isLast).run();
        const whileCounting = ({ indexedBytes: bytes, size: total, complete }: LineIndex) => {
          if (run.canceled) throw new Refusal('canceled', '已取消');
          const progress = { path, stage: 'rebuilding', bytes, total, ratio: bytes / total } as const;
          if (!complete) ctx.registry.sendToViewsOf(path, 'book:save-progress', progress);
        };
        return await saveGrowing(ctx.registry, hold, whileCounting, attempt);
      } catch (error) {
        return failureOf(error);
      } finally {
        hold.release();
        running.delete(path);
      }
    },
    cancel(path) {
      const run = running.get(path);
      if (run) run.canceled = true;
      return run !== undefined;
    },
    end: () => replaced.end(),
  };
}

/** One save, from the checks of the request to the news for all windows. */
class Save {
  readonly #ctx: SavesContext;
  readonly #replaced: ReplacedFiles;
  readonly #hold: Hold;
  readonly #page: PageId;
  readonly #request: SaveRequest;
  readonly #linesStay: boolean;
  readonly #isCanceled: () => boolean;
  /** The file was written to during each copy so far. */
  readonly #isLast: boolean;
  /** The version of the file that the edited lines come from. */
  #version: ReadVersion;
  /** Where the replaced file is, if it had to be moved aside. */
  #aside: string | null = null;
  readonly #stamp: FileStamp;
  readonly #index: LineIndex;
  readonly #encoding: EncodingId;
  readonly #writerOf: (fd: number) => Promise<Writer>;

  constructor(
    ctx: SavesContext,
    replaced: ReplacedFiles,
    hold: Hold,
    page: PageId,
    request: SaveRequest,
    linesStay: boolean,
    isCanceled: () => boolean,
    isLast: boolean,
  ) {
    this.#ctx = ctx;
    this.#replaced = replaced;
    this.#hold = hold;
    this.#page = page;
    this.#request = request;
    this.#linesStay = linesStay;
    this.#isCanceled = isCanceled;
    this.#isLast = isLast;
    const { version, stamp, index, encoding } = hold.session;
    this.#version = version;
    this.#stamp = stamp;
    this.#index = index;
    this.#encoding = request.encoding ?? encoding;
    this.#writerOf = ctx.writerOf ?? writerOf;
  }

  async run(): Promise<InPlaceSaveResult> {
    const { path } = this.#request;
    const { isOpen, sendToViewsOf } = this.#ctx.registry;
    const plan = this.#plan();
    const source = this.#index.lend();
    /** Its end is left to others once the file is replaced. */
    let isReplaced = false;
    try {
      if (!this.#isUntouched(source)) throw changedMeanwhile();
      await this.#refuseFullDisk();
      const written = await this.#replace(source, plan);
      isReplaced = true;
      const takeOver = this.#replaced.watch({
        ...{ path, old: source, aside: this.#aside, before: this.#version, saved: written.version },
        writerOf: this.#writerOf,
        isOpen: () => isOpen(path),
        onWritten: () => sendToViewsOf(path, 'book:old-file-written', { path }),
      });
      const result = await this.#finish(plan, written.facts);
      const isTakenOver = takeOver();
      // Until then Windows keeps the old file in the folder, which can't be deleted. Elsewhere that concerns nobody who saves.
      if (process.platform === 'win32') await isTakenOver;
      return result;
    } catch (error) {
      // Another window has had the file read anew: the next attempt copies from there.
      throw !isReplaced && error instanceof IndexClosedError ? changedMeanwhile() : error;
    } finally {
      if (!isReplaced) {
        source.giveBack();
        if (this.#aside !== null) removeOld(this.#aside);
      }
    }
  }

  #plan(): EditPlan {
    const { ops, expectStamp, baseLineCount } = this.#request;
    const refusal = whyNotEditable(this.#hold.session);
    if (refusal) throw new Refusal('not-editable', refusal);
    const { complete, lineCount } = this.#index;
    // Another window has had the file read anew at this very moment: the next attempt waits for its lines.
    if (!complete) throw changedMeanwhile();
    const fits = !expectStamp || haveSameLines(expectStamp, this.#stamp);
    const hasGrown = expectStamp && fits && baseLineCount < lineCount;
    if (Number.isInteger(baseLineCount) && baseLineCount !== lineCount && !hasGrown) {
      const counts = `编辑基准（${baseLineCount} 行）与当前文件（${lineCount} 行）`;
      throw new Refusal('base-mismatch', `${counts}不一致，请刷新后重试`);
    }
    const checked = validateOps(ops, lineCount);
    if (!checked.ok) throw new Refusal('invalid-ops', `编辑操作非法：${checked.error}`);
    if (!fits) throw changedMeanwhile();
    return checked.plan;
  }

  /** Nobody has written to the file since it was read. One that was deleted can be written again. */
  #isUntouched({ fd }: LentFile): boolean {
    return isSameVersion(versionAt(this.#request.path) ?? versionOfOpen(fd), this.#version);
  }

  async #refuseFullDisk(): Promise<void> {
    const { freeBytes = freeBytesOf } = this.#ctx;
    const folder = dirname(this.#request.path);
    const { size } = this.#index;
    const needed = size + Math.min(size, MOST_SPACE_MARGIN_BYTES);
    const hasRoom = (free: number | null) => free === null || free >= needed;
    if (hasRoom(await freeBytes(folder))) return;
    await this.#replaced.letGo(this.#version.device);
    const free = await freeBytes(folder);
    if (hasRoom(free)) return;
    const figures = `需要约 ${Math.ceil(needed / MIB)}MB，当前可用约 ${Math.floor(free! / MIB)}MB`;
    throw new Refusal('no-space', `磁盘空间不足：${figures}`);
  }

  async #replace(source: LentFile, plan: EditPlan): Promise<Written> {
    const { path } = this.#request;
    const findWriter = this.#lookForWriter(source);
    const [index, encoding] = [this.#index, this.#encoding];
    const textOf = (line: number) => {
      const read = index.readLine(line);
      return read && index.withoutEnding(line, read);
    };
    const edits = index.readAs(encoding, () => encodeEdits(plan, encoding, textOf));
    this.#tellStage('writing');
    let copied: LineIndex;
    let written: Written;
    await writeNewFile(
      path,
      (write, cut) =>
        rewriteLines(source, edits, write, cut, {
          isCanceled: this.#isCanceled,
          onProgress: ({ bytes, total }) =>
            this.#tellStage('writing', { bytes, total, ratio: bytes / total }),
        }),
      {
        model: source.fd,
        async readBack(copy) {
          copied = await indexOf(copy, encoding);
        },
        replace: async (copy, target) => {
          const reason = whyNotNow(await findWriter());
          if (reason !== undefined) throw new Refusal('in-use', reason);
          this.#tellStage('replacing');
          // From the replacement to the new index nothing else runs: no window reads the old lines as those of the new file.
          await replaceFile(copy, target, {
            check: () => this.#refuseLate(source, copy),
            onAside: (old) => {
              this.#aside = old;
            },
          }).catch(refuseReplacement);
          const saved = versionAt(path);
          // What the copy was given in the last moment is told as appended since.
          this.#ctx.rebaseWatch(path, saved && { ...saved, size: copied.size });
          this.#tellStage('rebuilding');
          written = this.#readAnew(copied);
        },
      },
    );
    return written!;
  }

  /**
   * A look takes longer than a small file does, so it begins beside the copying. Whoever has come during a longer copy is found
   * by another one at its end.
   */
  #lookForWriter({ fd }: LentFile): () => Promise<Writer> {
    let isOver = false;
    const first = this.#writerOf(fd).finally(() => {
      isOver = true;
    });
    return () => (isOver ? this.#writerOf(fd) : first);
  }

  /** In the last moment. A log that is written all the time would never leave one in which the copy has all of it. */
  #refuseLate(source: LentFile, copy: string): void {
    if (this.#isCanceled()) throw new Refusal('canceled', '已取消');
    if (this.#isUntouched(source)) return;
    const version = this.#isLast && appendGrowth(this.#request.path, source.fd, this.#version, copy);
    if (!version) throw changedMeanwhile();
    this.#version = version;
  }

  #readAnew(copied: LineIndex): Written {
    const bytesWritten = copied.size;
    try {
      this.#ctx.registry.rewritten(this.#request.path, copied, {
        linesMoved: !this.#linesStay,
      });
      const { index, stamp, version } = this.#hold.session;
      return { version, facts: { lineCount: index.lineCount, bytesWritten, stamp } };
    } catch (error) {
      const message = `文件已保存，但索引重建失败：${sentenceOf(error)}。请刷新当前文件。`;
      throw new Refusal('reindex-failed', message, { saved: true, changed: true, bytesWritten });
    }
  }

  async #finish(plan: EditPlan, facts: Written['facts']): Promise<InPlaceSaveResult> {
    this.#tellStage('shifting');
    const notes = await this.#shiftNotes(plan);
    const result = {
      ok: true,
      saved: true,
      changed: true,
      ...facts,
      removed: plan.deleted,
      added: plan.inserted,
      delta: plan.changed.delta,
      windowStart: plan.changed.from,
      windowEnd: plan.changed.to,
      dataShift: notes.length === 0 ? 'ok' : 'failed',
      shiftNote: notes.join('；'),
      baseLineCount: plan.baseLineCount,
    } as const;
    const { path } = this.#request;
    // Windows that follow the file may show more of it by now.
    const { lineCount, size: bytesWritten } = this.#hold.session.index;
    const now = { path, lineCount, bytesWritten, replaced: this.#stamp };
    this.#ctx.registry.sendToViewsOf(path, 'book:content-replaced', { ...result, ...now });
    return result;
  }

  async #shiftNotes(plan: EditPlan): Promise<string[]> {
    const { path } = this.#request;
    if (!this.#linesStay) this.#ctx.workspaces.moveFog(path);
    try {
      return await shiftReadingData(this.#ctx.workspaces.recordsOf(this.#page, path), plan);
    } catch (error) {
      return [`阅读数据存储不可用：${sentenceOf(error)}`];
    }
  }

  #tellStage(stage: SaveStage, progress: Partial<SaveProgress> = {}): void {
    const { path } = this.#request;
    this.#ctx.registry.sendToViewsOf(path, 'book:save-progress', { path, stage, ...progress });
  }
}

function refuseReplacement(error: unknown): never {
  if (error instanceof Refusal) throw error;
  const { code: cause } = error as NodeJS.ErrnoException;
  throw new Refusal('replace-failed', `替换原文件失败：${sentenceOf(error)}`, { cause });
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
