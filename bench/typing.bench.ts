/** Typing in the middle of a 1 GB log, against typing in a note of one line: how much later the glyph is painted. */

import { writeFileSync } from 'node:fs';
import path from 'node:path';
import type { Page } from 'playwright-core';
import { launchApp } from '../test/launch.ts';
import type { ShellWindow } from '../test/shell/window.ts';
import { withBigLog } from './big-log.ts';
import { pressToPaintMs } from './painted.ts';

export const name = 'Typing in a 1 GB log';

const LINE = 5_000_000;
const PRESSES = 30;
const ROUNDS = 5;
const LONGEST_INDEXING_MS = 60_000;

export async function run(): Promise<void> {
  await withBigLog(['utf8'], async (log) => {
    const note = `${log}.txt`;
    writeFileSync(note, 'a note\n');
    const app = await launchApp({ args: [note], main: path.resolve('dist/main.js') });
    try {
      const inNote = await app.nextPage();
      await beginEditing(inNote, 0);
      await inNote.evaluate((path) => window.koviReader.window.open({ kind: 'file', path }), log!);
      const inLog = await app.nextPage();
      await beginEditing(inLog, LINE);

      // They take turns, and the best round of each counts: what else the machine does meets both.
      const best = [Number.POSITIVE_INFINITY, Number.POSITIVE_INFINITY];
      for (let round = 0; round < ROUNDS; round++) {
        for (const [index, page] of [inNote, inLog].entries()) {
          best[index] = Math.min(best[index]!, await typeMs(page));
        }
      }
      const [noteMs, logMs] = best as [number, number];
      console.log(
        `  a glyph is painted ${(logMs - noteMs).toFixed(1)} ms later than there (aim: at most 16)`,
      );
    } finally {
      await app.stop();
    }
  });
}

async function beginEditing(page: Page, line: number): Promise<void> {
  const isCounted = () => (window as unknown as ShellWindow).__textView?.surface.count.isExact;
  await page.waitForFunction(isCounted, null, { timeout: LONGEST_INDEXING_MS });
  await page.evaluate((line) => (window as unknown as ShellWindow).__editMode.enter(line), line);
}

async function typeMs(page: Page): Promise<number> {
  await page.bringToFront();
  return pressToPaintMs(page, 'a', PRESSES, () => page.waitForTimeout(40 + Math.random() * 16));
}
