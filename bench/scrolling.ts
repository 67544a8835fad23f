/** How many frames scrolling keeps in the reader and, for comparison, in a static page of such rows. */

import { writeFileSync } from 'node:fs';
import path from 'node:path';
import { pathToFileURL } from 'node:url';
import { type Browser, chromium, type Page } from 'playwright-core';
import { findBrowser } from '../src/platform/find-browser.ts';
import type { TextView } from '../src/renderer/text-view/text-view.ts';

const STATIC_ROWS = 6000;
const STROKES = [-8000, 8000, -8000];
const PX_PER_SECOND = 6000;

/** What the measured pages share: the element that scrolls, and what tells one screen from another. */
interface Measured {
  scroller: Element;
  shown(): unknown;
  /** Goes where a turned page is not at hand. */
  leap(): void;
  /** Milliseconds from the next press to the end of the frame that shows other rows. */
  painted?: Promise<number>;
}
declare global {
  var measured: Measured;
  var __textView: TextView;
}

export const launchPlainBrowser = () =>
  chromium.launch({
    executablePath: findBrowser() ?? undefined,
    args: process.getuid?.() === 0 ? ['--no-sandbox'] : [],
    ignoreDefaultArgs: ['--hide-scrollbars'],
  });

/** A page as large as the reader's, with rows that stand in it from the start. */
export async function openStaticPage(
  browser: Browser,
  reader: Page,
  folder: string,
  row: (line: number) => string,
): Promise<Page> {
  const rows = Array.from({ length: STATIC_ROWS }, (_, line) => `<div>${row(line)}</div>`).join('');
  const style = 'position: fixed; inset: 0; overflow: auto; font: 13px/22px monospace; white-space: pre';
  const file = path.join(folder, 'static.html');
  writeFileSync(file, `<!doctype html><meta charset="utf-8"><main style="${style}">${rows}</main>`);
  const viewport = await reader.evaluate(() => ({ width: innerWidth, height: innerHeight }));
  const page = await browser.newPage({ viewport });
  await page.goto(pathToFileURL(file).href);
  await page.evaluate(() => {
    const scroller = document.querySelector('main')!;
    const leap = () => scroller.scrollTo(0, Math.random() * 0.9 * scroller.scrollHeight);
    addEventListener('keydown', () => scroller.scrollBy(0, scroller.clientHeight));
    globalThis.measured = { scroller, leap, shown: () => scroller.scrollTop };
  });
  return page;
}

/** While the wheel turns. */
export async function framesPerSecond(page: Page, speed = PX_PER_SECOND): Promise<number> {
  const session = await page.context().newCDPSession(page);
  await page.evaluate(() => measured.leap());
  const counting = page.evaluate(
    (ms) =>
      new Promise<number>((resolve) => {
        const start = performance.now();
        let frames = 0;
        const count = () => {
          const passed = performance.now() - start;
          if (passed > ms) resolve((frames * 1000) / passed);
          else requestAnimationFrame(count);
          frames++;
        };
        requestAnimationFrame(count);
      }),
    (STROKES.length * 8000 * 1000) / speed,
  );
  for (const yDistance of STROKES) {
    await session.send('Input.synthesizeScrollGesture', {
      x: 400,
      y: 300,
      yDistance,
      speed,
      gestureSourceType: 'mouse',
    });
  }
  await session.detach();
  return counting;
}
