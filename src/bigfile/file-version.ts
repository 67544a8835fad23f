/**
 * What a file has become since it was read: the same, longer by what was appended, or another one. Programs that save
 * replace a file under its name, and logs are rotated, so what is shown is compared with the path; a pass under way
 * asks about the very file it reads.
 */

import { createHash } from 'node:crypto';
import { type BigIntStats, closeSync, fstat, fstatSync, statSync } from 'node:fs';
import { stat } from 'node:fs/promises';
import { setTimeout as pause } from 'node:timers/promises';
import { promisify } from 'node:util';
import type { FileVersion } from '../core/app/file-version.ts';
import { type FilePart, openToRead, readAt, readInto } from './reads.ts';

export type Fate = 'same' | 'grown' | 'replaced';

/** A version whose bytes were read. */
export interface ReadVersion extends FileVersion {
  /**
   * A hash of bytes from all over the file. One that was rewritten and is longer now has others there, even if it ends in
   * many equal lines.
   */
  readonly sample: string;
}

/** Every byte of a small file; of a large one so many parts, and its end. */
const SAMPLE_PARTS = 8;
const PART_BYTES = 32 * 1024;

/** Null when the file is missing or can't be reached. */
export function versionAt(path: string): FileVersion | null {
  try {
    return versionOf(statSync(path, { bigint: true }));
  } catch {
    return null;
  }
}

/** The same for who only looks: a disk that is slow to answer holds up nobody else. */
export function versionSoon(path: string): Promise<FileVersion | null> {
  return stat(path, { bigint: true }).then(versionOf, () => null);
}

/** Wherever the file is now, or if it has no name any more. */
export function versionOfOpen(fd: number): FileVersion {
  return versionOf(fstatSync(fd, { bigint: true }));
}

const statOpen = promisify(fstat);

/** As `versionOfOpen`, with the event loop going on meanwhile. */
export const versionOfOpenSoon = (fd: number): Promise<FileVersion> =>
  statOpen(fd, { bigint: true }).then(versionOf);

function versionOf({ dev, ino, mtimeNs, size }: BigIntStats): FileVersion {
  return { device: dev, inode: ino, modified: mtimeNs, size: Number(size) };
}

/** The version of an open file, known up to `size`. What is appended meanwhile counts as growth the next time. */
export function readVersionOf(fd: number, size: number): ReadVersion {
  return { ...versionOf(fstatSync(fd, { bigint: true })), size, sample: sampleOf(fd, size) };
}

/** What the file has become, going by what is at the path now. Fails when there is no file. */
export function fateOf(path: string, fd: number, before: ReadVersion): Fate {
  const { dev, ino } = statSync(path, { bigint: true });
  return dev === before.device && ino === before.inode ? fateOfOpen(fd, before) : 'replaced';
}

/** What the open file itself has become, wherever it is now. "replaced": it was written over. */
export function fateOfOpen(fd: number, before: ReadVersion): Fate {
  const { modified, size } = versionOfOpen(fd);
  if (size === before.size && modified === before.modified) return 'same';
  return size > before.size && beginsWith(fd, before) ? 'grown' : 'replaced';
}

/** Whether the bytes that were read are the beginning of this file. */
const beginsWith = (fd: number, { size, sample }: ReadVersion): boolean =>
  fstatSync(fd).size >= size && sampleOf(fd, size) === sample;

/** As `beginsWith`, with the event loop going on meanwhile. */
export const beginsWithSoon = async (fd: number, { size, sample }: ReadVersion): Promise<boolean> =>
  (await versionOfOpenSoon(fd)).size >= size && (await sampleSoon(fd, size)) === sample;

/**
 * The version of an open file that still has the bytes that were read: a later one when it was only touched, or written again
 * as it was. Of a large file only samples are compared, so who relies on it checks the lines that matter.
 */
export function latestAlike(fd: number, read: ReadVersion): ReadVersion {
  const now = versionOfOpen(fd);
  return now.modified !== read.modified && hasBytesOf(fd, read) ? { ...now, sample: read.sample } : read;
}

/** The same of whatever file is at the path, also when it is another one. */
export function isAlikeAt(path: string, read: ReadVersion): boolean {
  const fd = openToRead(path);
  try {
    return hasBytesOf(fd, read);
  } finally {
    closeSync(fd);
  }
}

const hasBytesOf = (fd: number, read: ReadVersion): boolean =>
  fstatSync(fd).size === read.size && beginsWith(fd, read);

/**
 * An append moves the time first and the size a moment later: a log that grows fast looks written over in between.
 * Looks again before it says so.
 */
export async function settledFate(look: () => Fate): Promise<Fate> {
  for (const ms of [2, 5, 15]) {
    const fate = look();
    if (fate !== 'replaced') return fate;
    await pause(ms);
  }
  return look();
}

function sampleOf(fd: number, size: number): string {
  const hash = createHash('sha1');
  const part = Buffer.allocUnsafe(Math.min(PART_BYTES, size));
  for (const { position, length } of sampledParts(size)) {
    hash.update(part.subarray(0, readAt(fd, part, 0, length, position)));
  }
  return hash.digest('base64');
}

/** As `sampleOf`, with the event loop going on meanwhile. */
export async function sampleSoon(fd: number, size: number): Promise<string> {
  const hash = createHash('sha1');
  const part = Buffer.allocUnsafe(Math.min(PART_BYTES, size));
  for (const { position, length } of sampledParts(size)) {
    hash.update(part.subarray(0, await readInto(fd, [part.subarray(0, length)], position)));
  }
  return hash.digest('base64');
}

/** Where a version looks at a file of this size. */
export function sampledParts(size: number): readonly FilePart[] {
  const step = Math.max(PART_BYTES, Math.ceil(size / SAMPLE_PARTS));
  const positions: number[] = [];
  for (let at = 0; at < size; at += step) positions.push(at);
  if (step > PART_BYTES) positions.push(size - PART_BYTES);
  return positions.map((position) => ({ position, length: Math.min(PART_BYTES, size - position) }));
}
