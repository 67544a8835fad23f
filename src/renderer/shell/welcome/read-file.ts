/** Reads a file that was dropped without a place on the disk, whole: nobody can read it line by line later. */

import { strFromU8, unzipSync } from 'fflate';
import { detectKind } from '../../../core/text/domains.ts';
import { isBookText, isZipKind, MAX_UNPACKED_BYTES, unsupportedReason } from '../../../parsers/kind.ts';
import type { Opened } from '../open-file.ts';

/** Fails with a sentence for the person. */
export async function readFile(file: File): Promise<Opened> {
  const { name } = file;
  const kind = detectKind(name);
  const reason = unsupportedReason(kind);
  if (reason !== null) throw new Error(reason);
  if (isZipKind(kind)) return { kind, name, path: null, files: await textsOf(file) };
  if (kind === 'text' || kind === 'table') {
    return { channel: 'whole', kind, name, path: null, content: await file.text() };
  }
  throw new Error(kind === 'pdf' ? '读不到 PDF 字节' : '读不到图片字节');
}

async function textsOf(file: File): Promise<Record<string, string>> {
  let bytes = 0;
  const entries = unzipSync(new Uint8Array(await file.arrayBuffer()), {
    filter({ name, originalSize }) {
      const isWanted = isBookText(name);
      if (isWanted) bytes += originalSize;
      if (bytes > MAX_UNPACKED_BYTES) throw new Error(`解压后的内容超过 ${MAX_UNPACKED_BYTES / 2 ** 20} MB`);
      return isWanted;
    },
  });
  return Object.fromEntries(Object.entries(entries).map(([name, text]) => [name, strFromU8(text)]));
}
