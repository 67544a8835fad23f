/**
 * Unpacks entries of a ZIP archive that comes from outside: only those asked for, each at its declared size, and no more
 * than a book may hold. Names are only compared with each other and never become paths. Each entry is inflated in one go,
 * so this is work for threads.
 */

import { isUtf8, transcode } from 'node:buffer';
import { inflateRawSync } from 'node:zlib';
import type { Entry, ZipFile } from 'yauzl';
import { isValidUtf8 } from '../../core/text/encoding-detection.ts';
import {
  BookRefusal,
  countUnpacked,
  DAMAGED_BOOK,
  isBookText,
  type UnpackLimits,
} from '../../parsers/kind.ts';
import { readOrdinary } from '../ordinary-file.ts';

const UTF8_MARK = Buffer.from('\ufeff');
const METHOD = { stored: 0, deflated: 8 } as const;

/** The entries that `wants` accepts, in archive order. Bytes of a file in memory, or the path of one on disk. */
export async function unpackArchive(
  archive: Buffer | string,
  wants: (name: string) => boolean,
  limits?: UnpackLimits,
): Promise<Map<string, Buffer>> {
  const count = countUnpacked(limits);
  const { default: yauzl } = await import('yauzl');
  const unpacked = new Map<string, Buffer>();
  let zip: ZipFile | undefined;
  try {
    // Names are taken as bytes: the library would refuse a whole book for one odd name.
    const options = { autoClose: false, decodeStrings: false };
    zip = await (typeof archive === 'string'
      ? yauzl.openPromise(archive, options)
      : yauzl.fromBufferPromise(archive, options));
    count.entries(zip.entryCount);
    for await (const entry of zip.eachEntry()) {
      const name = nameOf(entry, yauzl.getFileNameLowLevel);
      if (!wants(name)) continue;
      count.add(entry.uncompressedSize);
      const { fileDataStart: from } = await zip.readLocalFileHeaderPromise(entry, { minimal: true });
      const to = from + entry.compressedSize;
      const packed =
        typeof archive === 'string'
          ? await readOrdinary(archive, Number.POSITIVE_INFINITY, { from, to })
          : archive.subarray(from, to);
      unpacked.set(name, inflate(entry, packed));
    }
  } catch (error) {
    const isKnown = error instanceof BookRefusal || (error as NodeJS.ErrnoException).syscall !== undefined;
    throw isKnown ? error : new BookRefusal(DAMAGED_BOOK);
  } finally {
    zip?.close();
  }
  return unpacked;
}

function nameOf(
  { fileNameRaw, generalPurposeBitFlag, extraFields }: Entry,
  decode: typeof import('yauzl').getFileNameLowLevel,
): string {
  // Many tools write UTF-8 without saying so.
  if (isValidUtf8(fileNameRaw, false)) return fileNameRaw.toString('utf8');
  return decode(generalPurposeBitFlag, fileNameRaw, extraFields, false);
}

function inflate(entry: Entry, packed: Buffer): Buffer {
  const { compressionMethod: method, uncompressedSize: size } = entry;
  if (entry.isEncrypted()) throw new BookRefusal('文件有密码保护，无法打开');
  if (method === METHOD.stored) return packed;
  if (method !== METHOD.deflated) throw new BookRefusal('文件用了少见的压缩方式，无法打开');
  // Fails as soon as there is more than was declared.
  const bytes = inflateRawSync(packed, { maxOutputLength: Math.max(1, size) });
  if (bytes.length !== size) throw new BookRefusal(DAMAGED_BOOK);
  return bytes;
}

/** By the full names of its documents, their texts in UTF-16. */
export async function readBookBytes(archive: Buffer | string): Promise<Map<string, Buffer>> {
  const entries = await unpackArchive(archive, isBookText);
  for (const [name, content] of entries) entries.set(name, utf16Of(content));
  return entries;
}

/** By their full names. */
export async function readBookTexts(archive: Buffer | string): Promise<Readonly<Record<string, string>>> {
  const entries = await readBookBytes(archive);
  return Object.fromEntries([...entries].map(([name, content]) => [name, content.toString('utf16le')]));
}

/** Without a string in between, which would take ten times as long. */
function utf16Of(content: Buffer): Buffer {
  const bytes = content.subarray(0, 3).equals(UTF8_MARK) ? content.subarray(3) : content;
  if (isUtf8(bytes)) return transcode(bytes, 'utf8', 'utf16le');
  // The decoder takes no memory that threads share, which an entry that isn't packed is a part of.
  return Buffer.from(new TextDecoder().decode(Buffer.from(content)), 'utf16le');
}
