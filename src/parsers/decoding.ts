/** Turns the bytes of a book's texts into characters. Nearly all are UTF-8; older Chinese books are GBK, and some UTF-16. */

import { detectEncoding } from '../core/text/encoding-detection.ts';

/** The page and the main process both know it. */
interface TextDecoder {
  readonly encoding: string;
  decode(bytes: Uint8Array): string;
}
declare const TextDecoder: new (label?: string, options?: { readonly fatal?: boolean }) => TextDecoder;

/** Fails for anything else. */
export const utf8 = new TextDecoder('utf-8', { fatal: true });
const damagedUtf8 = new TextDecoder('utf-8');

export function decodeBookText(bytes: Uint8Array): string {
  const utf16 = utf16Of(bytes);
  if (utf16) return new TextDecoder(utf16).decode(bytes);
  try {
    // What says GBK and is UTF-8 was converted, and nobody has told it.
    return utf8.decode(bytes);
  } catch {
    return decodeOther(bytes) ?? damagedUtf8.decode(bytes);
  }
}

/** Tells UTF-16 by its mark, or by the zero that stands beside the "<" with which every text of a book begins. */
function utf16Of([first, second]: Uint8Array): string | null {
  if ((first === 0xff && second === 0xfe) || (first === 0x3c && second === 0)) return 'utf-16le';
  if ((first === 0xfe && second === 0xff) || (first === 0 && second === 0x3c)) return 'utf-16be';
  return null;
}

const DECLARED = /(?:encoding|charset)\s*=\s*["']?\s*([\w-]+)/i;
const DECLARATION_BYTES = 1024;
const SAMPLE_BYTES = 64 * 1024;

/** Null for what is UTF-8 with some wrong bytes, or has Latin letters alone: of those most can be read. */
function decodeOther(bytes: Uint8Array): string | null {
  if (detectEncoding(bytes.subarray(0, SAMPLE_BYTES)).id !== 'gbk') return null;
  const beginning = String.fromCharCode(...bytes.subarray(0, DECLARATION_BYTES));
  const declared = decoderFor(DECLARED.exec(beginning)?.[1] ?? '');
  if (declared) return declared.decode(bytes);
  const text = decodeGbk(bytes);
  return text !== null && /\p{Script=Han}{2}/u.test(text) ? text : null;
}

/** Null for what can't be GBK. */
export function decodeGbk(bytes: Uint8Array): string | null {
  try {
    return new TextDecoder('gb18030', { fatal: true }).decode(bytes);
  } catch {
    return null;
  }
}

/** For encodings in which a character takes several bytes. */
function decoderFor(label: string): TextDecoder | null {
  try {
    const decoder = new TextDecoder(label);
    return /^(?:gb|big5|shift_jis|euc-)/i.test(decoder.encoding) ? decoder : null;
  } catch {
    return null;
  }
}
