/**
 * Writes a new file beside its place and puts it there once it is complete and on the disk. What stood there before
 * stays until then, also when the writing fails or the process ends. A file that is being read is never a target, nor is
 * anything that isn't an ordinary file or may not be written.
 */

import { randomUUID } from 'node:crypto';
import { constants, rmSync } from 'node:fs';
import { access, type FileHandle, open, realpath, rename, rm, stat } from 'node:fs/promises';
import { dirname, join } from 'node:path';

/** Appends bytes to the new file. */
export type Write = (bytes: Uint8Array) => Promise<void>;

export interface NewFileOptions {
  /** Puts the finished file in place. A caller may pass one that tries again while the target is held. */
  readonly replace?: (from: string, to: string) => Promise<unknown>;
}

/** What is being written at this moment. */
const unfinished = new Set<string>();
process.on('exit', () => {
  for (const file of unfinished) rmSync(file, { force: true });
});

/** Answers what `fill` answers, and the number of bytes written. */
export async function writeNewFile<Result>(
  target: string,
  fill: (write: Write) => Promise<Result>,
  { replace = rename }: NewFileOptions = {},
): Promise<{ readonly result: Result; readonly bytes: number }> {
  // A link stays one: the file it leads to is replaced.
  const path = await realpath(target).catch(() => target);
  // Not the target's name with an ending: that could be longer than the file system allows.
  const temporary = join(dirname(path), `.kovi-${randomUUID()}.tmp`);
  const file = await open(temporary, 'wx', await modeToReplace(path));
  unfinished.add(temporary);
  let bytes = 0;
  try {
    const result = await fill(async (part) => {
      await writeAll(file, part);
      bytes += part.length;
    });
    await file.sync();
    await file.close();
    await replace(temporary, path);
    return { result, bytes };
  } catch (error) {
    await file.close().catch(() => {});
    await rm(temporary, { force: true }).catch(() => {});
    throw error;
  } finally {
    unfinished.delete(temporary);
  }
}

const ANYONE_MAY_WRITE = 0o222;

/** The rights that a new file takes over from the one it replaces; undefined where there is none. */
async function modeToReplace(path: string): Promise<number | undefined> {
  const old = await stat(path).catch(() => null);
  if (!old) return undefined;
  // A rename would put a file in the place of a device, or of what its owner has protected.
  if (!old.isFile()) throw new Error('那里已有一个同名的文件夹或设备，请换一个文件名');
  const isWritable = await access(path, constants.W_OK).then(
    () => (old.mode & ANYONE_MAY_WRITE) !== 0,
    () => false,
  );
  if (!isWritable) throw new Error('那里已有一个同名的只读文件，请换一个文件名');
  return old.mode & 0o777;
}

async function writeAll(file: FileHandle, bytes: Uint8Array): Promise<void> {
  for (let done = 0; done < bytes.length; ) done += (await file.write(bytes, done)).bytesWritten;
}

/** Whether two paths lead to the very same file. A file that doesn't exist is none. */
export async function isSameFile(one: string, other: string): Promise<boolean> {
  const [first, second] = await Promise.all(
    [one, other].map((path) => stat(path, { bigint: true }).catch(() => null)),
  );
  if (!first || !second) return false;
  if (first.ino !== 0n && second.ino !== 0n) return first.dev === second.dev && first.ino === second.ino;
  const [firstPath, secondPath] = await Promise.all([realpath(one), realpath(other)]);
  return inCaseOfPlatform(firstPath!) === inCaseOfPlatform(secondPath!);
}

function inCaseOfPlatform(path: string): string {
  return process.platform === 'win32' || process.platform === 'darwin' ? path.toLowerCase() : path;
}

export async function refuseSource(source: string, target: string): Promise<void> {
  if (await isSameFile(source, target)) throw new Error('不能写入原文件本身，请换一个文件名');
}
