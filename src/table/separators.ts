/** Which values and characters take part in looking for the structure inside cells. */

/** UTF-16 units of a value that is looked into. */
const MAX_ANALYSABLE_LENGTH = 600;

const BASE64_BLOB = /^[A-Za-z0-9+/]{40,}={0,2}$/;
const WEB_ADDRESS = /https?:\/\//;
const MARKUP_TAG = /<[^>]+>/;
const UNICODE_ESCAPE = /\\u[0-9a-fA-F]{4}/;

/** Blobs, addresses and markup hold separators that separate nothing. */
export function isAnalysable(value: string): boolean {
  const text = value.trim();
  if (text === '' || text.length > MAX_ANALYSABLE_LENGTH) return false;
  return ![BASE64_BLOB, WEB_ADDRESS, MARKUP_TAG, UNICODE_ESCAPE].some((noise) => noise.test(text));
}

/** Whatever isn't a part of numbers, names, Chinese sentences, quotes and paths: those never separate. */
const SEPARATOR = /[^\w.+\-\s\u4e00-\u9fff\u3000-\u303f\uff00-\uffef"'/\\]/;

export const holdsSeparator = (text: string) => SEPARATOR.test(text);
