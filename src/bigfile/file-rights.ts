/**
 * The rights of a file that takes the place of another one. Whoever could read and write the old file can do so with the new
 * one, and nobody else can, not even while it is being written.
 */

import { execFile } from 'node:child_process';
import { fstatSync, type Stats } from 'node:fs';
import { type FileHandle, open, rm } from 'node:fs/promises';
import { promisify } from 'node:util';
import { mayFail } from '../core/app/faults.ts';

export interface OldFile extends Pick<Stats, 'uid' | 'gid' | 'mode'> {
  /** It may be open and have no name any more. */
  readonly path: string;
}

const RIGHTS = 0o777;
const OWNERS_RIGHTS = 0o700;
/** Leaves an owner as it is. */
const SAME = -1;

const run = promisify(execFile);

export function oldFileOf(fd: number): OldFile {
  const { uid, gid, mode } = fstatSync(fd);
  return { uid, gid, mode, path: `/proc/${process.pid}/fd/${fd}` };
}

/** `file`: new and empty, at the path. Answers what is to be written to in its place. */
export async function takeOver(file: FileHandle, path: string, old: OldFile): Promise<FileHandle> {
  const { uid, gid, mode } = old;
  const isUsual = ((await file.stat()).mode & RIGHTS) === (mode & RIGHTS);
  let own = file;
  if (!isUsual) {
    // Whoever has opened the first one could read it for ever.
    await file.close();
    await rm(path);
    own = await open(path, 'wx', mode & OWNERS_RIGHTS);
  }
  // Few systems let a person give a file away. Its group may still be one of theirs.
  await own.chown(uid, gid).catch(() => own.chown(SAME, gid).catch(mayFail));
  if (!isUsual && !(await copyRights(old.path, path))) await own.chmod(mode & RIGHTS).catch(mayFail);
  return own;
}

/**
 * With the access list, if the file has one: the mode alone shows the most that the list allows anybody as the rights of the
 * group. False where the system can't.
 */
async function copyRights(from: string, to: string): Promise<boolean> {
  if (process.platform !== 'linux') return false;
  return run('cp', ['--attributes-only', '--preserve=mode', '--', from, to]).then(
    () => true,
    () => false,
  );
}
