/**
 * What a program appends to a file whose place a save has taken goes behind the file that is there now. Asks the disk without
 * holding up anybody, and fails only where the old file can't be read any more.
 */

import { constants } from 'node:fs';
import { type FileHandle, open } from 'node:fs/promises';
import {
  beginsWithSoon,
  type Fate,
  fateOfOpen,
  type ReadVersion,
  sampleSoon,
  versionOfOpenSoon,
} from '../../bigfile/file-version.ts';
import { readAsync } from '../../bigfile/reads.ts';
import { mayFail } from '../../core/app/faults.ts';

export interface TakenOver {
  /**
   * What the old file has become since the last look. "grown": some of that stands in the saved file now. "replaced": it was written
   * over, or the saved file is no longer there to take anything.
   */
  readonly fate: Fate;
  /** The old file, as far as it was taken over. */
  readonly known: ReadVersion;
  /** The disk was full, or there was more than was asked for: the rest can be taken over later. */
  readonly isRestLeft: boolean;
}

const PIECE_BYTES = 1024 * 1024;

/**
 * `old`: open, and known as far as it was taken over. `saved`: what stands at the path. Of what is appended meanwhile nothing is taken,
 * or whoever writes fast would keep us here.
 */
export async function takeOver(
  old: number,
  known: ReadVersion,
  path: string,
  saved: ReadVersion,
  mostBytes: number,
): Promise<TakenOver> {
  const now = await versionOfOpenSoon(old);
  const fate = await fateOfOpen(old, known);
  const stays = { known, isRestLeft: false };
  if (fate === 'touched') return { fate, ...stays, known: { ...known, modified: now.modified } };
  if (fate !== 'grown') return { fate, ...stays };
  const file = await openToAppend(path, saved);
  if (file === null) return { fate: 'replaced', ...stays };
  try {
    const end = await appendRest(file, old, known, Math.min(now.size, known.size + mostBytes));
    if (end === null) return { fate: 'replaced', ...stays };
    const isRestLeft = end < now.size;
    if (end === known.size) return { fate: 'same', known, isRestLeft };
    return { fate: 'grown', known: { ...now, size: end, sample: await sampleSoon(old, end) }, isRestLeft };
  } finally {
    await file.close().catch(mayFail);
  }
}

/** Into other lines a program may be writing at this moment, and ours would stand between its own: then null. */
async function openToAppend(path: string, saved: ReadVersion): Promise<FileHandle | null> {
  const flags = constants.O_RDWR | constants.O_APPEND | (constants.O_NONBLOCK ?? 0);
  const file = await open(path, flags).catch(mayFail);
  if (file === null) return null;
  const isSaved = async () => {
    const { device, inode } = await versionOfOpenSoon(file.fd);
    return device === saved.device && inode === saved.inode && (await beginsWithSoon(file.fd, saved));
  };
  if (await isSaved().catch(mayFail)) return file;
  await file.close().catch(mayFail);
  return null;
}

/**
 * Puts what is behind the known part of the old file behind the other one, as far as `to`. Answers how much of it is taken over then,
 * in which a disk that gets full may leave a piece in part; null where the old file was written over meanwhile.
 */
export async function appendRest(
  file: Pick<FileHandle, 'write'>,
  old: number,
  known: ReadVersion,
  to: number,
): Promise<number | null> {
  const piece = Buffer.allocUnsafe(PIECE_BYTES);
  let end = known.size;
  while (end < to) {
    const { bytesRead } = await readAsync(old, piece, 0, Math.min(piece.length, to - end), end);
    if (bytesRead === 0) break;
    // What was read may be a piece of another text.
    if (!(await beginsWithSoon(old, known))) return null;
    for (let at = 0; at < bytesRead; ) {
      try {
        const { bytesWritten } = await file.write(piece, at, bytesRead - at);
        at += bytesWritten;
        end += bytesWritten;
      } catch (error) {
        mayFail(error);
        return end;
      }
    }
  }
  return end;
}
