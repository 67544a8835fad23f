/**
 * One page of a PDF file on the screen: its picture, sharp at the width it has room for, and over it the text as
 * transparent pieces that can be selected, each where its words stand in the picture.
 */

import { type PDFDocumentProxy, type PDFPageProxy, TextLayer } from 'pdfjs-dist/legacy/build/pdf.mjs';
import { mayFail } from '../../core/app/faults.ts';
import { type Piece, placesOf, printedText, type Words } from '../../core/pdf/printed-words.ts';
import { element } from '../dom/element.ts';
import type { FogPicture } from '../fog/region-veil.ts';
import { type Canvases, createCanvases } from './canvases.ts';
import type { OpenDocument } from './document.ts';
import type { Lack } from './picture-news.ts';
import { reachForPointer } from './select-from-beside.ts';

/** What a page is drawn for: when it has changed, the page is drawn anew. */
export interface Room {
  /** The view's width in px. */
  readonly width: number;
  /** 1 fits the width. */
  readonly zoom: number;
  /** Device pixels a px. */
  readonly density: number;
}

export interface PageBox {
  readonly room: Room;
  readonly element: HTMLElement;
  readonly picture: FogPicture;
  /** Where words stand on it: each place as the pieces of text that hold it. */
  find(words: Words): readonly (readonly HTMLElement[])[];
  /** Shows the picture there is at the size of another room, until a sharp one comes. */
  stretch(room: Room): void;
  remove(): void;
}

export interface PageDrawing {
  readonly index: number;
  readonly room: Room;
  readonly box: Promise<PageBox>;
  /** Its white paper, for the time until the page is drawn. */
  sheet(): Promise<HTMLElement>;
  cancel(): void;
}

/** In px a point: at this size, the fog's blur makes the print of a page illegible. */
const FOG_SCALE = 0.6;
const MARGIN_PX = 24;
const NARROWEST_PX = 200;
/** The share of the view's width that a page has at zoom 1. */
const PAGE_SHARE = 0.94;
/** What a browser can hold as one picture. Beyond, the picture is drawn smaller and enlarged. */
const MOST_PIXELS = 33e6;
const LONGEST_SIDE = 2 ** 15 - 1;
/** The decoded pictures of a page are kept for another size of it, unless they take more. */
const MOST_KEPT_BYTES = 5e8;
const LACKS: Readonly<Record<Lack, string>> = {
  huge: '这一页有图片太大，没有显示',
  damaged: '这一页有内容已损坏，没有显示',
};
/** In points, for a page that can't say: A4. */
const UNKNOWN_SIZE = { width: 595, height: 842 };

export function roomOf(host: HTMLElement, zoom: number): Room {
  return { width: host.clientWidth, zoom, density: devicePixelRatio || 1 };
}

export const isSameRoom = (a: Room, b: Room): boolean =>
  a.width === b.width && a.zoom === b.zoom && a.density === b.density;

/** Px a point. */
const scaleOf = ({ width, zoom }: Room, pageWidth: number) =>
  (Math.max(NARROWEST_PX, width - MARGIN_PX) / pageWidth) * PAGE_SHARE * zoom;

/** The pages of one open document. */
export interface Pages {
  readonly document: PDFDocumentProxy;
  /** `index` counts from 0. */
  draw(index: number, room: Room): PageDrawing;
  /**
   * The renderer keeps the decoded pictures of a drawn page, for another size of it. Those of all other pages are let go of
   * here: they would stay until the file is closed.
   */
  keepPictures(isWanted: (index: number) => boolean): void;
  close(): void;
}

export function createPages({ document, pictures, close }: OpenDocument): Pages {
  const canvases = createCanvases();
  /** Those of which the renderer may have pictures. */
  const drawn = new Map<number, PDFPageProxy>();

  async function draw(order: Order, cancelled: AbortSignal): Promise<PageBox> {
    cancelled.throwIfAborted();
    const { index, page } = order;
    drawn.set(index, page);
    const box = await drawBox(order, cancelled);
    if (pictures.bytesOf(index) > MOST_KEPT_BYTES) letPicturesGo(index, page);
    const lack = pictures.lackOf(index);
    if (lack) box.element.append(element('p', { className: 'pdf-lacking', textContent: LACKS[lack] }));
    return box;
  }

  function letPicturesGo(index: number, page: PDFPageProxy): void {
    drawn.delete(index);
    // While the page is still being read, they go only afterwards.
    if (page.cleanup()) pictures.letGo(index);
  }

  return {
    document,
    draw(index, room) {
      const cancelling = new AbortController();
      const opened = document.getPage(index + 1);
      const box = opened.then(
        (page) => draw({ page, index, room, canvases }, cancelling.signal),
        () => brokenBox(index, room),
      );
      // Whoever cancels waits for nothing.
      box.catch(mayFail);
      const sheet = async () => {
        const size = await opened.then(sizeOf, () => UNKNOWN_SIZE);
        const made = element('div', { className: 'pdf-page-wrap' });
        fitSheet(made, size, room);
        return made;
      };
      return { index, room, box, sheet, cancel: () => cancelling.abort() };
    },
    keepPictures(isWanted) {
      for (const [index, page] of drawn) if (!isWanted(index)) letPicturesGo(index, page);
    },
    close() {
      canvases.clear();
      close();
    },
  };
}

