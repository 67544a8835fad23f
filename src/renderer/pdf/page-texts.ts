/** The texts of a PDF file's pages, each read once, and the pages that hold some words, also over the end of a line. */

import type { PDFDocumentProxy } from 'pdfjs-dist/legacy/build/pdf.mjs';
import { escapeRegExp } from '../../core/text/query.ts';

export interface PageTexts {
  /** Whether a page, counted from 0, holds a query in its `normalized` form. */
  has(page: number, query: string): Promise<boolean>;
  /** Whether all pages that were read so far are without any text, as those of a scan are. */
  areEmpty(): Promise<boolean>;
}

/** Chinese and Japanese characters with their signs. */
const UNSPACED = String.raw`[\p{sc=Han}\p{sc=Hiragana}\p{sc=Katakana}\u3000-\u303f\uff00-\uffef]`;
const BESIDE_UNSPACED = new RegExp(String.raw`(?<=${UNSPACED})\s|\s(?=${UNSPACED})`, 'gu');

/**
 * The form in which words are compared: upper and lower case are the same, and so are all blanks. Beside a Chinese character
 * there is none: the file rarely has one, the renderer makes some of the distance between two letters.
 */
export const normalized = (words: string): string =>
  words
    .toLowerCase()
    .replace(/\s+/g, (blank) => (blank.includes('\n') ? '\n' : ' '))
    .trim()
    .replace(BESIDE_UNSPACED, '');

/** A line may end at a blank, and within a word, with a hyphen or without. */
const patternOf = (query: string): RegExp =>
  new RegExp(
    Array.from(query, (char) => (char === ' ' ? String.raw`[ \n]` : escapeRegExp(char))).join('(?:-?\n)?'),
  );

export function createPageTexts(document: Pick<PDFDocumentProxy, 'getPage'>): PageTexts {
  /** Null for a page that can't be read. */
  const texts = new Map<number, Promise<string | null>>();

  async function read(index: number): Promise<string> {
    const page = await document.getPage(index + 1);
    const { items } = await page.getTextContent();
    const pieces = items.map((item) => ('str' in item ? item.str + (item.hasEOL ? '\n' : '') : ''));
    return normalized(pieces.join(''));
  }

  return {
    async has(page, query) {
      let text = texts.get(page);
      if (!text) {
        text = read(page).catch(() => null);
        texts.set(page, text);
      }
      return patternOf(query).test((await text) ?? '');
    },
    async areEmpty() {
      return (await Promise.all(texts.values())).every((text) => text === '');
    },
  };
}
