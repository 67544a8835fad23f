/**
 * The watch over one file whose place a save has taken, for as long as a program may go on writing there. It looks at the disk
 * when it is that disk's turn, holds up nobody, and ends with the disk.
 */

import { constants } from 'node:fs';
import { open, readdir, realpath } from 'node:fs/promises';
import { dirname, join } from 'node:path';
import { inDiskTurn } from '../../bigfile/disk-turns.ts';
import { type ReadVersion, versionOfOpenSoon, versionSoon } from '../../bigfile/file-version.ts';
import type { LentFile } from '../../bigfile/line-index.ts';
import { removeOld } from '../../bigfile/replace-file.ts';
import { mayFail } from '../../core/app/faults.ts';
import { type TakenOver, takeOver } from './take-over.ts';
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
  /** Whether any window has the path open. */
  readonly isOpen: () => boolean;
  /** What a program writes there may be lost. */
  readonly onWritten: () => void;
}

interface OpenFile {
  readonly fd: number;
  close(): Promise<void>;
}

/** A program that writes less often loses what it writes. After each thing that was taken over, the time begins anew. */
export const WATCHED_MS = 60_000;
const LOOK_MS = 1000;
/** Is taken over in one turn of the disk. A save that waits for the next one is held up no longer, however fast a log grows. */
const TURN_BYTES = 16 * 1024 * 1024;
/** To Node.js for Windows: opens only what nobody else has open. */
const ALONE = 0x10000000;

interface WatchOptions {
  /** An earlier save has made the file. */
  readonly isOurs: boolean;
  /** Another program has written there of late, and may go on. */
  readonly isWritten: boolean;
  /** It has written there or to an older file. One that was started anew meanwhile has this one open, though it hasn't written yet. */
  readonly isLog: boolean;
  /** So many bytes stand behind the newest file now. */
  readonly onTakenOver: (bytes: number) => void;
  /** A program had written there before the file was replaced, as is found out only now. */
  readonly onWrittenBefore: () => void;
  readonly onEnd: () => void;
}

export class OldFileWatch {
  readonly #file: ReplacedFile;
  readonly #options: WatchOptions;
  readonly #timer: NodeJS.Timeout;
  #old: OpenFile;
  /** The old file, as far as it was taken over. */
  #known: ReadVersion;
  /** What stands at the path now. */
  #saved: ReadVersion;
  #looksLeft = WATCHED_MS / LOOK_MS;
  /** There was nothing at the last look to which anything could be added. */
  #wasLost = false;
  #isAsking = false;
  #isEarlier = false;
  #isWritten: boolean;
  /** A program has gone on writing there. */
  #hasGrown = false;
  /** There is more to be taken over at once. */
  #isBehind = false;
  #isTold = false;
  #isOver = false;

  constructor(file: ReplacedFile, options: WatchOptions) {
    this.#file = file;
    this.#options = options;
    this.#isWritten = options.isWritten;
    // Closed when it is the disk's turn again.
    this.#old = { fd: file.old.fd, close: async () => file.old.giveBack() };
    this.#known = file.before;
    this.#saved = file.saved;
    this.#timer = setInterval(() => void this.#lookAgain(), LOOK_MS).unref();
  }

  get path(): string {
    return this.#file.path;
  }

  get device(): bigint {
    return this.#known.device;
  }

  /** The room that the old file takes. */
  get size(): number {
    return this.#known.size;
  }

  /** Whether a program has written there of late, and may go on. */
  get isWritten(): boolean {
    return this.#isWritten;
  }

  /** Whether the file that took its place has been replaced as well. */
  get isEarlier(): boolean {
    return this.#isEarlier;
  }

  /**
   * What is appended to the old file belongs behind this one from now on. Where the old one stands in the folder for all to see, it
   * goes unless somebody writes there.
   */
  follow(saved: ReadVersion): void {
    this.#saved = saved;
    this.#wasLost = false;
    if (this.#isEarlier) return;
    this.#isEarlier = true;
    this.#leaveFolder();
  }

  /** A newer file was written to as well. Whoever had written to one of ours has found it at the path, and so the newer one. */
  newerIsWritten(): void {
    if (!this.#options.isOurs || !this.#isWritten || this.#hasGrown) return;
    this.#isWritten = false;
    this.#leaveFolder();
  }

  #leaveFolder(): void {
    void this.#inDiskTurn(async () => {
      if (this.#isWritten || !(await hasHiddenCopy(this.path, this.#old.fd).catch(mayFail))) return;
      const { fate, isRestLeft } = await this.#takeOver();
      if (!this.#isWritten && fate !== 'replaced' && !isRestLeft) await this.#close();
    });
  }

  /** Whoever has a newer file on the screen hears of the writer too. */
  tellAgain(): void {
    if (this.#isTold) this.#file.onWritten();
  }

  lookAtOnce(): Promise<void> {
    return this.#inDiskTurn(async () => {
      await this.#takeOver();
      await this.#endWhereAlone();
    });
  }

