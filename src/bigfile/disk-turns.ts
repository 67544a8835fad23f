/**
 * Node.js asks the disks with four threads, and a share that hangs keeps each one that asks it. Whatever looks at files by itself, or
 * only closes them, waits here for its turn: one a disk at a time, so that such a share leaves the other threads to everybody else.
 */

import { close } from 'node:fs';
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

/** Nobody waits for it: a file that has no name any more goes with this, which takes long where it is large. */
export function closeInTurn(disk: bigint, fd: number): void {
  void inDiskTurn(disk, () => new Promise<void>((closed) => close(fd, () => closed())));
}
