/** What is done with the archives of books and with large folders in threads of their own, by name. */

import { basename, dirname, join } from 'node:path';
import type { ImageNeighbors } from '../../bridge/families/files.ts';
import { imageSequence } from '../../core/picture/sequence.ts';
import { listDirEntries, listInsideRoot } from '../project/list-folders.ts';
import type { RunWork } from '../work-threads.ts';
import { entryOf } from './archive.ts';

export const FILE_WORK = {
  /** A picture of a book. Null when the archive has none of this name. */
  picture: entryOf,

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
