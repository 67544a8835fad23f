/** The texts of a PDF file's pages, each read once, and the pages that hold a word. Upper and lower case are the same. */

import type { PDFDocumentProxy } from 'pdfjs-dist/legacy/build/pdf.mjs';

export interface PageTexts {
  /** Whether a page, counted from 0, holds a query in its `normalized` form. */
  has(page: number, query: string): Promise<boolean>;
}

export const normalized = (query: string): string => query.trim().toLowerCase();

export function createPageTexts(document: Pick<PDFDocumentProxy, 'getPage'>): PageTexts {
  const texts = new Map<number, Promise<string>>();

  async function read(index: number): Promise<string> {
    const page = await document.getPage(index + 1);
    const { items } = await page.getTextContent();
    return items
      .map((item) => ('str' in item ? item.str : ''))
      .join('')
      .toLowerCase();
  }

  return {
    async has(page, query) {
      let text = texts.get(page);
      if (!text) {
        // A page that can't be read has no text.
        text = read(page).catch(() => '');
        texts.set(page, text);
      }
      return (await text).includes(query);
    },
  };
}
