/** Where the outline and the links of a PDF file lead: to a page, and mostly to a point in it. */

import type { PDFDocumentProxy } from 'pdfjs-dist/legacy/build/pdf.mjs';

export interface PdfPlace {
  /** From 0. */
  readonly page: number;
  /** In the page's own points; absent for the page as a whole. */
  readonly point?: readonly [x: number, y: number];
}

export type Destination = string | readonly unknown[] | null | undefined;
type PageRef = Parameters<PDFDocumentProxy['getPageIndex']>[0];
export type PlaceSource = Pick<PDFDocumentProxy, 'getDestination' | 'getPageIndex'>;

/** Null for what leads nowhere in this file. */
export async function placeOf(document: PlaceSource, destination: Destination): Promise<PdfPlace | null> {
  const explicit: Destination =
    typeof destination === 'string' ? await document.getDestination(destination) : destination;
  if (!Array.isArray(explicit)) return null;
  const [page, view, ...rest]: readonly unknown[] = explicit;
  // Some files write the page's number in the place of a reference to it.
  const index = typeof page === 'object' ? await document.getPageIndex(page as PageRef) : page;
  if (!Number.isSafeInteger(index)) return null;
  return { page: index as number, ...pointOf((view as { name?: unknown } | undefined)?.name, rest) };
}

/** Which of the numbers behind a view's name are a point; −1 where only the height is told. */
const POINTS: Readonly<Record<string, readonly [x: number, y: number]>> = {
  XYZ: [0, 1],
  FitH: [-1, 0],
  FitBH: [-1, 0],
  FitR: [0, 3],
};

function pointOf(view: unknown, numbers: readonly unknown[]): Pick<PdfPlace, 'point'> {
  const [x, y] = (POINTS[String(view)] ?? []).map((at) => numbers[at]);
  return typeof y === 'number' ? { point: [Number(x) || 0, y] } : {};
}
