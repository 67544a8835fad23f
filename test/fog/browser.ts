// Serves the fog page to an installed browser, and says what a sweep should have cleared, from nothing but the
// page's layout: the tests compare the kit against it.
import path from 'node:path';
import { fileURLToPath } from 'node:url';
import { context } from 'esbuild';
import type { Page } from 'playwright-core';
import { barePages } from '../browser.ts';
import type { FogPage } from './page.ts';

declare const fogPage: FogPage;

export interface FogSite {
  open(scale: number): Promise<Page>;
  close(): Promise<void>;
}

export async function startFogSite(): Promise<FogSite> {
  const folder = path.dirname(fileURLToPath(import.meta.url));
  const bundle = await context({
    entryPoints: [path.join(folder, 'page.ts'), path.join(folder, 'page.css')],
    bundle: true,
    outdir: path.join(folder, 'out'),
    write: false,
  });
  const { port } = await bundle.serve({ servedir: folder, host: '127.0.0.1' });
  const pages = barePages();
  return {
    async open(scale) {
      const page = await pages.take({ height: 800, scale });
      await page.goto(`http://127.0.0.1:${port}/`);
      await page.waitForSelector('canvas.image-fog');
      return page;
    },
    async close() {
      await pages.close();
      await bundle.dispose();
    },
  };
}

export type Spot = readonly [x: number, y: number];

/** Moves the pointer along a straight line, and waits until the frame that settles it has passed. */
export async function sweep(page: Page, [x0, y0]: Spot, [x1, y1]: Spot, steps = 20): Promise<void> {
  await page.mouse.move(x0, y0);
  await page.mouse.move(x1, y1, { steps });
  await settled(page);
}

export const settled = (page: Page): Promise<void> =>
  page.evaluate(
    () => new Promise<void>((done) => requestAnimationFrame(() => requestAnimationFrame(() => done()))),
  );

/** For each line, one letter a character: "x" touched, "." not, "?" too close to the rim to say, or not visible. */
export type Marks = readonly string[];

/** What a circle of `r` px swept from one spot to another touches: characters whose middle it passes over. */
export function touched(page: Page, from: Spot, to: Spot, r: number): Promise<Marks> {
  return page.evaluate(
    ({ from: [x0, y0], to: [x1, y1], r }) => {
      const view = document.querySelector('#text')!.getBoundingClientRect();
      const distance = (x: number, y: number) => {
        const [dx, dy] = [x1 - x0, y1 - y0];
        const along = ((x - x0) * dx + (y - y0) * dy) / (dx * dx + dy * dy || 1);
        const t = Math.min(1, Math.max(0, along));
        return Math.hypot(x - x0 - t * dx, y - y0 - t * dy);
      };
      return fogPage.lines.map(({ body, text }) => {
        const letters = document.createTreeWalker(body, NodeFilter.SHOW_TEXT);
        const marks: string[] = [];
        for (let node = letters.nextNode(); node; node = letters.nextNode()) {
          for (let i = 0; i < node.textContent!.length; i++) {
            const letter = document.createRange();
            letter.setStart(node, i);
            letter.setEnd(node, i + 1);
            const { left, right, top, bottom, width } = letter.getBoundingClientRect();
            const [x, y] = [(left + right) / 2, (top + bottom) / 2];
            const hidden =
              width === 0 || x < view.left || x > view.right - 20 || y < view.top || y > view.bottom;
            const gap = distance(x, y) - r;
            marks.push(hidden || Math.abs(gap) < 1 ? '?' : gap < 0 ? 'x' : '.');
          }
        }
        return marks.join('').padEnd(text.length, '?');
      });
    },
    { from, to, r },
  );
}

/** The stored progress in the same letters. */
export function cleared(page: Page): Promise<Marks> {
  return page.evaluate(() => {
    const rows = new Map(fogPage.save().map(([key, ...ends]) => [key, ends]));
    return fogPage.lines.map(({ text }, line) => {
      const ends = rows.get(line) ?? [];
      // An odd number of range ends lies at or before every character inside a range.
      return Array.from(text, (_, at) => (ends.filter((end) => end <= at).length % 2 ? 'x' : '.')).join('');
    });
  });
}

/** Takes over the marks that the rim leaves open, so that the rest compares exactly. */
export const settleRim = (expected: Marks, actual: Marks): Marks =>
  expected.map((marks, line) => marks.replace(/\?/g, (_, at: number) => actual[line]![at]!));
