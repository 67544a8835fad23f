/** Takes a file that was dropped without a place on the disk. A text is read whole: nobody can read it line by line later. */

import { detectKind } from '../../core/text/domains.ts';
import { isZipKind, unsupportedReason } from '../../parsers/kind.ts';
import type { Opened } from '../shell/open-file.ts';

/** Fails with a sentence for the person. */
export async function readFile(file: File): Promise<Opened> {
  const { name } = file;
  const kind = detectKind(name);
  const reason = unsupportedReason(kind);
  if (reason !== null) throw new Error(reason);
  if (isZipKind(kind)) return { kind, name, path: null, archive: file };
  if (kind === 'text' || kind === 'table') {
    return { channel: 'whole', kind, name, path: null, content: await file.text() };
  }
  throw new Error(kind === 'pdf' ? '读不到 PDF 字节' : '读不到图片字节');
}
