/** Which parser opens a file, decided by the end of its name alone, and which kinds can't be opened and why. */

import type { ParserKind } from '../core/text/domains.ts';

/** The first ending that fits decides; any other name is text. */
const ENDINGS: readonly (readonly [RegExp, ParserKind])[] = [
  [/\.epub$/i, 'epub'],
  [/\.docx$/i, 'docx'],
  [/\.doc$/i, 'doc-legacy'],
  [/\.pdf$/i, 'pdf'],
  [/\.(png|jpe?g|webp|gif|bmp|avif)$/i, 'image'],
  [/\.[ct]sv$/i, 'table'],
];

export function detectKind(name = ''): ParserKind {
  return ENDINGS.find(([ending]) => ending.test(name))?.[1] ?? 'text';
}

/** A book that is an archive of texts. */
export function isZipKind(kind: ParserKind): kind is 'epub' | 'docx' {
  return kind === 'epub' || kind === 'docx';
}

/** The entries of its archive that a book is made of: its texts, and none of its pictures, fonts and style sheets. */
export function isBookText(entry: string): boolean {
  return /\.(xhtml|html|htm|opf|ncx|xml|rels)$/i.test(entry);
}

export const UNSUPPORTED: Readonly<Partial<Record<ParserKind, string>>> = Object.freeze({
  'doc-legacy': '旧版 .doc 格式暂不支持，请在 Word 中另存为 .docx 后重试',
});

/** The sentence for a person; null for a kind that opens. */
export function unsupportedReason(kind: ParserKind): string | null {
  return UNSUPPORTED[kind] ?? null;
}
