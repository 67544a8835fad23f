/**
 * The first step of every open. It opens the file and reads what the others are about to look at, with the event loop going on: from a
 * slow disk each of these reads takes long, and every window would wait for it. Afterwards the system has them in memory. The others
 * get the very file that was opened, since some drives forget what was read of one that is opened again.
 */

import { inFolderTurn, inReadingTurn } from '../../bigfile/disk-turns.ts';
import { sampledParts } from '../../bigfile/file-version.ts';
import { type OpenedFile, openSoon } from '../../bigfile/opened-file.ts';
import { readAsync } from '../../bigfile/reads.ts';
import { PathMap } from '../../core/project/path-map.ts';
import { SCAN_CHUNK_BYTES } from '../../core/text/large-file-limits.ts';
import { type BigFileSession, partsToOpen } from './session.ts';

export interface OpenHow {
  /** False once nobody waits for the file any more. */
  readonly isWanted?: () => boolean;
  /** All of its lines will be counted anew, whatever is known of them. */
  readonly isAnew?: boolean;
}

/** `use` gets the file in the turn in which it is read, and may take it. Fails as the file system fails. */
export type ReadAhead = <Result>(
  path: string,
  use: (file: OpenedFile) => Result,
  how?: OpenHow,
) => Promise<Result>;

/** No person reads it: the page has gone on to what was chosen later. */
export const OVERTAKEN = '已经打开了其他文件';

interface Reader extends Required<OpenHow> {
  use(file: OpenedFile): void;
  fail(error: unknown): void;
}

/** `lastOf`: the session in which a path was read last. `read`: the system's own, but for tests. */
export function createReadAhead(
  lastOf: (path: string) => BigFileSession | undefined,
  read = readAsync,
): ReadAhead {
  /** Whoever waits for one file waits for the same reads. */
  const underWay = new PathMap<Reader[]>();

  async function readFor(path: string, readers: readonly Reader[]): Promise<void> {
    let file: OpenedFile | undefined;
    /** Who comes later begins anew. */
    const end = () => void (underWay.get(path) === readers && underWay.delete(path));
    const mustBeWanted = () => {
      if (readers.some(({ isWanted }) => isWanted())) return;
      end();
      throw new Error(OVERTAKEN);
    };
    try {
      file = await inFolderTurn(path, () => {
        mustBeWanted();
        return openSoon(path);
      });
      const { fd, version } = file;
      const bytes = Buffer.allocUnsafe(Math.min(SCAN_CHUNK_BYTES, version.size));
      // One at a time: others need the few threads that the system's calls have.
      for (const { position, length } of partsOf(path, file, readers)) {
        await inReadingTurn(path, () => {
          mustBeWanted();
          return read(fd, bytes, 0, length, position);
        });
      }
      end();
      for (const reader of readers) reader.use(file);
    } catch (error) {
      end();
      for (const reader of readers) reader.fail(error);
    } finally {
      file?.closeUnlessTaken();
    }
  }

  function partsOf(path: string, { version }: OpenedFile, readers: readonly Reader[]) {
    const isAnew = readers.some((reader) => reader.isAnew);
    const last = lastOf(path);
    const parts = partsToOpen(version.size, last?.indexFor(version), isAnew);
    const hasGrown = last !== undefined && last.version.size < version.size;
    // The encoding that a person has chosen holds as long as the file begins as it did.
    return last?.userChosenEncoding && hasGrown ? [...parts, ...sampledParts(last.version.size)] : parts;
  }

  return (path, use, { isWanted = () => true, isAnew = false } = {}) =>
    new Promise((done, fail) => {
      const reader: Reader = {
        isWanted,
        isAnew,
        fail,
        use(file) {
          try {
            if (!isWanted()) throw new Error(OVERTAKEN);
            done(use(file));
          } catch (error) {
            fail(error);
          }
        },
      };
      const readers = underWay.get(path);
      if (readers) return void readers.push(reader);
      const first = [reader];
      underWay.set(path, first);
      void readFor(path, first);
    });
}
