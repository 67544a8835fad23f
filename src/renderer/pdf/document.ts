/**
 * Opens PDF files in the renderer, whose fonts and character maps lie beside the page in `pdf/`. A large file is
 * read in ranges as its pages need them: the first page never waits for the rest.
 */

import {
  GlobalWorkerOptions,
  getDocument,
  PDFDataRangeTransport,
  type PDFDocumentProxy,
  PDFWorker,
  VerbosityLevel,
} from 'pdfjs-dist/legacy/build/pdf.mjs';
import type { FileBytes } from '../../bridge/families/files.ts';
import { countPictures, type PictureCount } from './picture-news.ts';

export interface OpenDocument {
  readonly document: PDFDocumentProxy;
  readonly pictures: PictureCount;
  close(): void;
}

/** Smaller files are held whole: their pages still turn when the file on the disk has changed. */
const WHOLE_UP_TO = 16 * 1024 * 1024;
/** So is a larger one whose first page is known only after many ranges: then one read is faster. */
const SCATTERED_UP_TO = 256 * 1024 * 1024;
const MOST_RANGES = 24;
const RANGE_BYTES = 256 * 1024;
/** A worker that is still busy so long after its document was closed is ended. */
const LONGEST_FAREWELL_MS = 1000;
/** So is one that has decoded more in pictures: it would keep their memory for the next document. */
const MOST_USED_BYTES = 2e8;

const partUrl = (name: string) => new URL(`pdf/${name}`, document.baseURI).href;

GlobalWorkerOptions.workerSrc = new URL('./pdf.worker.js', import.meta.url).href;

const startWorker = () => new PDFWorker({ verbosity: VerbosityLevel.ERRORS });

/** Each document has its worker, so that none waits for another. One that is free waits for the next document. */
let freeWorker: PDFWorker | null = startWorker();

/** What a person reads for the renderer's own names of failures. */
const FAILURES: Readonly<Record<string, string>> = {
  PasswordException: '文件设了打开密码，这里不能输入密码。请用设密码的软件另存一份不加密的，再打开那一份',
  InvalidPDFException: '文件已损坏，或者不是 PDF',
};

/** `given` is aborted when nobody waits for the document any more. */
export async function openDocument(file: FileBytes, given: AbortSignal): Promise<OpenDocument> {
  const inRanges = file.size > WHOLE_UP_TO && (await load({ range: new FileRanges(file) }, given));
  return inRanges || (await load({ data: await file.arrayBuffer() }, given))!;
}

/** Null when the ranges are too many. */
async function load(
  source: { readonly range?: FileRanges; readonly data?: ArrayBuffer },
  given: AbortSignal,
): Promise<OpenDocument | null> {
  given.throwIfAborted();
  const worker = freeWorker ?? startWorker();
  freeWorker = null;
  const loading = getDocument({
    ...source,
    worker,
    rangeChunkSize: RANGE_BYTES,
    disableAutoFetch: true,
    disableStream: true,
    cMapUrl: partUrl('cmaps/'),
    standardFontDataUrl: partUrl('standard_fonts/'),
    wasmUrl: partUrl('wasm/'),
    iccUrl: partUrl('iccs/'),
    useSystemFonts: true,
    isEvalSupported: false,
    verbosity: 0,
  });

  const closing = new AbortController();
  let pictures: PictureCount | undefined;
  async function close(): Promise<void> {
    const isLight = !pictures || pictures.allBytes < MOST_USED_BYTES;
    closing.abort();
    const isIdle = await Promise.race([
      loading.destroy().then(() => true),
      new Promise<false>((resolve) => setTimeout(() => resolve(false), LONGEST_FAREWELL_MS)),
    ]);
    if (!freeWorker && isIdle && isLight) freeWorker = worker;
    else worker.destroy();
    freeWorker ??= startWorker();
  }
  const ended = AbortSignal.any([given, ...(source.range ? [source.range.ended] : [])]);
  try {
    const document = await unlessAborted(loading.promise, ended);
    if (document.numPages === 0) throw new Error('文件里一页也没有');
    source.range?.allowAll();
    given.addEventListener('abort', close);
    // Without its bytes no page can be drawn any more: whoever waits for one is told so.
    source.range?.ended.addEventListener('abort', () => void loading.destroy());
    pictures = countPictures(worker.port, closing.signal);
    return { document, pictures, close };
  } catch (error) {
    if (error === SCATTERED) {
      await close();
      return null;
    }
    // Whatever the worker is at ends at once.
    void loading.destroy();
    worker.destroy();
    const { name } = error as Error;
    throw Object.hasOwn(FAILURES, name) ? new Error(FAILURES[name]) : error;
  }
}

/** The renderer never answers for a document that was let go. */
function unlessAborted<T>(answer: Promise<T>, signal: AbortSignal): Promise<T> {
  return new Promise((resolve, reject) => {
    signal.addEventListener('abort', () => reject(signal.reason));
    answer.then(resolve, reject);
  });
}

const SCATTERED = Symbol('too many ranges');

/** Hands over the ranges of a file that the renderer asks for. */
class FileRanges extends PDFDataRangeTransport {
  readonly #file: FileBytes;
  readonly #end = new AbortController();
  #left: number;

  constructor(file: FileBytes) {
    super(file.size, null);
    this.#file = file;
    this.#left = file.size > SCATTERED_UP_TO ? Number.POSITIVE_INFINITY : MOST_RANGES;
  }

  /** Aborted when a range can't be read, since the file has changed, or when there are too many. */
  get ended(): AbortSignal {
    return this.#end.signal;
  }

  allowAll(): void {
    this.#left = Number.POSITIVE_INFINITY;
  }

  /** The renderer needs nothing more. */
  override abort(): void {
    this.#end.abort();
  }

  override requestDataRange(begin: number, end: number): void {
    if (this.#left-- === 0) this.#end.abort(SCATTERED);
    if (this.ended.aborted) return;
    this.#file
      .slice(begin, end)
      .arrayBuffer()
      .then(
        (bytes) => !this.ended.aborted && this.onDataRange(begin, new Uint8Array(bytes)),
        () => this.#end.abort(new Error('文件在读取时改变了')),
      );
  }
}
