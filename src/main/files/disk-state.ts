/**
 * What the file at a path has become since it was indexed: the same, longer by what was appended, or another file.
 * Programs that save replace a file under its name, and logs are rotated, so the path is asked and not the descriptor.
 */

import { fstatSync, readSync, statSync } from 'node:fs';

export type Fate = 'same' | 'grown' | 'replaced';

/** How the file was when its bytes were indexed. */
export interface DiskState {
  readonly device: bigint;
  readonly inode: bigint;
  readonly modified: bigint;
  readonly size: bigint;
  /** The last bytes before `size`. A file that was rewritten and is longer now has others there. */
  readonly tail: Buffer;
}

const TAIL_BYTES = 4096;

/** Of an open file, indexed up to `size`. What is appended meanwhile counts as growth the next time. */
export function diskStateOf(fd: number, size: number): DiskState {
  const { dev, ino, mtimeNs } = fstatSync(fd, { bigint: true });
  return { device: dev, inode: ino, modified: mtimeNs, size: BigInt(size), tail: tailOf(fd, size) };
}

/** Fails when there is no file at the path. */
export function fateOf(path: string, fd: number, before: DiskState): Fate {
  let now = statSync(path, { bigint: true });
  if (now.dev !== before.device || now.ino !== before.inode) return 'replaced';
  if (now.size === before.size) {
    if (now.mtimeNs === before.modified) return 'same';
    // An append in progress moves the time first and the size a moment later.
    now = statSync(path, { bigint: true });
  }
  const size = Number(before.size);
  return now.size > before.size && tailOf(fd, size).equals(before.tail) ? 'grown' : 'replaced';
}

function tailOf(fd: number, size: number): Buffer {
  const tail = Buffer.alloc(Math.min(TAIL_BYTES, size));
  return tail.subarray(0, readSync(fd, tail, 0, tail.length, size - tail.length));
}
