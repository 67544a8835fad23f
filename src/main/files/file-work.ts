/** What is done with the archives of books and with large folders in threads of their own, by name. */

import { basename, dirname, join } from 'node:path';
import type { ImageNeighbors } from '../../bridge/families/files.ts';
import { imageSequence } from '../../core/image/sequence.ts';
import { readOrdinary } from '../ordinary-file.ts';
import { listDirEntries, listInsideRoot } from '../project/listing.ts';
import type { RunWork } from '../work-threads.ts';
import { readBookBytes, unpackArchive } from './archive.ts';

interface BookTexts {
  readonly names: readonly string[];
  /** In UTF-16 units. */
  readonly lengths: readonly number[];
  /** The texts in UTF-16, one behind the other. Each slice takes some milliseconds to be made a string. */
  readonly slices: Uint8Array[];
  /** The file itself, in memory that all threads share; null unless it is to be kept. */
  readonly archive: Uint8Array | null;
}

const SLICE_BYTES = 512 * 1024;

export const FILE_WORK = {
  async texts(path: string, keptBytes: number | null): Promise<BookTexts> {
    const archive = keptBytes === null ? null : await readOrdinary(path, keptBytes, { shared: true });
    const texts = await readBookBytes(archive ?? path);
    return {
      names: [...texts.keys()],
      lengths: Array.from(texts.values(), ({ length }) => length / 2),
      slices: sliced([...texts.values()]),
      archive,
    };
  },

  /** Null when the archive has no such entry. */
  async picture(archive: Uint8Array, entry: string): Promise<Uint8Array | null> {
    const bytes = Buffer.from(archive.buffer, archive.byteOffset, archive.length);
    return (await unpackArchive(bytes, (name) => name === entry)).get(entry) ?? null;
  },

  /** A folder of a workspace for the file tree, as JSON. */
  async list(root: string, dir: unknown): Promise<string> {
    return JSON.stringify(await listInsideRoot(root, dir));
  },

  /** The pictures beside this one as JSON: their paths are megabytes in a large folder. */
  async neighbors(path: string): Promise<string> {
    const folder = dirname(path);
    const { entries } = await listDirEntries(folder);
    const { names, index } = imageSequence(entries, basename(path));
    const neighbors: ImageNeighbors = { files: names.map((name) => join(folder, name)), index };
    return JSON.stringify(neighbors);
  },
} as const;

export type RunFileWork = RunWork<typeof FILE_WORK>;

function sliced(texts: readonly Buffer[]): Buffer[] {
  const slices: Buffer[] = [];
  let left = texts.reduce((sum, { length }) => sum + length, 0);
  let end = SLICE_BYTES;
  for (const text of texts) {
    for (let from = 0; from < text.length; ) {
      if (end === SLICE_BYTES) {
        // Memory of its own, which can change hands.
        slices.push(Buffer.allocUnsafeSlow(Math.min(SLICE_BYTES, left)));
        end = 0;
      }
      const copied = text.copy(slices.at(-1)!, end, from);
      from += copied;
      end += copied;
      left -= copied;
    }
  }
  return slices;
}
