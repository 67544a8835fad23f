/**
 * The files whose places saves have taken. A program that had one open may go on writing there, where nobody would ever read it:
 * what it appends goes behind the newest file at the path. What can't be taken over is told, and so is who writes on.
 */

import { setTimeout as pause } from 'node:timers/promises';
import { inDiskTurn } from '../../bigfile/disk-turns.ts';
import { isSameFilePath } from '../../core/project/identity.ts';
import { PathMap } from '../../core/project/path-map.ts';
import { OldFileWatch, type ReplacedFile, WATCHED_MS } from './old-file-watch.ts';

/** The room that old files may take together once newer ones have been replaced as well, but for those in which a program writes. */
const MOST_EARLIER_BYTES = 1024 ** 3;
const LONGEST_END_MS = 3000;
/** Making a file, such as a copy on a stick, takes so long at most, and this much more for each byte. */
const LONGEST_MAKING_MS = 3000;
const SLOWEST_MS_A_BYTE = 1 / 5000;

/** A file that a save has put at its path. */
interface SavedFile {
  readonly inode: bigint;
  readonly device: bigint;
  /** So many are the save's own, or were taken over from older files. */
  bytes: number;
}

export class ReplacedFiles {
  /** The latest one comes last. */
  readonly #watches = new Set<OldFileWatch>();
  /** The latest one of each path. */
  readonly #saved = new PathMap<SavedFile>();

  /** Answers what is to be called once the windows know of the save. It takes over what has been appended so far. */
  watch(file: ReplacedFile): () => Promise<void> {
    const { path, before } = file;
    const last = this.#saved.get(path);
    const ours = last?.inode === before.inode && last.device === before.device ? last : null;
    const isWritten = wasJustWritten(file, ours);
    const earlier = [...this.#watches].filter((each) => isSameFilePath(each.path, path));
    for (const each of earlier) each.follow(file.saved);
    const tellEarlier = () => {
      if (ours) for (const each of earlier) each.newerIsWritten();
    };
    if (isWritten) tellEarlier();

    const { inode, device, size } = file.saved;
    this.#saved.set(path, { inode, device, bytes: size });
    const watch = new OldFileWatch(file, {
      isOurs: ours !== null,
      isWritten,
      isLog: isWritten || earlier.some((each) => each.isWritten),
      onTakenOver: (bytes) => {
        const newest = this.#saved.get(path);
        if (newest) newest.bytes += bytes;
      },
      onWrittenBefore: tellEarlier,
      onEnd: () => this.#watches.delete(watch),
    });
    this.#watches.add(watch);
    this.#endLargest();
    void watch.lookAtOnce();
    return () => {
      for (const each of earlier) each.tellAgain();
      // What else of ours had the old file open is closed by now.
      return watch.lookAtOnce();
    };
  }

  /**
   * The room on a disk is needed. That of a file in which somebody has written stays taken for up to a minute after that, whoever has it
   * open.
   */
  async letGo(device: bigint): Promise<void> {
    const idle = [...this.#watches].filter((each) => each.device === device && !each.isWritten);
    await Promise.all(idle.map((each) => each.end()));
    // They are closed before it is the disk's turn again.
    await inDiskTurn(device, async () => {});
  }

  /** The application ends, and waits for no disk that hangs. */
  async end(): Promise<void> {
    const ended = Promise.all([...this.#watches].map((each) => each.end()));
    await Promise.race([ended, pause(LONGEST_END_MS, undefined, { ref: false })]);
  }

  #endLargest(): void {
    let room = MOST_EARLIER_BYTES;
    for (const each of [...this.#watches].reverse()) {
      if (!each.isEarlier || each.isWritten) continue;
      if (each.size <= room) room -= each.size;
      else void each.end();
    }
  }
}

/**
 * Whether another program had written there within the time of a watch, by the clock of that disk: most keep the file open, and go on
 * in the old one. Who has only made the file, as a copy is made, is done with it. Where the file system doesn't tell when that was,
 * whoever has written counts.
 */
function wasJustWritten({ before, saved }: ReplacedFile, ours: SavedFile | null): boolean {
  const msBetween = (one: bigint, other: bigint) => Number(one - other) / 1e6;
  if (Math.abs(msBetween(saved.modified, before.modified)) > WATCHED_MS) return false;
  if (ours) return before.size !== ours.bytes;
  return msBetween(before.modified, before.made) > LONGEST_MAKING_MS + before.size * SLOWEST_MS_A_BYTE;
}
