/**
 * Node.js asks the disks with few threads, and a file that hangs keeps each one that asks it. So whoever asks waits here for a turn:
 * a disk or a folder that hangs leaves threads to everybody else.
 */

import { close, closeSync } from 'node:fs';
import { dirname } from 'node:path';

/** The device of a file's version, or the path of one that is on no disk that is known. */
type Disk = bigint | string;

/** Whoever had to wait looks in `ask` whether the answer is still wanted. */
type Turn<Place> = <Found>(place: Place, ask: () => Promise<Found>) => Promise<Found>;

/** Lets so many at a time ask in one place. */
function turns<Place>(most: number): Turn<Place> {
  const queues = new Map<Place, { asking: number; readonly waiting: (() => void)[] }>();
  return async (place, ask) => {
    const queue = queues.get(place) ?? { asking: 0, waiting: [] };
    queues.set(place, queue);
    if (queue.asking < most) queue.asking++;
    else await new Promise<void>((begin) => queue.waiting.push(begin));
    try {
      return await ask();
    } finally {
      const begin = queue.waiting.shift();
      if (begin) begin();
      else if (--queue.asking === 0) queues.delete(place);
    }
  };
}

/** For what looks at files by itself, or only closes them: one look a disk at a time. */
export const inDiskTurn = turns<Disk>(1);

/**
 * For files that a person has chosen. They aren't open yet, so no disk of theirs is known, and others in their folder may answer. Eight
 * folders may hang before everybody waits.
 */
export function folderTurns(threads: number): Record<'inFolderTurn' | 'inReadingTurn', Turn<string>> {
  const places = Math.max(1, Math.floor(threads / 8));
  const inPlace = turns<string>(places);
  const inFileTurn = turns<string>(1);
  const inFolder: Turn<string> = (path, ask) => inPlace(dirname(path), ask);
  return {
    // However often a file is clicked, it takes one place.
    inFolderTurn: (path, ask) => inFileTurn(path, () => inFolder(path, ask)),
    // With a single place, a file that a cloud drive has to fetch would keep its whole folder from being opened.
    inReadingTurn: places > 1 ? inFolder : (_path, ask) => ask(),
  };
}

/** To open a file, and then to read it. The environment tells how many threads there are, if they aren't the usual four. */
export const { inFolderTurn, inReadingTurn } = folderTurns(Number(process.env.UV_THREADPOOL_SIZE) || 4);

/** Closes a file. Nobody waits for it: one that has no name any more goes with this, which takes long where it is large. */
export function letGo(disk: bigint, fd: number): void {
  // Windows lets nobody replace a file that is still open, and keeps the folder of one that was moved aside.
  if (process.platform === 'win32') closeSync(fd);
  else void inDiskTurn(disk, () => new Promise<void>((closed) => close(fd, () => closed())));
}
