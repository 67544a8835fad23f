/** Unpacks the archives of books. Each entry is inflated in one go, so this is work for threads. */

import { inflateRawSync } from 'node:zlib';
import { type FileSource, readAt } from '../../bigfile/reads.ts';
import { type ArchiveBytes, type Inflate, readBookTexts, unpackArchive } from '../../parsers/archive.ts';
import { BookRefusal, EMPTY_BOOK } from '../../parsers/kind.ts';

/** Null when the archive has no such entry. */
export async function entryOf(archive: Uint8Array, entry: string): Promise<Uint8Array | null> {
  const entries = await unpackArchive(inMemory(archive), inflate, (name) => name === entry);
  return entries.get(entry) ?? null;
}

/** However large the archive is, only its texts are read. */
export function textsOfBook({ fd, size }: FileSource): Promise<Readonly<Record<string, string>>> {
  if (size === 0) throw new BookRefusal(EMPTY_BOOK);
  const read = async (from: number, to: number) => {
    const bytes = new Uint8Array(to - from);
    return bytes.subarray(0, readAt(fd, bytes, 0, bytes.length, from));
  };
  return readBookTexts({ size, read }, inflate);
}

/** Fails as soon as there is more than was declared. */
const inflate: Inflate = (packed, size) => inflateRawSync(packed, { maxOutputLength: Math.max(1, size) });

/** Decoders take no memory that threads share, so each part is copied. */
const inMemory = (archive: Uint8Array): ArchiveBytes => ({
  size: archive.length,
  read: async (from, to) => new Uint8Array(archive.subarray(from, to)),
});
