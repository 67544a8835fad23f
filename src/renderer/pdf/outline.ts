/** The outline of a PDF file as a flat list. Whatever can't be read of it is left out, and never fails. */

import type { PDFDocumentProxy } from 'pdfjs-dist/legacy/build/pdf.mjs';
import { mayFail } from '../../core/app/faults.ts';
import { type PdfPlace, type PlaceSource, placeOf } from './link-target.ts';

export interface PdfOutlineEntry {
  readonly title: string;
  /** 0 at the top. */
  readonly level: number;
  /** From 0; null where the entry leads nowhere in this file. */
  readonly page: number | null;
  readonly point?: PdfPlace['point'];
}

type OutlineItem = Awaited<ReturnType<PDFDocumentProxy['getOutline']>>[number];
type OutlineSource = Pick<PDFDocumentProxy, 'getOutline'> & PlaceSource;

export async function readOutline(document: OutlineSource): Promise<readonly PdfOutlineEntry[]> {
  const items = await document.getOutline().catch(mayFail);
  const entries: PdfOutlineEntry[] = [];
  for (const { item, level } of flatten(items ?? [])) {
    const { page, point } = (await placeOf(document, item.dest).catch(mayFail)) ?? { page: null };
    entries.push({ title: item.title?.trim() || '（未命名）', level, page, point });
  }
  return entries;
}

function* flatten(items: readonly OutlineItem[], level = 0): Generator<{ item: OutlineItem; level: number }> {
  for (const item of items) {
    yield { item, level };
    yield* flatten(item.items, level + 1);
  }
}
