/**
 * Node.js asks the disks with four threads, and a share that hangs keeps each one that asks it. Whatever looks at files by itself, or
 * only closes them, waits here for its turn: one a disk at a time, so that such a share leaves the other threads to everybody else.
 */

import { close, closeSync } from 'node:fs';
import { dirname } from 'node:path';
import { mayFail } from '../core/app/faults.ts';

/** The device of a file's version, or the path of one that is on no disk that is known. */
type Disk = bigint | string;

/** What was asked of each disk last. It never fails. */
const last = new Map<Disk, Promise<unknown>>();

export function inDiskTurn<Found>(disk: Disk, ask: () => Promise<Found>): Promise<Found> {
  const found = (last.get(disk) ?? Promise.resolve()).then(ask);
  const settled = found.catch(mayFail).then(() => {
    if (last.get(disk) === settled) last.delete(disk);
  });
  last.set(disk, settled);
  return found;
}

/** For a file that isn't open yet, of which no disk is known: all that a person clicks in a folder takes one thread. */
export function inFolderTurn<Found>(path: string, ask: () => Promise<Found>): Promise<Found> {
  return inDiskTurn(dirname(path), ask);
}

/** Closes a file. Nobody waits for it: one that has no name any more goes with this, which takes long where it is large. */
export function letGo(disk: bigint, fd: number): void {
  // Windows lets nobody replace a file that is still open, and keeps the folder of one that was moved aside.
  if (process.platform === 'win32') closeSync(fd);
  else void inDiskTurn(disk, () => new Promise<void>((closed) => close(fd, () => closed())));
}
