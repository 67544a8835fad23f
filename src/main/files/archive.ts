/**
 * Unpacks entries of a ZIP archive that comes from outside: only those asked for, each at its declared size, and
 * together no more than fits in memory. Names are only compared with each other and never become paths.
 */

import { buffer } from 'node:stream/consumers';
import type { Entry } from 'yauzl';
import { isValidUtf8 } from '../../core/text/encoding-detection.ts';
import { isBookText, MAX_UNPACKED_BYTES } from '../../parsers/kind.ts';

/** The entries that `wants` accepts, in archive order. Bytes of a file in memory, or the path of one on disk. */
export async function unpackArchive(
  archive: Buffer | string,
  wants: (name: string) => boolean,
  maxBytes = MAX_UNPACKED_BYTES,
): Promise<Map<string, Buffer>> {
  // Loaded at the first book.
  const { default: yauzl } = await import('yauzl');
  // Names are taken as bytes: the library would refuse a whole book for one odd name.
  const options = { autoClose: false, decodeStrings: false };
  const zip = await (typeof archive === 'string'
    ? yauzl.openPromise(archive, options)
    : yauzl.fromBufferPromise(archive, options));

  const nameOf = ({ fileNameRaw, generalPurposeBitFlag, extraFields }: Entry) =>
    // Many tools write UTF-8 without saying so.
    isValidUtf8(fileNameRaw, false)
      ? fileNameRaw.toString('utf8')
      : yauzl.getFileNameLowLevel(generalPurposeBitFlag, fileNameRaw, extraFields, false);

  const unpacked = new Map<string, Buffer>();
  let bytes = 0;
  try {
    for await (const entry of zip.eachEntry()) {
      const name = nameOf(entry);
      if (!wants(name)) continue;
      bytes += entry.uncompressedSize;
      if (bytes > maxBytes) {
        throw new Error(`解压后的内容超过 ${maxBytes / 1024 / 1024} MB，无法打开这个文件`);
      }
      // The stream fails as soon as it holds more than was declared.
      unpacked.set(name, await buffer(await zip.openReadStreamPromise(entry)));
    }
  } finally {
    zip.close();
  }
  return unpacked;
}

/** By their full names. */
export async function readBookTexts(archive: Buffer | string): Promise<Readonly<Record<string, string>>> {
  const entries = await unpackArchive(archive, isBookText);
  const decoder = new TextDecoder();
  return Object.fromEntries([...entries].map(([name, content]) => [name, decoder.decode(content)]));
}
