/**
 * Files whose place a save has taken. A program that had one open may go on writing there, where nobody would ever read it:
 * what it appends goes behind the saved file. What can't be taken over is told, and so is who writes on.
 */

import { appendFileSync, closeSync, constants, openSync } from 'node:fs';
import {
  beginsWith,
  type Fate,
  fateOfOpen,
  latestAlike,
  type ReadVersion,
  readVersionOf,
  versionOfOpen,
} from '../../bigfile/file-version.ts';
import type { LentFile } from '../../bigfile/line-index.ts';
import { restOf } from '../../bigfile/reads.ts';
import { removeOld } from '../../bigfile/replace-file.ts';
import { mayFail } from '../../core/app/faults.ts';
import { PathMap } from '../../core/project/path-map.ts';
import type { Writer } from './writers.ts';

export interface ReplacedFile {
  readonly path: string;
  readonly old: LentFile;
  /** Where it is now, on Windows. It stands there as long as anybody has it open, and its folder can't be deleted. */
  readonly aside: string | null;
  /** The old file as it was copied, and what has taken its place. */
  readonly before: ReadVersion;
  readonly saved: ReadVersion;
  readonly writerOf: (fd: number) => Promise<Writer>;
  /** What a program writes there may be lost. Called once at most. */
  readonly onWritten: () => void;
}

/** After each thing that was taken over, the time begins anew. */
const WATCHED_MS = 60_000;
const LOOK_MS = 1000;
/** To Node.js for Windows: opens only what nobody else has open. */
const ALONE = 0x10000000;

export class ReplacedFiles {
  readonly #watched = new PathMap<Watch>();

  /** Answers what takes over at once what has been appended so far. */
  watch(file: ReplacedFile): () => void {
    this.letGo(file.path);
    const watch = new Watch(file, () => this.#watched.delete(file.path));
    this.#watched.set(file.path, watch);
    watch.lookAtOnce();
    // What else of ours has the old file open is closed meanwhile.
    return () => watch.lookAtOnce();
  }

  /** Their room on the disk is needed: that of one path, or of all. */
  letGo(path?: string): void {
    for (const each of path === undefined ? this.#watched.paths() : [path]) this.#watched.get(each)?.end();
  }
}

class Watch {
  readonly #file: ReplacedFile;
  readonly #onEnd: () => void;
  readonly #timer: NodeJS.Timeout;
  #old: Pick<LentFile, 'fd' | 'giveBack'>;
  /** The old file, as far as it was taken over. */
  #version: ReadVersion;
  #looksLeft = WATCHED_MS / LOOK_MS;
  #last: Fate = 'same';
  #isTold = false;
  #isOver = false;

  constructor(file: ReplacedFile, onEnd: () => void) {
    this.#file = file;
    this.#onEnd = onEnd;
    this.#old = file.old;
    this.#version = file.before;
    this.#timer = setInterval(() => this.#look(), LOOK_MS).unref();
  }

  lookAtOnce(): void {
    this.takeOver();
    this.#endWhereAlone();
  }

  /**
   * What has become of the old file since the last look, for all who ask. "grown": that stands in the saved file now.
   * "replaced": it was written over, or the saved file is no longer there to take anything.
   */
  takeOver(): Fate {
    const old = this.#old;
    const { path, saved } = this.#file;
    if (this.#isOver) return 'same';
    this.#version = latestAlike(old.fd, this.#version);
    const fate = fateOfOpen(old.fd, this.#version);
    if (fate !== 'grown') return fate;
    const end = appendTo(path, saved, old.fd, this.#version.size);
    if (end === null) return 'replaced';
    this.#version = readVersionOf(old.fd, end);
    return 'grown';
  }

  #look(): void {
    const fate = this.takeOver();
    if (fate === 'grown') this.#looksLeft = WATCHED_MS / LOOK_MS;
    // Whoever writes a file over empties it first, and may be at it still.
    const isLost = fate === 'replaced' && this.#last === 'replaced';
    this.#last = fate;
    if (--this.#looksLeft === 0 || isLost) this.end();
    else this.#endWhereAlone();
    if (fate === 'grown' && !this.#isOver) void this.#tellWriter().catch(mayFail);
  }

  /** Where no other program has the old file open, nothing is written there any more. Only Windows tells. */
  #endWhereAlone(): void {
    const { aside } = this.#file;
    if (aside === null || this.#isOver) return;
    this.#old.giveBack();
    const alone = openIfPossible(aside, ALONE);
    const old = alone ?? openIfPossible(aside);
    if (old !== null) this.#old = { fd: old, giveBack: () => closeSync(old) };
    if (alone !== null) this.end();
    else if (old === null) this.#close();
  }

  /** Most are done by then. */
  async #tellWriter(): Promise<void> {
    if (!this.#isTold && (await this.#file.writerOf(this.#old.fd)) !== null) this.#tell();
  }

  #tell(): void {
    if (!this.#isTold) this.#file.onWritten();
    this.#isTold = true;
  }

  end(): void {
    if (this.#isOver) return;
    if (this.takeOver() === 'replaced') this.#tell();
    this.#old.giveBack();
    this.#close();
  }

  #close(): void {
    clearInterval(this.#timer);
    this.#isOver = true;
    if (this.#file.aside !== null) removeOld(this.#file.aside);
    this.#onEnd();
  }
}

function openIfPossible(path: string, flags = 0): number | null {
  try {
    return openSync(path, constants.O_RDONLY | flags);
  } catch (error) {
    return mayFail(error);
  }
}

/** Answers how much of the old file is taken over then; null when the saved file can't take it any more. */
function appendTo(path: string, saved: ReadVersion, old: number, from: number): number | null {
  let end = from;
  let file: number | undefined;
  try {
    file = openSync(path, constants.O_RDWR | constants.O_APPEND | (constants.O_NONBLOCK ?? 0));
    const { device, inode } = versionOfOpen(file);
    // Into other lines a program may be writing at this moment, and ours would stand between its own.
    if (device !== saved.device || inode !== saved.inode || !beginsWith(file, saved)) return null;
    for (const piece of restOf(old, from)) {
      appendFileSync(file, piece);
      end += piece.length;
    }
    return end;
  } catch (error) {
    // A full disk, for example: the rest is tried again.
    mayFail(error);
    return end > from ? end : null;
  } finally {
    if (file !== undefined) closeSync(file);
  }
}
