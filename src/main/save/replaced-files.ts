/**
 * Files whose place a save has taken. A program that had one open may go on writing there, where nobody would ever read it:
 * what it appends goes behind the saved file. What can't be taken over is told, and so is who writes on.
 */

import { inTurn } from '../../bigfile/disk-turns.ts';
import { isSameFilePath } from '../../core/project/identity.ts';
import { OldFileWatch, type ReplacedFile } from './old-file-watch.ts';

export class ReplacedFiles {
  readonly #watches = new Set<OldFileWatch>();

  /** Answers what is to be called once the windows know of the save. It takes over what has been appended so far. */
  watch(file: ReplacedFile): () => Promise<void> {
    const watch = new OldFileWatch(file, () => this.#watches.delete(watch));
    this.#watches.add(watch);
    void watch.lookAtOnce();
    // What else of ours had the old file open is closed by then.
    return () => watch.lookAtOnce();
  }

  /** The room on a disk is needed: that of one path, or of all. */
  async letGo(device: bigint, path?: string): Promise<void> {
    const isMeant = (each: OldFileWatch) =>
      each.device === device && (path === undefined || isSameFilePath(each.path, path));
    await Promise.all([...this.#watches].filter(isMeant).map((each) => each.end()));
    // They are closed before it is the disk's turn again.
    await inTurn(device, async () => {});
  }
}