interface Order {
  readonly page: PDFPageProxy;
  readonly index: number;
  readonly room: Room;
  readonly canvases: Canvases;
}

async function drawBox({ page, index, room, canvases }: Order, cancelled: AbortSignal): Promise<PageBox> {
  const size = sizeOf(page);
  const viewport = page.getViewport({ scale: scaleOf(room, size.width) });
  const { width, height } = viewport;
  const density = Math.min(
    room.density,
    Math.sqrt(MOST_PIXELS / (width * height)),
    LONGEST_SIDE / Math.max(width, height),
  );
  const canvas = canvases.take(Math.ceil(width * density), Math.ceil(height * density));
  // The renderer measures words in no language: in another they would have other fonts, and other widths.
  const layer = element('div', { className: 'pdf-text-layer', lang: '' });
  const drawing = page.render({ canvas, viewport: page.getViewport({ scale: viewport.scale * density }) });
  const pieces: Piece[] = [];
  const textContentSource = page.streamTextContent().pipeThrough(listedIn(pieces));
  const writing = new TextLayer({ textContentSource, container: layer, viewport });
  const cancel = () => {
    drawing.cancel();
    writing.cancel();
  };
  cancelled.addEventListener('abort', cancel);
  // A scanned page has no text, and one whose text can't be read still shows.
  const written = writing.render().catch(mayFail);
  try {
    await drawing.promise;
    await written;
  } catch (error) {
    canvases.giveBack(canvas);
    if (cancelled.aborted) throw error;
    return brokenBox(index, room, size);
  } finally {
    cancelled.removeEventListener('abort', cancel);
  }
  const text = { layer, pieces, elements: writing.textDivs };
  const release = () => canvases.giveBack(canvas);
  return pageBox(index, room, { size, canvas, text, release });
}

/** Passes a page's text on as it comes, and lists its pieces. */
function listedIn(pieces: Piece[]): TransformStream<{ readonly items: readonly Piece[] }> {
  return new TransformStream({
    transform(part, passed) {
      pieces.push(...part.items);
      passed.enqueue(part);
    },
  });
}

/** In points. */
interface Size {
  readonly width: number;
  readonly height: number;
}

const sizeOf = (page: PDFPageProxy): Size => page.getViewport({ scale: 1 });

function fitSheet({ style }: HTMLElement, { width, height }: Size, room: Room): void {
  const scale = scaleOf(room, width);
  style.setProperty('--total-scale-factor', String(scale));
  // Whole device pixels, so that the picture lies on the screen's own.
  const whole = (points: number) => `${Math.ceil(points * scale * room.density) / room.density}px`;
  style.width = whole(width);
  style.height = whole(height);
}

interface PageText {
  readonly layer: HTMLElement;
  readonly pieces: readonly Piece[];
  /** One for each piece. Those without letters aren't in the layer. */
  readonly elements: readonly HTMLElement[];
}

interface Parts {
  readonly size: Size;
  readonly canvas: HTMLCanvasElement;
  readonly text?: PageText;
  readonly release?: () => void;
}

const isInLayer = ({ parentNode }: HTMLElement) => parentNode !== null;

function pageBox(index: number, room: Room, { size, canvas, text, release }: Parts): PageBox {
  const box = element('div', { className: 'pdf-page-wrap' }, canvas, ...(text ? [text.layer] : []));
  box.dataset.page = String(index);
  fitSheet(box, size, room);
  if (text) reachForPointer(box, text.elements.filter(isInLayer));
  return {
    room,
    element: box,
    picture: {
      unit: index,
      wrap: box,
      canvasClass: 'pdf-fog',
      source: canvas,
      plainWidth: FOG_SCALE * size.width,
    },
    find(words) {
      if (!text) return [];
      const places = placesOf(printedText(text.pieces), words);
      return places.map(({ from, to }) => text.elements.slice(from, to).filter(isInLayer));
    },
    stretch: (room) => fitSheet(box, size, room),
    remove() {
      box.remove();
      release?.();
    },
  };
}

/** A page that can't be drawn has its place all the same. */
function brokenBox(index: number, room: Room, size = UNKNOWN_SIZE): PageBox {
  const box = pageBox(index, room, { size, canvas: element('canvas', { className: 'pdf-page' }) });
  box.element.append(element('p', { className: 'pdf-broken', textContent: '这一页无法显示' }));
  return box;
}
