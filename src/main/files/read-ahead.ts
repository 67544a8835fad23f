/**
 * Reads what an open is about to look at, with the event loop going on: from a slow disk each of these reads takes long, and
 * every window would wait for it. Afterwards the system has them in memory.
 */

import { constants } from 'node:fs';
import { type FileHandle, open, stat } from 'node:fs/promises';
import { performance } from 'node:perf_hooks';
import { sampledParts } from '../../bigfile/file-version.ts';
import { probedParts } from '../../bigfile/line-index.ts';
import { type FilePart, mustBeOrdinary } from '../../bigfile/reads.ts';
import { mayFail } from '../../core/app/faults.ts';
import { FIRST_SCREEN_BYTES, SCAN_CHUNK_BYTES } from '../../core/text/large-file-limits.ts';
import { INDEX_SLICE_BYTES } from './session.ts';

/** A disk that answers sooner holds up nobody. */
const SLOW_MS = 50;

/** The windows that wait for one file wait for the same reads. */
const underWay = new Map<string, Promise<void>>();

/** Never fails: why a file can't be read is told by whoever opens it. */
export function readAhead(path: string): Promise<void> {
  const known = underWay.get(path);
  if (known) return known;
  const reading = readFile(path)
    .catch(mayFail)
    .then(() => void underWay.delete(path));
  underWay.set(path, reading);
  return reading;
}

async function readFile(path: string): Promise<void> {
  mustBeOrdinary(await stat(path));
  const file = await open(path, constants.O_RDONLY | (constants.O_NONBLOCK ?? 0));
  try {
    await readParts(file, (await file.stat()).size);
  } finally {
    await file.close();
  }
}

/** One at a time: others need the few threads that the system's calls have. */
export async function readParts(file: Pick<FileHandle, 'read'>, size: number): Promise<void> {
  const bytes = Buffer.allocUnsafe(Math.min(SCAN_CHUNK_BYTES, size));
  const read = ({ position, length }: FilePart) => file.read(bytes, 0, length, position);
  const began = performance.now();
  await read({ position: 0, length: Math.min(FIRST_SCREEN_BYTES, size) });
  if (performance.now() - began < SLOW_MS) return;
  for (const part of partsToOpen(size)) await read(part);
}

/** A file that is indexed while it is opened is read whole. */
function partsToOpen(size: number): readonly FilePart[] {
  if (size > INDEX_SLICE_BYTES) return [...sampledParts(size), ...probedParts(size)];
  return Array.from({ length: Math.ceil(size / SCAN_CHUNK_BYTES) }, (_, i) => {
    const position = i * SCAN_CHUNK_BYTES;
    return { position, length: Math.min(SCAN_CHUNK_BYTES, size - position) };
  });
}
