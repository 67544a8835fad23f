/** What the kinds of files mean to a parser: which are archives, and which can't be opened and why. */

import type { ParserKind } from '../core/text/domains.ts';

/** A book that is an archive of texts. */
export function isZipKind(kind: ParserKind): kind is 'epub' | 'docx' {
  return kind === 'epub' || kind === 'docx';
}

/** The entries of its archive that a book is made of: its texts, and none of its pictures, fonts and style sheets. */
export function isBookText(entry: string): boolean {
  return /\.(xhtml|xht|html|htm|opf|ncx|xml|rels)$/i.test(entry);
}

export interface UnpackLimits {
  readonly entries: number;
  readonly entryBytes: number;
  readonly bytes: number;
}

/** Above any honest book: the longest novels have some 40 million characters, in thousands of documents. */
export const UNPACK_LIMITS: UnpackLimits = {
  entries: 65_535,
  entryBytes: 64 * 2 ** 20,
  bytes: 128 * 2 ** 20,
};

/** The file can't be opened, and the message tells a person why. */
export class BookRefusal extends Error {}

export const DAMAGED_BOOK = '文件已损坏，或者不是它的名字所说的那种文件';

/** Word keeps a document with a password in a file like its old ones: the beginning alone does not tell which it is. */
export const LOCKED_OR_OLD =
  '文件有密码保护，或者是旧版 .doc 格式，请在 Word 中另存为不带密码的 .docx 后重试';

export const EMPTY_BOOK = '文件是空的';

export interface UnpackedCount {
  /** `count`: all entries of the archive, also those that stay packed. */
  entries(count: number): void;
  /** An entry is about to be unpacked, to the size that the archive declares. */
  add(bytes: number): void;
}

/** Counts what is unpacked of one archive, and refuses it as soon as that is too much. */
export function countUnpacked(limits = UNPACK_LIMITS): UnpackedCount {
  const megabytes = (bytes: number) => `${Math.round(bytes / 2 ** 20)} MB`;
  let total = 0;
  return {
    entries(count) {
      if (count > limits.entries) throw new BookRefusal(`压缩包里的文件超过 ${limits.entries} 个，无法打开`);
    },
    add(bytes) {
      if (bytes > limits.entryBytes) {
        throw new BookRefusal(`其中一个文件解压后超过 ${megabytes(limits.entryBytes)}，无法打开`);
      }
      total += bytes;
      if (total > limits.bytes)
        throw new BookRefusal(`解压后的内容超过 ${megabytes(limits.bytes)}，无法打开这个文件`);
    },
  };
}

const UNSUPPORTED: Readonly<Partial<Record<ParserKind, string>>> = Object.freeze({
  'doc-legacy': '旧版 .doc 格式暂不支持，请在 Word 中另存为 .docx 后重试',
});

/** The sentence for a person; null for a kind that opens. */
export function unsupportedReason(kind: ParserKind): string | null {
  return UNSUPPORTED[kind] ?? null;
}
