/**
 * Keeps the annotations that a merge is about to change, outside every folder of a person's own. Backups are only
 * ever added: a backup file that can't be read is an error and stays as it is.
 */

import { join } from 'node:path';
import type { BackupReply } from '../../bridge/families/project.ts';
import { messageOf, parseJson } from '../../core/project/json.ts';
import { replaceWithJSON } from '../atomic-json.ts';
import { defaultIO, readText } from './io.ts';
import { enqueue } from './write-queue.ts';

export interface ConflictBackupRecord {
  /** Milliseconds since the epoch. */
  readonly time: number;
  readonly path: string;
  readonly conflicts: readonly unknown[];
}

export async function saveConflictBackup(
  { userDataDir, now }: { readonly userDataDir: string; readonly now: () => number },
  path: string,
  conflicts: readonly unknown[],
): Promise<BackupReply> {
  if (!path || !Array.isArray(conflicts) || conflicts.length === 0) return { ok: false };
  const folder = join(userDataDir, 'conflicts');
  // Paths that begin alike share a file: every record names its own.
  const file = join(folder, `${Buffer.from(path).toString('hex').slice(0, 32)}.json`);
  const record: ConflictBackupRecord = { time: now(), path, conflicts };
  try {
    await enqueue(folder, async () => {
      await replaceWithJSON(file, [...(await readRecords(file)), record], 'conflicts');
    });
    return { ok: true, file };
  } catch (error) {
    return { ok: false, error: messageOf(error) };
  }
}

async function readRecords(file: string): Promise<readonly unknown[]> {
  const read = await readText(defaultIO(), file);
  if (!read.found) {
    if (read.failure === null) return [];
    throw new Error(read.failure);
  }
  const parsed = parseJson(read.content);
  if (parsed.ok && Array.isArray(parsed.value)) return parsed.value;
  throw new Error(`冲突备份文件已损坏，未改动：${file}`);
}
