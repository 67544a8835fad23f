/** The texts of a PDF file's pages, each read once, and the pages that hold some words. */

import type { PDFDocumentProxy } from 'pdfjs-dist/legacy/build/pdf.mjs';
import { holds, printedText, type Words } from '../../core/pdf/printed-words.ts';

export interface PageTexts {
  /** Whether a page, counted from 0, holds the words. */
  has(page: number, words: Words): Promise<boolean>;
  /** Whether all pages that were read so far are without any text, as those of a scan are. */
  areEmpty(): Promise<boolean>;
}

export function createPageTexts(document: Pick<PDFDocumentProxy, 'getPage'>): PageTexts {
  /** Null for a page that can't be read. */
  const texts = new Map<number, Promise<string | null>>();

  async function read(index: number): Promise<string> {
    const page = await document.getPage(index + 1);
    const { items } = await page.getTextContent();
    return printedText(items.filter((item) => 'str' in item)).text;
  }

  return {
    async has(page, words) {
      let text = texts.get(page);
      if (!text) {
        text = read(page).catch(() => null);
        texts.set(page, text);
      }
      return holds((await text) ?? '', words);
    },
    async areEmpty() {
      return (await Promise.all(texts.values())).every((text) => text === '');
    },
  };
}
