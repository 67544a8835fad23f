/** What the letters of a paragraph ask of its setting, whatever text it stands in. */

/** The beginning tells: a line can have a million characters. */
const SAMPLE_LENGTH = 2000;

const LATIN = /[A-Za-z\u00c0-\u024f]/;
const CHINESE = /[\u3400-\u9fff]/;
/** In a line that is filled up, the one before it would be torn apart. */
const LONG_WORD = /[!-~\u00c0-\u024f]{16}/;

/**
 * One within a word or before it. Behind a word the same character closes a quotation, and there it is as wide as the marks
 * of a Chinese text; only in "rock ’n’ roll" it doesn't.
 */
const APOSTROPHE = /(?<![^\s0-9A-Za-z\u00c0-\u024f])’(?=[0-9A-Za-z\u00c0-\u024f])|(?<=\s’n)’/g;

/** The share of the characters that are as wide as a Chinese one. */
function wideShare(text: string): number {
  const length = Math.min(text.length, SAMPLE_LENGTH);
  let wide = 0;
  for (let at = 0; at < length; at++) {
    const code = text.charCodeAt(at);
    if (code >= 0x2e80 && code < 0xfff0) wide++;
  }
  return length === 0 ? 1 : wide / length;
}

export const isNarrow = (text: string): boolean => wideShare(text) < 0.1;

/** English, or another language in the same letters: it has their quotation marks, and spaces between its words. */
export const isEnglish = (text: string): boolean =>
  isNarrow(text) && LATIN.test(text.slice(0, SAMPLE_LENGTH));

/**
 * Whether the lines keep the lengths that their words give them. Filled up, those of Chinese gain a hair between the
 * characters, those of English holes between the words: the browser hyphenates none.
 */
export const isRagged = (text: string): boolean =>
  wideShare(text) < 0.3 || !CHINESE.test(text) || LONG_WORD.test(text);

/** Where the apostrophes of a text stand. */
export const apostrophesIn = (text: string): readonly number[] =>
  text.includes('’') ? Array.from(text.matchAll(APOSTROPHE), ({ index }) => index) : [];
