/**
 * Tries drawings (SVG) before a window shows them: what one costs only drawing it tells, and in a window nothing could end
 * that. One after another they are drawn in a page that nobody sees, which ends with the drawing that takes too much.
 */

import { createHash } from 'node:crypto';
import type { DrawingFacts } from '../../bridge/families/files.ts';
import type { Handlers } from '../../bridge/handlers.ts';
import { mayFail } from '../../core/app/faults.ts';
import type { Desktop } from '../../platform/types.ts';
import { TooLate, TooMuch, TrialPage } from './trial-page.ts';

export interface Drawings {
  /** Null for one that no window may draw. */
  try(drawing: Uint8Array): Promise<DrawingFacts | null>;
}

const PATIENCE = {
  /** Of processor time, each time that the drawing is drawn. */
  processorMs: 5000,
  /** The same while others wait. What isn't done by then lets them pass, and begins anew. */
  whileOthersWaitMs: 1000,
  /** For all of it. */
  clockMs: 30_000,
};
/** What is longer isn't read within that time. */
const LONGEST_BYTES = 16 * 1024 * 1024;
/** Without work the page goes. */
const IDLE_MS = 20_000;
/** Drawings. */
const REMEMBERED = 20_000;

interface Trial {
  readonly drawing: Uint8Array;
  answer(facts: DrawingFacts | null): void;
  /** The drawing is tried again when somebody asks for it. */
  forget(): void;
}

export function createDrawings(
  { openHiddenPage }: Pick<Desktop, 'openHiddenPage'>,
  patience = PATIENCE,
): Drawings {
  /** By what the drawings hold. */
  const tried = new Map<string, Promise<DrawingFacts | null>>();
  const fresh: Trial[] = [];
  const slow: Trial[] = [];
  let page: TrialPage | null = null;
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
      const trial = isFresh ? fresh.shift() : slow.shift();
      if (!trial) break;
      await decide(trial, isFresh);
    }
    isBusy = false;
    idle = setTimeout(endPage, IDLE_MS).unref();
  }

  async function decide(trial: Trial, isFresh: boolean, isAgain = false): Promise<void> {
    page ??= await TrialPage.open(openHiddenPage, patience.clockMs).catch(mayFail);
    if (!page) {
      trial.forget();
      trial.answer(null);
      return;
    }
    const canWait = () => isFresh && fresh.length > 0;
    const processorMs = () => (canWait() ? patience.whileOthersWaitMs : patience.processorMs);
    try {
      trial.answer(await page.try(trial.drawing, processorMs, patience.clockMs));
      if (page.isFull) endPage();
    } catch (error) {
      mayFail(error);
      endPage();
      const isSlow = error instanceof TooMuch || error instanceof TooLate;
      if (isSlow && canWait()) {
        slow.push(trial);
        return;
      }
      // The page may have ended long before, or for want of memory.
      if (!isSlow && !isAgain) return decide(trial, isFresh, true);
      // A busy machine or a page that has crashed says nothing about the drawing.
      if (!(error instanceof TooMuch)) trial.forget();
      trial.answer(null);
    }
  }

  return {
    async try(drawing) {
      if (drawing.length > LONGEST_BYTES) return null;
      const content = createHash('sha256').update(drawing).digest('base64');
      const known = tried.get(content);
      if (known) return known;
      const result = new Promise<DrawingFacts | null>((answer) => {
        fresh.push({ drawing, answer, forget: () => tried.delete(content) });
      });
      tried.set(content, result);
      if (tried.size > REMEMBERED) tried.delete(tried.keys().next().value!);
      void work();
      return result;
    },
  };
}

export function registerDrawingChannel(handlers: Pick<Handlers, 'handle'>, drawings: Drawings): void {
  handlers.handle('picture:try-drawing', (_page, drawing) => drawings.try(drawing));
}
