/**
 * What a file has become since it was read. Programs that save replace a file under its name, and logs are rotated, so what is
 * shown is compared with the path; a pass under way, and whoever has lost the path, ask about the very file they read.
 */

import { createHash } from 'node:crypto';
import { fstat, fstatSync, statSync } from 'node:fs';
import { stat } from 'node:fs/promises';
import { setTimeout as pause } from 'node:timers/promises';
import { promisify } from 'node:util';
import { mayFail } from '../core/app/faults.ts';
import type { FileVersion } from '../core/app/file-version.ts';
import { type FileState, openSoon, stateOf } from './opened-file.ts';
import { type FilePart, readAt, readInto } from './reads.ts';

/**
 * "grown": only appended to. "touched": written again, or replaced by a copy, with the same bytes and no more; of a large file only
 * samples are compared, so its lines may be others. "replaced": another text.
 */
export type Fate = 'same' | 'grown' | 'touched' | 'replaced';

/** All lines that were read stand where they stood. */
export const isAsRead = (fate: Fate): boolean => fate === 'same' || fate === 'grown';

/** A version whose bytes were read. */
export interface ReadVersion extends FileState {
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
    return stateOf(statSync(path, { bigint: true }));
  } catch {
    return null;
  }
}

/** The same for who only looks: a disk that is slow to answer holds up nobody else. */
export function versionSoon(path: string): Promise<FileVersion | null> {
  return stat(path, { bigint: true }).then(stateOf, () => null);
}

/** Wherever the file is now, or if it has no name any more. */
export function versionOfOpen(fd: number): FileState {
  return stateOf(fstatSync(fd, { bigint: true }));
}

const statOpen = promisify(fstat);

/** As `versionOfOpen`, with the event loop going on meanwhile. */
export const versionOfOpenSoon = (fd: number): Promise<FileState> =>
  statOpen(fd, { bigint: true }).then(stateOf);

/** The version of an open file, known up to `size`. What is appended meanwhile counts as growth the next time. */
export function readVersionOf(fd: number, size: number): ReadVersion {
  return { ...stateOf(fstatSync(fd, { bigint: true })), size, sample: sampleOf(fd, size) };
}

/**
 * What has become of the file that was read, going by what is at the path now. Fails when there is no file. The event loop goes on
 * meanwhile, so `fd` is lent to whoever asks.
 */
export async function fateOf(path: string, fd: number, before: ReadVersion): Promise<Fate> {
  if (isSameFile(stateOf(await stat(path, { bigint: true })), before)) return settledFate(fd, before);
  const other = await openSoon(path).catch(mayFail);
  if (other === null) return 'replaced';
  try {
    const isAlike = other.version.size === before.size && (await beginsWithSoon(other.fd, before));
    return isAlike ? 'touched' : 'replaced';
  } finally {
    other.closeUnlessTaken();
  }
}

/**
 * The same of the open file itself, wherever it is: at its path, deleted, or replaced by a save. An append moves the time first and the
 * size a moment later, so a log that grows fast looks written over in between: looks again before it says so.
 */
export async function settledFate(fd: number, before: ReadVersion): Promise<Fate> {
  for (const ms of [2, 5, 15]) {
    const fate = await fateOfOpen(fd, before);
    if (isAsRead(fate)) return fate;
    await pause(ms);
  }
  return fateOfOpen(fd, before);
}

/** The same for whoever comes back anyway. */
export async function fateOfOpen(fd: number, before: ReadVersion): Promise<Fate> {
  const now = await versionOfOpenSoon(fd);
  return fateFrom(before, now, isUnchanged(now, before) || (await beginsWithSoon(fd, before)));
}

/**
 * As `fateOf`, for whoever puts something else in the file's place in this very turn: nothing may happen in between. Doesn't look into
 * another file at the path, so a copy counts as replaced.
 */
export function fateInTurn(path: string, fd: number, before: ReadVersion): Fate {
  if (!isSameFile(stateOf(statSync(path, { bigint: true })), before)) return 'replaced';
  const now = versionOfOpen(fd);
  return fateFrom(before, now, isUnchanged(now, before) || beginsWith(fd, before));
}

/** The rule for the file that was read. `isAlike`: it still begins with those bytes. */
function fateFrom(before: ReadVersion, now: FileVersion, isAlike: boolean): Fate {
  if (!isAlike) return 'replaced';
  if (now.size > before.size) return 'grown';
  return isUnchanged(now, before) ? 'same' : 'touched';
}

/** Going by samples, where they are large. */
export const areAlike = (one: ReadVersion, other: ReadVersion): boolean =>
  one.size === other.size && one.sample === other.sample;

const isSameFile = (one: FileVersion, other: FileVersion): boolean =>
  one.device === other.device && one.inode === other.inode;

const isUnchanged = (now: FileVersion, before: FileVersion): boolean =>
  now.size === before.size && now.modified === before.modified;

/** Whether the bytes that were read are the beginning of this file. */
const beginsWith = (fd: number, { size, sample }: ReadVersion): boolean =>
  fstatSync(fd).size >= size && sampleOf(fd, size) === sample;

/** As `beginsWith`, with the event loop going on meanwhile. */
export const beginsWithSoon = async (fd: number, { size, sample }: ReadVersion): Promise<boolean> =>
  (await versionOfOpenSoon(fd)).size >= size && (await sampleSoon(fd, size)) === sample;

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
