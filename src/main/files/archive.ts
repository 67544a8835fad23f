/** Unpacks the archives of books that are in memory. Each entry is inflated in one go, so this is work for threads. */

import { inflateRawSync } from 'node:zlib';
import { type ArchiveBytes, type Inflate, readBookTexts, unpackArchive } from '../../parsers/archive.ts';

/** Null when the archive has no such entry. */
export async function entryOf(archive: Uint8Array, entry: string): Promise<Uint8Array | null> {
  const entries = await unpackArchive(inMemory(archive), inflate, (name) => name === entry);
  return entries.get(entry) ?? null;
}

export const textsOfBook = (archive: Uint8Array) => readBookTexts(inMemory(archive), inflate);

/** Fails as soon as there is more than was declared. */
const inflate: Inflate = (packed, size) => inflateRawSync(packed, { maxOutputLength: Math.max(1, size) });

/** Decoders take no memory that threads share, so each part is copied. */
const inMemory = (archive: Uint8Array): ArchiveBytes => ({
  size: archive.length,
  read: async (from, to) => new Uint8Array(archive.subarray(from, to)),
});
