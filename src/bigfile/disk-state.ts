/**
 * What a file has become since it was read: the same, longer by what was appended, or another one. Programs that save
 * replace a file under its name, and logs are rotated, so what is shown is compared with the path; a pass under way
 * asks about the very file it reads.
 */

import { fstatSync, statSync } from 'node:fs';
import { readAt } from './reads.ts';

export type Fate = 'same' | 'grown' | 'replaced';

/** How a file was when its bytes were read. */
export interface DiskState {
  readonly device: bigint;
  readonly inode: bigint;
  readonly modified: bigint;
  readonly size: bigint;
  /** The last bytes before `size`. A file that was rewritten and is longer now has others there. */
  readonly tail: Buffer;
}

const TAIL_BYTES = 4096;

/** Of an open file, known up to `size`. What is appended meanwhile counts as growth the next time. */
export function diskStateOf(fd: number, size: number): DiskState {
  const { dev, ino, mtimeNs } = fstatSync(fd, { bigint: true });
  return { device: dev, inode: ino, modified: mtimeNs, size: BigInt(size), tail: tailOf(fd, size) };
}

/** Of what is at the path now. Fails when there is no file. */
export function fateOf(path: string, fd: number, before: DiskState): Fate {
  const { dev, ino } = statSync(path, { bigint: true });
  return dev === before.device && ino === before.inode ? fateOfOpen(fd, before) : 'replaced';
}

/** Of the open file itself, wherever it is now. "replaced": it was written over. */
export function fateOfOpen(fd: number, before: DiskState): Fate {
  let now = fstatSync(fd, { bigint: true });
  if (now.size === before.size) {
    if (now.mtimeNs === before.modified) return 'same';
    // An append in progress moves the time first and the size a moment later.
    now = fstatSync(fd, { bigint: true });
  }
  const size = Number(before.size);
  return now.size > before.size && tailOf(fd, size).equals(before.tail) ? 'grown' : 'replaced';
}

function tailOf(fd: number, size: number): Buffer {
  const tail = Buffer.alloc(Math.min(TAIL_BYTES, size));
  return tail.subarray(0, readAt(fd, tail, 0, tail.length, size - tail.length));
}
