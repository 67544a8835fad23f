/** Reads files that others may have made: only ordinary ones, whole ones up to a limit, and never so that it blocks. */

import { closeSync, constants, fstatSync, lstatSync, openSync, statSync } from 'node:fs';
import { mustBeOrdinary } from '../bigfile/opened-file.ts';
import { type FileSource, readAsync, readAt } from '../bigfile/reads.ts';

// Windows knows neither.
const { O_RDONLY, O_NONBLOCK = 0, O_NOFOLLOW = 0 } = constants;

/** Takes less time than to hand the reading over to another thread. */
const READ_AT_ONCE_BYTES = 64 * 1024;
const PIECE_BYTES = 4 * 1024 * 1024;

export interface ReadOptions {
  readonly followLink?: boolean;
  /** A part of the file. */
  readonly from?: number;
  readonly to?: number;
  /** Reads into memory that threads can share. */
  readonly shared?: boolean;
  /** False ends the reading with a failure. A slow disk takes long for a large file, and can't be taken out meanwhile. */
  readonly isWanted?: () => boolean;
}

/** A file that the system makes up while it is read (below /proc) tells the size 0, and is read as empty. */
export async function readOrdinary(
  path: string,
  maxBytes: number,
  {
    followLink = true,
    from = 0,
    to = Number.POSITIVE_INFINITY,
    shared = false,
    isWanted = () => true,
  }: ReadOptions = {},
): Promise<Buffer> {
  const { fd, size } = openOrdinary(path, maxBytes, followLink);
  try {
    const wanted = Math.max(0, Math.min(size, to) - from);
    const bytes = shared ? Buffer.from(new SharedArrayBuffer(wanted)) : Buffer.allocUnsafe(wanted);
    if (bytes.length <= READ_AT_ONCE_BYTES)
      return bytes.subarray(0, readAt(fd, bytes, 0, bytes.length, from));
    let length = 0;
    while (length < bytes.length) {
      if (!isWanted()) throw new Error('文件已关闭');
      const piece = Math.min(PIECE_BYTES, bytes.length - length);
      const { bytesRead } = await readAsync(fd, bytes, length, piece, from + length);
      if (bytesRead === 0) break;
      length += bytesRead;
    }
    return bytes.subarray(0, length);
  } finally {
    closeSync(fd);
  }
}

/** For small files, and for the start, before anybody is served. */
export function readOrdinarySync(path: string, maxBytes: number): Buffer {
  const { fd, size } = openOrdinary(path, maxBytes, true);
  try {
    const bytes = Buffer.allocUnsafe(size);
    return bytes.subarray(0, readAt(fd, bytes, 0, size, 0));
  } finally {
    closeSync(fd);
  }
}

/** Keeps a file of any size open for work that reads only parts of it. */
export async function withOrdinary<Result>(
  path: string,
  work: (file: FileSource) => Promise<Result>,
): Promise<Result> {
  const file = openOrdinary(path, Number.POSITIVE_INFINITY, true);
  try {
    return await work(file);
  } finally {
    closeSync(file.fd);
  }
}

function openOrdinary(path: string, maxBytes: number, followLink: boolean): FileSource {
  // Whoever waits to write into a pipe would take us for its reader.
  mustBeOrdinary(followLink ? statSync(path) : lstatSync(path));
  const fd = openSync(path, O_RDONLY | O_NONBLOCK | (followLink ? 0 : O_NOFOLLOW));
  const { size } = fstatSync(fd);
  if (size <= maxBytes) return { fd, size };
  closeSync(fd);
  throw new Error(`文件超过 ${maxBytes / 1024 / 1024} MiB，没有读取`);
}
