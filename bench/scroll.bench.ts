/**
 * A log of ten million lines in the real window against a page that holds a few thousand such rows from the start: how
 * many frames scrolling keeps, and how much later than there a page turned with a key is painted.
 */

import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import path from 'node:path';
import type { Page } from 'playwright-core';
import { launchApp } from '../test/launch.ts';
import { writeRows } from './big-log.ts';
import { framesPerSecond, launchPlainBrowser, openStaticPage } from './scrolling.ts';

export const name = 'Scrolling a log of 10 million lines';

const LINES = 10_000_000;
const ROUNDS = 3;
const PRESSES = 25;
const LONGEST_INDEXING_MS = 120_000;

const row = (line: number) =>
  `2026-03-10 12:10:${10 + (line % 50)} [INFO] 网关 #${line} 处理请求 cost=${line % 997}ms`;

export async function run(): Promise<void> {
  const folder = mkdtempSync(path.join(tmpdir(), 'scroll-'));
  const log = path.join(folder, 'big.log');
  writeRows(log, LINES, row);
  const app = await launchApp({ args: [log], main: path.resolve('dist/main.js') });
  const browser = await launchPlainBrowser();
  try {
    const reader = await app.nextPage();
    // A leap is a share of the total number of lines, so that number has to be final before the
    // first one.
    await reader.waitForFunction(() => globalThis.__textView?.surface.count.isExact, null, {
      timeout: LONGEST_INDEXING_MS,
    });
    await reader.evaluate(() => {
      const { list, host } = __textView;
      // Stays out of the last hundredth, so that below the target there are still about 100,000
      // lines for PageDown to turn to.
      const leap = () => __textView.gotoLine(Math.floor(Math.random() * 0.99 * list.totalLines));
      leap();
      // The key press goes to the focused element, which has to be the text for the page to turn.
      host.focus();
      globalThis.measured = { scroller: host, leap, shown: () => list.win.firstElementChild };
    });
    const plain = await openStaticPage(browser, reader, folder, row);

    // They take turns, and the best round of each counts: what else the machine does meets both.
    const best = { frames: [0, 0], latency: [Number.POSITIVE_INFINITY, Number.POSITIVE_INFINITY] };
    for (let round = 0; round < ROUNDS; round++) {
      for (const [index, page] of [plain, reader].entries()) {
        // More frames are better but less latency is, hence the maximum here and the minimum
        // below, starting from 0 and infinity. Index 0 is the static page, 1 the reader.
        best.frames[index] = Math.max(best.frames[index]!, await framesPerSecond(page));
        best.latency[index] = Math.min(best.latency[index]!, await keyToPaintMs(page));
      }
    }
    const [plainFrames, frames] = best.frames as [number, number];
    const [plainLatency, latency] = best.latency as [number, number];
    const share = Math.round((100 * frames) / plainFrames);
    console.log(`  ${share} % of the frames of a static page (aim: 100)`);
    const later = (latency - plainLatency).toFixed(1);
    console.log(`  a page turned with a key is painted ${later} ms later than there (aim: at most 16)`);
  } finally {
    await browser.close();
    await app.stop();
    rmSync(folder, { recursive: true, force: true });
  }
}

/** The median of many presses. */
async function keyToPaintMs(page: Page): Promise<number> {
  const times: number[] = [];
  for (let press = 0; press < PRESSES; press++) {
    await page.evaluate(async () => {
      measured.leap();
      // The wait lets the leap be drawn, and its random part of up to 16 ms, about a frame at 60
      // Hz, spreads the presses over different moments of a frame.
      await new Promise((resolve) => setTimeout(resolve, 60 + Math.random() * 16));
    });
    await page.evaluate(() => {
      const before = measured.shown();
      // The promise is left on the page and not returned: `evaluate` would otherwise wait for a
      // key that is pressed only after it.
      measured.painted = new Promise((resolve) => {
        const onKey = ({ timeStamp }: KeyboardEvent) => {
          const look = () => {
            // Rows may change some frames after the press, so each frame looks again. Frame
            // callbacks run before painting; the timer lets the time be taken after it.
            if (measured.shown() === before) requestAnimationFrame(look);
            else setTimeout(() => resolve(performance.now() - timeStamp));
          };
          requestAnimationFrame(look);
        };
        // Capturing on the window hears the key before handlers further in, and `once` leaves no
        // listener behind for the next press.
        addEventListener('keydown', onKey, { once: true, capture: true });
      });
    });
    await page.keyboard.press('PageDown');
    times.push(await page.evaluate(() => measured.painted!));
  }
  return times.sort((a, b) => a - b)[PRESSES >> 1]!;
}
