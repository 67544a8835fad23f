/** Turns what an opened book consists of, the texts of its archive or one whole text, into the model that readers show. */

import type { DocumentModel } from '../core/book/document.ts';
import type { ParserKind } from '../core/text/domains.ts';
import { parseDocx } from './docx/docx.ts';
import { parseEpub } from './epub/epub.ts';
import { isZipKind, unsupportedReason } from './kind.ts';
import { parseText } from './text-as-book.ts';

export interface BookPayload {
  /** The archive's text entries by their full name. */
  readonly files?: Readonly<Record<string, string>>;
  readonly content?: string;
}

/** Fails with a sentence for the person. */
export function parseByKind(kind: ParserKind, payload: BookPayload, name = ''): DocumentModel {
  const title = baseName(name);
  if (isZipKind(kind)) {
    const files = new Map(Object.entries(payload.files ?? {}));
    return kind === 'epub' ? parseEpub(files, title) : parseDocx(files, title);
  }
  if (kind === 'pdf') throw new Error('PDF 走 PdfView 旁路渲染，不经 parseByKind');
  if (kind === 'image') throw new Error('图片走 ImageView 旁路渲染，不经 parseByKind');
  const reason = unsupportedReason(kind);
  if (reason !== null) throw new Error(reason);
  return parseText(payload.content ?? '', title);
}

/** A file name without its last extension: the title of a book that names none. */
export function baseName(name = ''): string {
  return name.replace(/\.[^.]+$/, '');
}
