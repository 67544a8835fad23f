/**
 * The page in which drawings are tried, and what each of them takes there: memory and processor time of its own, whatever the
 * page has taken for others and however busy the machine is.
 */

import { setTimeout as sleep } from 'node:timers/promises';
import type { DrawingFacts } from '../../bridge/families/files.ts';
import type { Desktop, HiddenPage } from '../../platform/types.ts';

export interface Patience {
  /** Of processor time, each time that the drawing is drawn. */
  readonly processorMs: number;
  /** For all of it. */
  readonly clockMs: number;
}

/** The drawing takes more than it may, on any machine. */
export class TooMuch extends Error {}

const SCRIPT = 'page-of-drawings.script.js';
const MEGABYTE = 1024 * 1024;
/** What a drawing may add to the page each time that it is drawn. A plot of 20,000 points takes half of it. */
const MOST_MEMORY = 512 * MEGABYTE;
/** By so much the page grows before its garbage is collected, which takes as long as drawing a large plot. */
const MOST_GARBAGE = 32 * MEGABYTE;
/** What a small drawing takes in a window. */
const ORDINARY_MEMORY = 100 * 1024;
/** It keeps what it has drawn, up to here. */
const MOST_KEPT = 256 * MEGABYTE;
const WATCH_MS = 50;
/** So much travels at once: others wait for it. A multiple of three, so that the texts of the pieces make one. */
const PIECE_BYTES = 3 * 256 * 1024;

/** What it brings along, such as fonts, no later drawing has to answer for. */
const FIRST_DRAWING = Buffer.from(
  `<svg xmlns="http://www.w3.org/2000/svg" width="900" height="900"><style>@media print {}</style>
  <linearGradient id="g"><stop/></linearGradient><filter id="f"><feGaussianBlur stdDeviation="3"/></filter>
  ${['sans-serif', 'serif', 'monospace'].map(
    (font) =>
      `<g font-family="${font}"><text y="50">Ab 字</text><text y="99" font-weight="bold">Ab 字</text></g>`,
  )}<path d="M0 0H900V900z" fill="url(#g)" filter="url(#f)"/></svg>`,
);

export class TrialPage {
  readonly #page: HiddenPage;
  /** Of memory, before it drew anything for others. */
  #first = 0;
  /** Of memory without garbage. Between collections an estimate. */
  #clean = 0;

  private constructor(page: HiddenPage) {
    this.#page = page;
  }

  /** Null where the browser has no such pages. */
  static async open(
    openHiddenPage: Desktop['openHiddenPage'],
    patience: Patience,
  ): Promise<TrialPage | null> {
    const page = await openHiddenPage(SCRIPT);
    if (!page) return null;
    const trials = new TrialPage(page);
    try {
      await trials.try(FIRST_DRAWING, patience);
      await page.collectGarbage();
      trials.#first = trials.#clean = await page.memory();
      return trials;
    } catch (error) {
      page.end();
      throw error;
    }
  }

  /** It has kept so much that another page had better go on. */
  get isFull(): boolean {
    return this.#clean - this.#first > MOST_KEPT;
  }

  end(): void {
    this.#page.end();
  }

  /**
   * Null for what is no drawing. Fails with `TooMuch`, or with another error that says nothing about the drawing: in both cases
   * the page may still be at it, and has to end.
   */
  async try(drawing: Uint8Array, { processorMs, clockMs }: Patience): Promise<DrawingFacts | null> {
    const page = this.#page;
    const watched = <T>(step: () => Promise<T>) =>
      whileBelow(MOST_MEMORY, page.memory, () => whileBelow(processorMs, page.processorTime, step));

    const drawAll = async () => {
      const before = await page.memory();
      const size = await watched(() => this.#send(drawing));
      if (!size) return null;
      while (await watched(() => page.ask('drawNext()')));
      const bytes = await this.#weigh(before);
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

  /** What the drawing adds to the page for good. `before`: the memory that it found taken. */
  async #weigh(before: number): Promise<number> {
    const page = this.#page;
    const grown = (await page.memory()) - before;
    if (before + grown - this.#clean < MOST_GARBAGE) {
      // About half of it is garbage.
      const own = Math.max(ORDINARY_MEMORY, grown / 2);
      this.#clean += own;
      return own;
    }
    await page.collectGarbage();
    const clean = await page.memory();
    const own = Math.min(grown, clean - this.#clean);
    this.#clean = clean;
    return Math.max(ORDINARY_MEMORY, own);
  }
}

/** Fails with `TooMuch` as soon as what is measured has grown by more than `most` during the work. */
async function whileBelow<T>(
  most: number,
  measure: () => Promise<number>,
  work: () => Promise<T>,
): Promise<T> {
  let isDone = false;
  async function watch(): Promise<never> {
    const first = await measure();
    while (!isDone) {
      await sleep(WATCH_MS);
      if ((await measure()) - first > most) break;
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
    throw new Error('The page takes too long');
  });
  try {
    return await Promise.race([work, late]);
  } finally {
    timer.abort();
  }
}
