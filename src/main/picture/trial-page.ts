/**
 * The page in which drawings are tried, and what each of them takes there: memory and processor time of its own, whatever the
 * page has taken for others and however busy the machine is.
 */

import { setTimeout as sleep } from 'node:timers/promises';
import type { DrawingFacts } from '../../bridge/families/files.ts';
import type { Desktop, HiddenPage } from '../../platform/types.ts';

/** The drawing takes more than it may, on any machine. */
export class TooMuch extends Error {}

/** All of its time is over, whatever else the machine did. */
export class TooLate extends Error {}

const SCRIPT = 'page-of-drawings.script.js';
const MEGABYTE = 1024 * 1024;
/** What a drawing may add to the page each time that it is drawn. A plot of 20,000 points takes half of it. */
const MOST_MEMORY = 512 * MEGABYTE;
/** Once the page has grown by so much, its objects are counted without garbage. That takes longer than a small drawing. */
const NOTABLE_MEMORY = 8 * MEGABYTE;
/** The objects of a small drawing. */
const ORDINARY_OBJECTS = 100 * 1024;
/** The page keeps what it has drawn, up to here. */
const MOST_KEPT = 256 * MEGABYTE;
const WATCH_MS = 50;
/** So much travels at once: others wait for it. A multiple of three, so that the texts of the pieces make one. */
const PIECE_BYTES = 3 * 256 * 1024;

/** What it brings along, such as fonts, no later drawing has to answer for. */
const FIRST_DRAWING = Buffer.from(
  `<svg xmlns="http://www.w3.org/2000/svg" width="99" height="99"><style>@media print {}</style>
  <linearGradient id="g"><stop/></linearGradient><filter id="f"><feGaussianBlur stdDeviation="3"/></filter>
  ${['sans-serif', 'serif', 'monospace']
    .map(
      (font) =>
        `<g font-family="${font}"><text y="50">Ab 字</text><text y="99" font-weight="bold">Ab 字</text></g>`,
    )
    .join('')}<path d="M0 0H99V99z" fill="url(#g)" filter="url(#f)"/></svg>`,
);

export class TrialPage {
  readonly #page: HiddenPage;
  /** Bytes that its process took before it drew anything for others, when its objects were last counted, and now. */
  #first = 0;
  #counted = 0;
  #now = 0;
  /** Bytes of its objects. Those of small drawings are an estimate until all are counted again. */
  #objects = 0;

  private constructor(page: HiddenPage) {
    this.#page = page;
  }

  /** Null where the browser has no such pages. */
  static async open(openHiddenPage: Desktop['openHiddenPage'], clockMs: number): Promise<TrialPage | null> {
    const page = await openHiddenPage(SCRIPT);
    if (!page) return null;
    const trials = new TrialPage(page);
    try {
      await trials.try(FIRST_DRAWING, () => Number.POSITIVE_INFINITY, clockMs);
      await trials.#countObjects();
      trials.#first = trials.#now;
      return trials;
    } catch (error) {
      page.end();
      throw error;
    }
  }

  /** It has kept so much that another page had better go on. */
  get isFull(): boolean {
    return this.#now - this.#first > MOST_KEPT;
  }

  end(): void {
    this.#page.end();
  }

  /**
   * Null for what is no drawing. Fails with `TooMuch` or `TooLate`, while the page may still be at it, or with another error once
   * that has ended. `processorMs`: for each time that it is drawn, as things stand then.
   */
  async try(drawing: Uint8Array, processorMs: () => number, clockMs: number): Promise<DrawingFacts | null> {
    const page = this.#page;
    const watched = <T>(step: () => Promise<T>) =>
      whileBelow(
        () => MOST_MEMORY,
        page.memory,
        () => whileBelow(processorMs, page.processorTime, step),
      );

    const drawAll = async () => {
      const size = await watched(() => this.#send(drawing));
      if (!size) return null;
      while (await watched(() => page.ask('drawNext()')));
      // As measured in windows: other memory comes with its objects, and with the shapes that its text describes.
      const bytes = 1.75 * (await this.#newObjects()) + 4 * drawing.length;
      if (bytes > MOST_MEMORY) throw new TooMuch();
      return { ...size, bytes };
    };
    return inTime(clockMs, drawAll());
  }

  async #send(drawing: Uint8Array): Promise<Omit<DrawingFacts, 'bytes'> | null> {
    let answer: unknown = null;
    for (let from = 0; from < drawing.length; from += PIECE_BYTES) {
      const to = from + PIECE_BYTES;
      const piece = Buffer.from(drawing.subarray(from, to)).toString('base64');
      answer = await this.#page.ask(`take('${piece}', ${to >= drawing.length})`);
    }
    return answer as Omit<DrawingFacts, 'bytes'> | null;
  }

  /** Bytes of the objects that the last drawing has added for good. */
  async #newObjects(): Promise<number> {
    const before = this.#now;
    this.#now = await this.#page.memory();
    const grown = this.#now - before;
    if (this.#now - this.#counted > NOTABLE_MEMORY) {
      return Math.max(ORDINARY_OBJECTS, Math.min(grown, await this.#countObjects()));
    }
    this.#objects += ORDINARY_OBJECTS;
    return ORDINARY_OBJECTS;
  }

  /** How many more they are than was known. */
  async #countObjects(): Promise<number> {
    const known = this.#objects;
    this.#objects = await this.#page.objects();
    this.#now = this.#counted = await this.#page.memory();
    return this.#objects - known;
  }
}

/** Fails with `TooMuch` as soon as what is measured has grown by more than `most` says during the work. */
async function whileBelow<T>(
  most: () => number,
  measure: () => Promise<number>,
  work: () => Promise<T>,
): Promise<T> {
  let isDone = false;
  async function watch(): Promise<never> {
    const first = await measure();
    while (!isDone) {
      await sleep(WATCH_MS);
      if ((await measure()) - first > most()) break;
    }
    throw new TooMuch();
  }
  try {
    return await Promise.race([watch(), work()]);
  } finally {
    isDone = true;
  }
}

async function inTime<T>(ms: number, work: Promise<T>): Promise<T> {
  const timer = new AbortController();
  const late = sleep(ms, null, { signal: timer.signal }).then(() => {
    throw new TooLate();
  });
  try {
    return await Promise.race([work, late]);
  } finally {
    timer.abort();
  }
}
