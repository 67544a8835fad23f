/** Positional reads that don't depend on how much the system hands over at once. */

import { constants, openSync, readSync } from 'node:fs';

/** In every encoding that a file is opened in, this byte is always and only a line feed. */
export const LINE_FEED = 0x0a;

/** An open file and the size it was taken to have. Whoever opened it closes it. */
export interface FileSource {
  readonly fd: number;
  readonly size: number;
}

/** Opening a pipe would wait for its other end, and with it everybody. Windows knows no such files. */
export function openToRead(path: string): number {
  return openSync(path, constants.O_RDONLY | (constants.O_NONBLOCK ?? 0));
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

/** Whether the last line of the source is terminated; false for an empty one. */
export function endsWithLineFeed({ fd, size }: FileSource): boolean {
  const last = Buffer.alloc(1);
  return size > 0 && readAt(fd, last, 0, 1, size - 1) === 1 && last[0] === LINE_FEED;
}
