/** The room that a disk has left. */

import { statfs } from 'node:fs/promises';
import { mayFail } from '../core/app/faults.ts';

/** Null where that can't be told: network places often say that they have no blocks at all, which doesn't mean that they are full. */
export async function freeBytesOf(folder: string): Promise<number | null> {
  const disk = await statfs(folder).catch(mayFail);
  return disk && disk.blocks > 0 ? disk.bavail * disk.bsize : null;
}
