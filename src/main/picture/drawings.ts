/**
 * Tries drawings (SVG) before a window shows them: what one costs only drawing it tells, and in a window nothing could end
 * that. One after another they are drawn in a page that nobody sees, which ends with the drawing that takes too much.
 */

import { createHash } from 'node:crypto';
import type { DrawingFacts } from '../../bridge/families/files.ts';
import type { Handlers } from '../../bridge/handlers.ts';
import { mayFail } from '../../core/app/faults.ts';
import type { Desktop, HiddenPage } from '../../platform/types.ts';

export interface Drawings {
  /** Null for one that no window may draw. */
  try(drawing: Uint8Array): Promise<DrawingFacts | null>;
}

/** An ordinary one takes some milliseconds. What isn't done so soon waits until all others are, and begins anew. */
const PATIENCE_MS = { quick: 300, longest: 2000 };
const MOST_MEMORY = 256 * 1024 * 1024;
const WATCH_MS = 50;
/** What a small drawing takes in a window. */
const ORDINARY_MEMORY = 100 * 1024;
/** By less the page's memory changes anyway, with what earlier drawings have left there. */
const NOISE = 1024 * 1024;
/** What is longer isn't read within that time. */
const LONGEST_BYTES = 16 * 1024 * 1024;
/** So much travels at once: others wait for it. A multiple of three, so that the texts of the pieces make one. */
const PIECE_BYTES = 3 * 256 * 1024;
/** Without work the page goes. */
const IDLE_MS = 20_000;
/** Drawings. */
const REMEMBERED = 20_000;

const SCRIPT = 'page-of-drawings.script.js';

type Size = Pick<DrawingFacts, 'width' | 'height'>;

interface Trial {
  readonly drawing: Uint8Array;
  readonly content: string;
  answer(facts: DrawingFacts | null): void;
}

export function createDrawings(
  { openHiddenPage }: Pick<Desktop, 'openHiddenPage'>,
  patience = PATIENCE_MS,
): Drawings {
  /** By what the drawings hold. */
  const tried = new Map<string, Promise<DrawingFacts | null>>();
  const fresh: Trial[] = [];
  const slow: Trial[] = [];
  let page: HiddenPage | null = null;
  let isBusy = false;
  let idle: NodeJS.Timeout | undefined;

  function endPage(): void {
    page?.end();
    page = null;
  }

  async function work(): Promise<void> {
    if (isBusy) return;
    isBusy = true;
    clearTimeout(idle);
    for (;;) {
      const isFresh = fresh.length > 0;
      const trials = isFresh ? takeSome(fresh) : slow.splice(0, 1);
      if (trials.length === 0) break;
      page ??= await openHiddenPage(SCRIPT).catch(mayFail);
      if (page) {
        await tryAll(page, trials, isFresh);
        continue;
      }
      for (const { content, answer } of trials) {
        // That says nothing about the drawing.
        tried.delete(content);
        answer(null);
      }
    }
    isBusy = false;
    idle = setTimeout(endPage, IDLE_MS).unref();
  }

  /** The page has the next drawings at hand while it is at one. Those behind one that ends it begin anew. */
  async function tryAll(page: HiddenPage, trials: readonly Trial[], isFresh: boolean): Promise<void> {
    let memory = await page.memory().catch(() => 0);
    const drawn = trials.map(({ drawing }) => send(page, drawing));
    for (const each of drawn) each.catch(() => {});
    for (const [at, trial] of trials.entries()) {
      const result = await watch(page, drawn[at]!, memory, isFresh ? patience.quick : patience.longest);
      if (result) {
        trial.answer(result.size && { ...result.size, bytes: memoryOf(result.memory - memory) });
        memory = result.memory;
        continue;
      }
      endPage();
      // The memory may have gone to the next one: only a drawing that was alone is refused.
      if (isFresh) slow.push(trial);
      else trial.answer(null);
      fresh.unshift(...trials.slice(at + 1));
      return;
    }
  }

  return {
    async try(drawing) {
      if (drawing.length > LONGEST_BYTES) return null;
      const content = createHash('sha256').update(drawing).digest('base64');
      const known = tried.get(content);
      if (known) return known;
      const result = new Promise<DrawingFacts | null>((answer) => {
        fresh.push({ drawing, content, answer });
      });
      tried.set(content, result);
      if (tried.size > REMEMBERED) tried.delete(tried.keys().next().value!);
      void work();
      return result;
    },
  };
}

/** The next of them that travel at once, or a large one alone. */
function takeSome(trials: Trial[]): readonly Trial[] {
  let bytes = 0;
  const after = trials.findIndex(({ drawing }) => (bytes += drawing.length) > PIECE_BYTES);
  return trials.splice(0, after < 0 ? trials.length : Math.max(1, after));
}

const memoryOf = (growth: number) => (growth < NOISE ? ORDINARY_MEMORY : growth);

/** Null once the drawing has taken too much: then the page may still be at it. `before`: the memory that it found taken. */
async function watch(
  page: HiddenPage,
  drawn: Promise<Size | null>,
  before: number,
  longest: number,
): Promise<{ readonly size: Size | null; readonly memory: number } | null> {
  const isTooLarge = (memory: number) => memory - before > MOST_MEMORY;
  let timer: NodeJS.Timeout | undefined;
  const tooMuch = new Promise<null>((resolve) => {
    const until = performance.now() + longest;
    timer = setInterval(() => {
      if (performance.now() > until) resolve(null);
      page.memory().then(
        (memory) => isTooLarge(memory) && resolve(null),
        () => resolve(null),
      );
    }, WATCH_MS);
  });
  const done = drawn.then(async (size) => ({ size, memory: await page.memory() }));
  const result = await Promise.race([done, tooMuch]).catch(() => null);
  clearInterval(timer);
  return result && isTooLarge(result.memory) ? null : result;
}

/** Null for what is no drawing. */
async function send(page: HiddenPage, drawing: Uint8Array): Promise<Size | null> {
  let answer: unknown = null;
  for (let from = 0; from < drawing.length; from += PIECE_BYTES) {
    const to = from + PIECE_BYTES;
    const piece = Buffer.from(drawing.subarray(from, to)).toString('base64');
    answer = await page.ask(`take('${piece}', ${to >= drawing.length})`);
  }
  return answer as Size | null;
}

export function registerDrawingChannel(handlers: Pick<Handlers, 'handle'>, drawings: Drawings): void {
  handlers.handle('picture:try-drawing', (_page, drawing) => drawings.try(drawing));
}
