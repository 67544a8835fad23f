/** Positional reads that don't depend on how much the system hands over at once. */

import { constants, open, openSync, read, readSync, readv, type Stats, statSync } from 'node:fs';
import { stat } from 'node:fs/promises';
import { promisify } from 'node:util';
import type { FileVersion } from '../core/app/file-version.ts';
import { letGo } from './disk-turns.ts';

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

/** A folder, a pipe, a device. */
export const NO_FILE = '这不是一个文件';

/** Opening a pipe would wait for its other end, and with it everybody. Windows knows no such files. */
export const TO_READ = constants.O_RDONLY | (constants.O_NONBLOCK ?? 0);

/**
 * Opens ordinary files alone, and looks before: a program that waits to write into a pipe would take us for its reader, and end
 * once we close it.
 */
export function openToRead(path: string): number {
  mustBeOrdinary(statSync(path));
  return openSync(path, TO_READ);
}

/** The same with the event loop going on. */
export async function openSoon(path: string): Promise<OpenedFile> {
  const status = await stat(path, { bigint: true });
  mustBeOrdinary(status);
  const { dev: device, ino: inode, mtimeNs: modified, size } = status;
  return new OpenedFile(await openAsync(path, TO_READ), { device, inode, modified, size: Number(size) });
}

const openAsync = promisify(open);

export function mustBeOrdinary(status: Pick<Stats, 'isFile'>): void {
  if (!status.isFile()) throw new Error(NO_FILE);
}

/** An open file on its way to whoever keeps it open. Until somebody takes it, whoever has opened it closes it. */
export class OpenedFile {
  readonly fd: number;
  /** From before it was opened. */
  readonly version: FileVersion;
  #isTaken = false;

  constructor(fd: number, version: FileVersion) {
    this.fd = fd;
    this.version = version;
  }

  /** From now on the caller closes it. Null: somebody else does. */
  take(): number | null {
    if (this.#isTaken) return null;
    this.#isTaken = true;
    return this.fd;
  }

  closeUnlessTaken(): void {
    if (this.take() !== null) letGo(this.version.device, this.fd);
  }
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
