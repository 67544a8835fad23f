/**
 * Writes a new file beside its place and puts it there once it is complete and on the disk. What stood there before
 * stays until then, also when the writing fails. A file that is being read is never a target.
 */

import { type FileHandle, open, realpath, rename, rm, stat } from 'node:fs/promises';
import { dirname, join } from 'node:path';

/** Appends bytes to the new file. */
export type Write = (bytes: Uint8Array) => Promise<void>;

export interface NewFileOptions {
  /** Puts the finished file in place. A caller may pass one that tries again while the target is held. */
  readonly replace?: (from: string, to: string) => Promise<unknown>;
}

let files = 0;

/** Answers what `fill` answers, and the number of bytes written. */
export async function writeNewFile<Result>(
  target: string,
  fill: (write: Write) => Promise<Result>,
  { replace = rename }: NewFileOptions = {},
): Promise<{ readonly result: Result; readonly bytes: number }> {
  // A link stays one: the file it leads to is replaced.
  const path = await realpath(target).catch(() => target);
  // Not by the target's name: with anything added, a long one would be too long.
  const temporary = join(dirname(path), `.kovi-${process.pid}-${++files}.tmp`);
  const mode = await stat(path).then(
    (old) => old.mode & 0o777,
    () => undefined,
  );
  const file = await open(temporary, 'wx', mode);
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
  }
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
