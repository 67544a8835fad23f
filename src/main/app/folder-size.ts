/** How much a folder holds, for a report: bounded, and one look at the disk at a time. */

import { lstat, readdir } from 'node:fs/promises';
import path from 'node:path';
import { mayFail } from '../../core/app/faults.ts';

/** Files and folders together. */
const ENTRY_CAP = 20_000;

export interface FolderSize {
  readonly bytes: number;
  /** The cap was reached: there is more. */
  readonly truncated: boolean;
}

/** Follows no links. What can't be read counts nothing. */
export async function dirSize(dir: string, cap = ENTRY_CAP): Promise<FolderSize> {
  const folders = [dir];
  let bytes = 0;
  let seen = 0;
  for (let folder = folders.pop(); folder !== undefined; folder = folders.pop()) {
    for (const entry of await readdir(folder, { withFileTypes: true }).catch(() => [])) {
      if (++seen >= cap) return { bytes, truncated: true };
      const place = path.join(folder, entry.name);
      if (entry.isDirectory()) folders.push(place);
      else if (entry.isFile()) bytes += (await lstat(place).catch(mayFail))?.size ?? 0;
    }
  }
  return { bytes, truncated: false };
}
