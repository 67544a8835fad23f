/** Small JSON records that the application keeps for itself, whole at every moment. */

import { basename, dirname } from 'node:path';
import { messageOf } from '../../core/app/faults.ts';
import { STORED_MAX_BYTES } from '../../core/project/stored-files.ts';
import { storedFolder } from './stored-folder.ts';

/**
 * Replaces the target by the data's JSON text, behind every earlier write to its folder. Settles with true once it has
 * finished, also when it failed: the failure is logged, and the target stays as it was.
 */
export async function writeJSONAtomic(target: string, data: unknown, tag = 'store'): Promise<true> {
  const content = JSON.stringify(data, null, 2);
  const file = storedFolder(dirname(target)).file(basename(target), STORED_MAX_BYTES.record);
  await file
    .change(async () => ({ reply: true, content }))
    .catch((error) => console.error(`[${tag}] 写入失败：${messageOf(error)}`));
  return true;
}
