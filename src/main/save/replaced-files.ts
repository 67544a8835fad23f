/**
 * The files whose places saves have taken. A program that had one open may go on writing there, where nobody would ever read it:
 * what it appends goes behind the newest file at the path. What can't be taken over is told, and so is who writes on.
 */

import { setTimeout as pause } from 'node:timers/promises';
import { inDiskTurn } from '../../bigfile/disk-turns.ts';
import { isSameFilePath } from '../../core/project/identity.ts';
import { OldFileWatch, type ReplacedFile } from './old-file-watch.ts';

/** The room that old files may take together once newer ones have been replaced as well. */
const MOST_EARLIER_BYTES = 1024 ** 3;
const LONGEST_END_MS = 3000;

export class ReplacedFiles {
  /** The latest one comes last. */
  readonly #watches = new Set<OldFileWatch>();

  /** Answers what is to be called once the windows know of the save. It takes over what has been appended so far. */
  watch(file: ReplacedFile): () => Promise<void> {
    const earlier = [...this.#watches].filter(({ path }) => isSameFilePath(path, file.path));
    for (const each of earlier) each.follow(file.saved);
    const watch = new OldFileWatch(file, () => this.#watches.delete(watch));
    this.#watches.add(watch);
    this.#endLargest();
    void watch.lookAtOnce();
    return () => {
      for (const each of earlier) each.tellAgain();
      // What else of ours had the old file open is closed by now.
      return watch.lookAtOnce();
    };
  }

  /** The room on a disk is needed. */
  async letGo(device: bigint): Promise<void> {
    await Promise.all([...this.#watches].filter((each) => each.device === device).map((each) => each.end()));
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
      if (!each.isEarlier) continue;
      if (each.size <= room) room -= each.size;
      else void each.end();
    }
  }
}
