/**
 * Opens files that people and programs have made: ordinary ones alone, and so that nothing can hold up whoever opens them. An open
 * file has one owner at every moment.
 */

import { type BigIntStats, constants, open, openSync, type Stats, statSync } from 'node:fs';
import { stat } from 'node:fs/promises';
import { promisify } from 'node:util';
import type { FileVersion } from '../core/app/file-version.ts';
import { letGo } from './disk-turns.ts';

/** A folder, a pipe, a device. */
export const NO_FILE = '这不是一个文件';

/** What the system tells of a file beside the version that its text makes. */
export interface FileState extends FileVersion {
  /** When anything about it changed last. Programs put back the time of the text, never this one. */
  readonly changed: bigint;
  /** When it was made; 0 where the file system doesn't tell. */
  readonly made: bigint;
}

export const stateOf = ({ dev, ino, mtimeNs, size, ctimeNs, birthtimeNs }: BigIntStats): FileState => ({
  device: dev,
  inode: ino,
  modified: mtimeNs,
  size: Number(size),
  changed: ctimeNs,
  made: birthtimeNs,
});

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
  return new OpenedFile(await openAsync(path, TO_READ), stateOf(status));
}

const openAsync = promisify(open);

export function mustBeOrdinary(status: Pick<Stats, 'isFile'>): void {
  if (!status.isFile()) throw new Error(NO_FILE);
}

/** An open file on its way to whoever keeps it open. Until somebody takes it, whoever has opened it closes it. */
export class OpenedFile {
  readonly fd: number;
  /** From before it was opened. */
  readonly version: FileState;
  #isTaken = false;

  constructor(fd: number, version: FileState) {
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
