/** The outline of a PDF file as a flat list. Whatever can't be read of it is left out, and never fails. */

import type { PDFDocumentProxy } from 'pdfjs-dist/legacy/build/pdf.mjs';

export interface PdfOutlineEntry {
  readonly title: string;
  /** 0 at the top. */
  readonly level: number;
  /** From 0; null where the entry leads nowhere in this file. */
  readonly page: number | null;
}

type OutlineItem = Awaited<ReturnType<PDFDocumentProxy['getOutline']>>[number];
type PageRef = Parameters<PDFDocumentProxy['getPageIndex']>[0];
type OutlineSource = Pick<PDFDocumentProxy, 'getOutline' | 'getDestination' | 'getPageIndex'>;

export async function readOutline(document: OutlineSource): Promise<readonly PdfOutlineEntry[]> {
  const items = await document.getOutline().catch(() => null);
  const entries: PdfOutlineEntry[] = [];
  for (const { item, level } of flatten(items ?? [])) {
    const page = await pageOf(document, item.dest).catch(() => null);
    entries.push({ title: item.title?.trim() || '（未命名）', level, page });
  }
  return entries;
}

function* flatten(items: readonly OutlineItem[], level = 0): Generator<{ item: OutlineItem; level: number }> {
  for (const item of items) {
    yield { item, level };
    yield* flatten(item.items, level + 1);
  }
}

async function pageOf(document: OutlineSource, destination: OutlineItem['dest']): Promise<number | null> {
  const explicit = typeof destination === 'string' ? await document.getDestination(destination) : destination;
  const page: unknown = explicit?.[0];
  // Some files write the page's number in the place of a reference to it.
  const index = typeof page === 'object' ? await document.getPageIndex(page as PageRef) : page;
  return Number.isSafeInteger(index) ? (index as number) : null;
}
