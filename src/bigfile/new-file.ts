/**
 * Writes a new file beside its place and puts it there once it is complete and on the disk. What stood there before
 * stays until then, also when the writing fails or the process ends. A file that is being read is never a target, nor is
 * anything that isn't an ordinary file or may not be written.
 */

import { createHash, randomUUID } from 'node:crypto';
import { constants, rmSync, type Stats } from 'node:fs';
import { access, type FileHandle, open, readdir, readlink, realpath, rm, stat } from 'node:fs/promises';
import { hostname } from 'node:os';
import { dirname, join, resolve } from 'node:path';
import { mayFail } from '../core/app/faults.ts';
import { foldCase } from '../core/project/paths.ts';
import { oldFileOf, takeOver } from './file-rights.ts';
import { withoutFirst } from './reads.ts';
import { replaceFile } from './replace-file.ts';

/** Appends bytes to the new file. */
export type Write = (...parts: readonly Uint8Array[]) => Promise<void>;
/** Takes so many bytes off its end. */
export type Cut = (bytes: number) => Promise<void>;

export interface NewFileOptions {
  /** Reads the complete file back while it goes to the disk. */
  readonly readBack?: (file: string) => Promise<unknown>;
  /** An open file, whose rights and owner the new one gets where none is at the place. */
  readonly model?: number;
  /** Puts the finished file in place. A caller that does more in this moment passes one around `replaceFile`. */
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
  fill: (write: Write, cut: Cut) => Promise<Result>,
  { readBack, model, replace = replaceFile }: NewFileOptions = {},
): Promise<{ readonly result: Result; readonly bytes: number }> {
  const path = await behindLinks(target);
  // Not the target's name with an ending: that could be longer than the file system allows.
  const temporary = join(dirname(path), `.kovi-${MACHINE}-${process.pid}-${randomUUID()}.tmp`);
  const there = await fileToReplace(path);
  const old = there ? { ...there, path } : model === undefined ? undefined : oldFileOf(model);
  await removeAbandoned(dirname(path));
  let file = await open(temporary, 'wx');
  unfinished.add(temporary);
  let bytes = 0;
  try {
    if (old) file = await takeOver(file, temporary, old);
    const result = await fill(
      async (...parts) => {
        bytes += await writeAll(file, parts, bytes);
      },
      async (less) => {
        bytes -= less;
        await file.truncate(bytes);
      },
    );
    await Promise.all([file.sync(), readBack?.(temporary)]);
    await file.close();
    await replace(temporary, path);
    return { result, bytes };
  } catch (error) {
    await file.close().catch(mayFail);
    await rm(temporary, { force: true }).catch(mayFail);
    throw error;
  } finally {
    unfinished.delete(temporary);
  }
}

/** The most links that the system follows in one path. */
const MOST_LINKS = 40;

/** A link stays one: what is written is the file that it leads to, also when there is none now. */
async function behindLinks(path: string, left = MOST_LINKS): Promise<string> {
  try {
    return await realpath(path);
  } catch {
    const next = await readlink(path).catch(mayFail);
    if (next === null || left === 0) return path;
    return behindLinks(resolve(await realpath(dirname(path)), next), left - 1);
  }
}

const ANYONE_MAY_WRITE = 0o222;
/** In such a folder only its owner and that of a file may replace the file. */
const STICKY = 0o1000;

const OBSTACLES = {
  'no-file': '那里已有一个同名的文件夹或设备，请换一个文件名',
  'read-only': '那里已有一个同名的只读文件，请换一个文件名',
  'closed-folder': '这个文件夹不允许写入，请换一个文件夹',
} as const;

export class NotReplaceableError extends Error {
  constructor(readonly obstacle: keyof typeof OBSTACLES) {
    super(OBSTACLES[obstacle]);
  }
}

const may = (path: string, mode: number) =>
  access(path, mode).then(
    () => true,
    () => false,
  );

/** Undefined where there is none. */
async function fileToReplace(path: string): Promise<Stats | undefined> {
  const old = await stat(path).catch(mayFail);
  if (!old) return undefined;
  // A rename would put a file in the place of a device, or of what its owner has protected.
  if (!old.isFile()) throw new NotReplaceableError('no-file');
  if ((old.mode & ANYONE_MAY_WRITE) === 0 || !(await may(path, constants.W_OK))) {
    throw new NotReplaceableError('read-only');
  }
  return old;
}

/** What keeps a new file from taking the place of the one that is there; null when nothing does. */
export async function obstacleAt(path: string): Promise<NotReplaceableError['obstacle'] | null> {
  const target = await behindLinks(path);
  try {
    const old = await fileToReplace(target);
    const folder = dirname(target);
    const { mode, uid } = await stat(folder);
    const user = process.geteuid?.() ?? 0;
    const isKept = (mode & STICKY) !== 0 && ![0, uid, old?.uid ?? user].includes(user);
    return isKept || !(await may(folder, constants.W_OK)) ? 'closed-folder' : null;
  } catch (error) {
    if (error instanceof NotReplaceableError) return error.obstacle;
    throw error;
  }
}

/** Tells this machine's processes from those of others that write into the same shared folder. */
const MACHINE = createHash('sha256').update(hostname()).digest('hex').slice(0, 8);
const TEMPORARY_NAME = /^\.kovi-([0-9a-f]{8})-(\d+)-[0-9a-f-]{36}\.tmp$/;

/** What processes left behind that were killed while they wrote here. */
async function removeAbandoned(folder: string): Promise<void> {
  for (const name of await readdir(folder).catch(() => [])) {
    const [, machine, pid] = TEMPORARY_NAME.exec(name) ?? [];
    const path = join(folder, name);
    if (machine === MACHINE && !unfinished.has(path) && !isAnotherRunning(Number(pid))) {
      await rm(path, { force: true }).catch(mayFail);
    }
  }
}

function isAnotherRunning(pid: number): boolean {
  if (pid === process.pid) return false;
  try {
    return process.kill(pid, 0);
  } catch (error) {
    return (error as NodeJS.ErrnoException).code !== 'ESRCH';
  }
}

async function writeAll(file: FileHandle, parts: readonly Uint8Array[], position: number): Promise<number> {
  let done = 0;
  for (let left = withoutFirst(parts, 0); left.length > 0; left = withoutFirst(parts, done)) {
    done += (await file.writev(left, position + done)).bytesWritten;
  }
  return done;
}

/** Whether two paths lead to the very same file. A file that doesn't exist is none. */
export async function isSameFile(one: string, other: string): Promise<boolean> {
  const [first, second] = await Promise.all(
    [one, other].map((path) => stat(path, { bigint: true }).catch(mayFail)),
  );
  if (!first || !second) return false;
  if (first.ino !== 0n && second.ino !== 0n) return first.dev === second.dev && first.ino === second.ino;
  const [firstPath, secondPath] = await Promise.all([realpath(one), realpath(other)]);
  return foldCase(firstPath!) === foldCase(secondPath!);
}

export async function refuseSource(source: string, target: string): Promise<void> {
  if (await isSameFile(source, target)) throw new Error('不能写入原文件本身，请换一个文件名');
}
