/** Positional reads that don't depend on how much the system hands over at once. */

import { read, readSync, readv } from 'node:fs';
import { promisify } from 'node:util';

/** In every encoding that a file is opened in, this byte is always and only a line feed. */
export const LINE_FEED = 0x0a;

/** Fewer bytes than asked for may arrive. */
export const readAsync = promisify(read);

/** An open file and the size it was taken to have. Whoever opened it closes it. */
export interface FileSource {
  readonly fd: number;
  readonly size: number;
}

/** In bytes. */
export interface FilePart {
  readonly position: number;
  readonly length: number;
}

/** Reads `length` bytes at `position` into the buffer. Fewer arrive only where the file ends. */
export function readAt(
  fd: number,
  buffer: Uint8Array,
  offset: number,
  length: number,
  position: number,
): number {
  let done = 0;
  while (done < length) {
    const got = readSync(fd, buffer, offset + done, length - done, position + done);
    if (got === 0) break;
    done += got;
  }
  return done;
}

const PIECE_BYTES = 1024 * 1024;

/** What an open file has from a byte on, in pieces. Each is good until the next one. */
export function* restOf(fd: number, from: number): Generator<Uint8Array> {
  const piece = Buffer.allocUnsafe(PIECE_BYTES);
  for (let at = from; ; ) {
    const got = readSync(fd, piece, 0, piece.length, at);
    if (got === 0) return;
    yield piece.subarray(0, got);
    at += got;
  }
}

const readParts = promisify(readv);

/** Fills the buffers one after another, with the event loop going on meanwhile. Few long reads cost least. */
export async function readInto(
  fd: number,
  buffers: readonly Uint8Array[],
  position: number,
): Promise<number> {
  let done = 0;
  for (let left = buffers; left.length > 0; left = withoutFirst(buffers, done)) {
    const { bytesRead } = await readParts(fd, left, position + done);
    if (bytesRead === 0) break;
    done += bytesRead;
  }
  return done;
}

/** What is left of the buffers behind so many bytes. */
export function withoutFirst(buffers: readonly Uint8Array[], bytes: number): Uint8Array[] {
  let skipped = bytes;
  return buffers.flatMap((buffer) => {
    const rest = buffer.subarray(skipped);
    skipped -= buffer.length - rest.length;
    return rest.length > 0 ? [rest] : [];
  });
}

/** Whether the last line of the source is terminated; false for an empty one. */
export function endsWithLineFeed({ fd, size }: FileSource): boolean {
  const last = Buffer.alloc(1);
  return size > 0 && readAt(fd, last, 0, 1, size - 1) === 1 && last[0] === LINE_FEED;
}
