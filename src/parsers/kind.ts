/** What the kinds of files mean to a parser: which are archives, and which can't be opened and why. */

import type { ParserKind } from '../core/text/domains.ts';

/** A book that is an archive of texts. */
export function isZipKind(kind: ParserKind): kind is 'epub' | 'docx' {
  return kind === 'epub' || kind === 'docx';
}

/** The entries of its archive that a book is made of: its texts, and none of its pictures, fonts and style sheets. */
export function isBookText(entry: string): boolean {
  return /\.(xhtml|html|htm|opf|ncx|xml|rels)$/i.test(entry);
}

/** What the texts of one book may take, unpacked. */
export const MAX_UNPACKED_BYTES = 256 * 1024 * 1024;

const UNSUPPORTED: Readonly<Partial<Record<ParserKind, string>>> = Object.freeze({
  'doc-legacy': '旧版 .doc 格式暂不支持，请在 Word 中另存为 .docx 后重试',
});

/** The sentence for a person; null for a kind that opens. */
export function unsupportedReason(kind: ParserKind): string | null {
  return UNSUPPORTED[kind] ?? null;
}