  end(): Promise<void> {
    return this.#inDiskTurn(() => this.#end());
  }

  async #lookAgain(): Promise<void> {
    if (this.#isAsking) return;
    this.#isAsking = true;
    do await this.#inDiskTurn(() => this.#look());
    while (this.#isBehind && !this.#isOver);
    this.#isAsking = false;
  }

  /** Never fails. From a disk that is gone nothing is left to be taken over. */
  #inDiskTurn(ask: () => Promise<void>): Promise<void> {
    return inDiskTurn(this.device, async () => {
      if (!this.#isOver) await ask();
    }).catch((error) => {
      mayFail(error);
      return this.#close();
    });
  }

  async #look(): Promise<void> {
    const { fate } = await this.#takeOver();
    if (fate === 'grown') this.#looksLeft = WATCHED_MS / LOOK_MS;
    const wasLost = this.#wasLost;
    this.#wasLost = fate === 'replaced' || (await versionSoon(this.path)) === null;
    // Whoever writes a file over empties or removes it first, and may be at it still.
    const isLost = wasLost && this.#wasLost;
    // A disk can't be taken out while anything on it is open.
    const isForNobody = !this.#isWritten && !this.#options.isLog && !this.#file.isOpen();
    if (--this.#looksLeft === 0 || isLost || isForNobody) await this.#end();
    else await this.#endWhereAlone();
    if (fate === 'grown' && !this.#isOver) await this.#tellWriter();
  }

  async #takeOver(mostBytes = TURN_BYTES): Promise<TakenOver> {
    const taken = await takeOver(this.#old.fd, this.#known, this.#file.path, this.#saved, mostBytes);
    const hasGrown = taken.fate === 'grown';
    if (hasGrown) {
      this.#options.onTakenOver(taken.known.size - this.#known.size);
      this.#isWritten = true;
      // A share may tell of a line only once the file has been replaced. The clock is that of the disk.
      if (taken.known.modified > this.#file.saved.modified) this.#hasGrown = true;
      else this.#options.onWrittenBefore();
    }
    this.#known = taken.known;
    this.#isBehind = hasGrown && taken.isRestLeft;
    return taken;
  }

  /** Where no other program has the old file open, nothing is written there any more. Only Windows tells. */
  async #endWhereAlone(): Promise<void> {
    const { aside } = this.#file;
    if (aside === null) return;
    await this.#old.close();
    const alone = await open(aside, constants.O_RDONLY | ALONE).catch(mayFail);
    const old = alone ?? (await open(aside, constants.O_RDONLY).catch(mayFail));
    if (old !== null) this.#old = old;
    if (alone !== null) await this.#end();
    else if (old === null) await this.#close();
  }

  /** Most are done by then. A window that shows the file later hears of it with the next thing that is written. */
  async #tellWriter(): Promise<void> {
    if (this.#isTold || !this.#file.isOpen()) return;
    if ((await this.#file.writerOf(this.#old.fd).catch(mayFail)) !== null) this.#tell();
  }

  #tell(): void {
    if (!this.#isTold) this.#file.onWritten();
    this.#isTold = true;
  }

  async #end(): Promise<void> {
    const { fate, isRestLeft } = await this.#takeOver(Number.POSITIVE_INFINITY);
    if (fate === 'replaced' || isRestLeft) this.#tell();
    await this.#close();
  }

  async #close(): Promise<void> {
    if (this.#isOver) return;
    this.#isOver = true;
    clearInterval(this.#timer);
    await this.#old.close().catch(mayFail);
    if (this.#file.aside !== null) removeOld(this.#file.aside);
    this.#options.onEnd();
  }
}

/** As the file systems of FUSE and NFS call a file that was deleted or replaced, as long as anybody has it open. */
const HIDDEN_COPY = /^\.(fuse_hidden|nfs)/;

/** Links to the old file under other names are no copies. */
async function hasHiddenCopy(path: string, old: number): Promise<boolean> {
  const { inode } = await versionOfOpenSoon(old);
  const folder = dirname(await realpath(path));
  for (const name of await readdir(folder)) {
    if (HIDDEN_COPY.test(name) && (await versionSoon(join(folder, name)))?.inode === inode) return true;
  }
  return false;
}
