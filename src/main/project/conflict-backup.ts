/**
 * Keeps the annotations that a merge is about to change, outside every folder of a person's own. Backups are only
 * ever added: a backup file that can't be read is an error and stays as it is.
 */

import { join } from 'node:path';
import type { BackupReply } from '../../bridge/families/project.ts';
import { messageOf } from '../../core/app/faults.ts';
import { STORED_MAX_BYTES } from '../../core/project/stored-files.ts';
import { parseJson } from '../../core/project/stored-json.ts';
import { type StoredFile, storedFolder } from '../stored/stored-folder.ts';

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
  const folder = storedFolder(join(userDataDir, 'conflicts'));
  // Paths that begin alike share a file: every record names its own.
  const name = `${Buffer.from(path).toString('hex').slice(0, 32)}.json`;
  const record: ConflictBackupRecord = { time: now(), path, conflicts };
  try {
    const file = folder.file(name, STORED_MAX_BYTES.conflicts);
    await file.change(async () => {
      const records = [...(await readRecords(file)), record];
      return { reply: true, content: JSON.stringify(records, null, 2) };
    });
    return { ok: true, file: join(folder.path, name) };
  } catch (error) {
    return { ok: false, error: messageOf(error) };
  }
}

async function readRecords(file: StoredFile): Promise<readonly unknown[]> {
  const read = await file.readText();
  if (!read.found) {
    if (read.failure === null) return [];
    throw new Error(read.failure);
  }
  const parsed = parseJson(read.content);
  if (parsed.ok && Array.isArray(parsed.value)) return parsed.value;
  throw new Error('冲突备份文件已损坏，未改动');
}
