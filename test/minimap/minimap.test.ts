/*
 * Drives the minimap and the text view together in a real browser and judges the strip by the
 * pixels on its canvas, the box of its thumb and the lines it seeks. One esbuild server bundles
 * page.ts and page.css for the whole run, and `open` takes a page whose query names the file and
 * preset. Tests act with the mouse or through `harness`, then wait in `settled` where a
 * measurement needs the reads to be over, because lines arrive asynchronously.
 */
import { context } from 'esbuild';
import type { Page } from 'playwright-core';
import { afterAll, beforeAll, describe, expect, it } from 'vitest';
import { barePages } from '../browser.ts';
import type { Harness } from './page.ts';

declare const harness: Harness;

/**
 * Lies within the strip only at the page width of 1100 that `open` sets.
 */
const STRIP_X = 1040;

const pages = barePages();
let address: string;
let stopServing: () => Promise<void>;
beforeAll(async () => {
  const folder = import.meta.dirname;
  const entryPoints = [`${folder}/page.ts`, `${folder}/page.css`];
  // Nothing is written to disk: the bundles stay in memory and are served under `out`, beside the
  // folder's own files.
  const bundle = await context({ entryPoints, bundle: true, outdir: `${folder}/out`, write: false });
  const { port } = await bundle.serve({ servedir: folder, host: '127.0.0.1' });
  address = `http://127.0.0.1:${port}/`;
  stopServing = () => bundle.dispose();
});
afterAll(async () => {
  await pages.close();
  // Still undefined if `beforeAll` failed before the server was up.
  await stopServing?.();
});

async function open(query: string, { height = 800, scale = 1 } = {}): Promise<Page> {
  const page = await pages.take({ width: 1100, height, scale });
  await page.goto(`${address}?${query}`);
  await settled(page);
  return page;
}

/** Nothing is read any more, and what was read is drawn. */
const settled = (page: Page) =>
  page.evaluate(async () => {
    // Ends once 60 ms pass without a new read. Starting at -1 makes it wait at least once, even if
    // nothing was ever read.
    for (let reads = -1; reads !== harness.api.reads.length; ) {
      reads = harness.api.reads.length;
      await new Promise((resolve) => setTimeout(resolve, 60));
    }
  });

const currentLine = (page: Page) => page.evaluate(() => harness.view.list.currentLine);

const thumb = async (page: Page) => (await page.locator('.mm-rect').boundingBox())!;

/** For each row of the picture's pixels, "#" where there is ink. */
const inkRows = (page: Page) =>
  page.evaluate(() => {
    const canvas = document.querySelector<HTMLCanvasElement>('.mm-tex')!;
    const { data } = canvas.getContext('2d')!.getImageData(0, 0, canvas.width, canvas.height);
    const rowBytes = canvas.width * 4;
    // Four bytes make a pixel, and an untouched one is all zeros, so any other value is ink. With
    // a canvas 60 wide, row 2 is bytes 480 to 719.
    const hasInk = (y: number) => data.subarray(y * rowBytes, (y + 1) * rowBytes).some((part) => part > 0);
    return Array.from({ length: canvas.height }, (_, y) => (hasInk(y) ? '#' : '.')).join('');
  });

/** For each line in the strip, "#" where there is ink at its place, and where there is text in the file. */
async function inkAndText(page: Page, scale = 1): Promise<{ ink: string; text: string }> {
  const rows = await inkRows(page);
  const lines = await page.evaluate(() => {
    const { minimap, file } = harness;
    return Array.from({ length: minimap.totalLines }, (_, line) => ({
      y: minimap.yOfLine(line),
      text: file().lineAt(line).trim() ? '#' : '.',
    }));
  });
  // `yOfLine` counts in CSS pixels and the rows in device pixels: 6 at scale 1.25 is 7.5, rounded
  // to row 8. Lines outside the canvas find no row and drop out; an empty row is ".", which stays.
  const shown = lines
    .map(({ y, text }) => ({ text, ink: rows[Math.round(y * scale)] }))
    .filter(({ ink }) => ink);
  return { ink: shown.map(({ ink }) => ink).join(''), text: shown.map(({ text }) => text).join('') };
}

it.each([1, 1.25, 2])('at device scale %s the strip is a miniature of the lines', async (scale) => {
  const page = await open('file=code', { scale });
  for (const line of [0, 1, 700, 2999]) {
    await page.evaluate((target) => harness.view.gotoLine(target), line);
    await settled(page);
    const { ink, text } = await inkAndText(page, scale);
    // Makes sure that the lines compared include an empty one between two with text; otherwise a
    // strip inked all over could pass.
    expect(text).toContain('#.#');
    expect(ink).toBe(text);
  }
});

it.each([
  ['a screen taller than one paint', 'file=log', 2300],
  ['a file of compressed lines', 'file=endless', 800],
])('%s leaves no gap in the strip', async (_, query, height) => {
  const page = await open(query, { height });
  await page.evaluate(() => harness.view.gotoLine(harness.view.list.totalLines / 2));
  await settled(page);
  // A line is 3 pixels high, so four bare rows in succession are more than one line can account
  // for.
  expect(await inkRows(page)).not.toContain('....');
});

describe.each(['file=log', 'file=huge', 'file=short', 'file=novel&preset=read'])(
  'dragging in %s',
  (query) => {
    it('keeps the thumb under the pointer, and reaches both ends', async () => {
      const page = await open(query);
      const { y, height } = await thumb(page);
      const grab = y + height / 2;
      await page.mouse.move(STRIP_X, grab);
      await page.mouse.down();
      // Pressing on the thumb takes hold of it and must not seek by itself.
      expect(await page.evaluate(() => harness.seeks)).toEqual([]);

      for (const to of [120, 260, 400]) {
        await page.mouse.move(STRIP_X, to, { steps: 8 });
        await settled(page);
        const now = await thumb(page);
        expect(now.y - 4).toBeLessThanOrEqual(to);
        expect(now.y + now.height + 4).toBeGreaterThanOrEqual(to);
      }
      // Past the bottom of a page 800 high: the drag has to go on outside the window and stop at
      // the last line. The move to -50 below does the same for the first.
      await page.mouse.move(STRIP_X, 900, { steps: 8 });
      await settled(page);
      const last = page.locator('.line').last();
      expect(Number(await last.getAttribute('data-line-no'))).toBe(
        await page.evaluate(() => harness.file().lines - 1),
      );
      await page.mouse.move(STRIP_X, -50, { steps: 8 });
      await settled(page);
      expect(await currentLine(page)).toBe(0);
      await page.mouse.up();
      expect(await page.locator('#mm-bubble.on').count()).toBe(0);
    });
  },
);

it('a press beside the thumb brings its middle under the pointer', async () => {
  const page = await open('file=log');
  await page.mouse.click(STRIP_X, 500);
  await settled(page);
  const { y, height } = await thumb(page);
  expect(Math.abs(y + height / 2 - 500)).toBeLessThanOrEqual(1);
});

it('the bubble names the line under the pointer, beside it', async () => {
  const page = await open('file=log');
  await page.evaluate(() => harness.view.gotoLine(30_000));
  await settled(page);
  await page.mouse.move(STRIP_X, 31);
  const line = await page
    .evaluate(() => harness.minimap.metrics.scrollTop + 31)
    .then((y) => Math.floor(y / 3));
  const bubble = page.locator('#mm-bubble.on');
  expect(await bubble.textContent()).toBe(`第 ${(line + 1).toLocaleString('zh-CN')} 行`);
  expect(Math.abs((await bubble.boundingBox())!.y - 31)).toBeLessThanOrEqual(3);
  await page.mouse.move(300, 31);
  expect(await page.locator('#mm-bubble.on').count()).toBe(0);
});

it('a line count estimated too high neither moves the reader nor outlasts the first look at the end', async () => {
  const page = await open('file=short');
  await page.evaluate(() => harness.open('short', 'plain', 260));
  await settled(page);
  expect(await currentLine(page)).toBe(0);
  expect(await page.evaluate(() => harness.minimap.totalLines)).toBe(200);
});

it('an edit shows at once, and nothing shows of a file that was left', async () => {
  const page = await open('file=code');
  await page.evaluate(() => harness.view.setPendingLines(new Map([[10, '现在有字了']])));
  expect((await inkAndText(page)).ink[10]).toBe('#');

  await page.evaluate(() => {
    // The reads begun by `sync` take longer than the step to `reset`, so they answer for a file
    // already left. The wait of 300 outlasts them, and nothing of them may be drawn.
    harness.delays.next = () => 150;
    harness.minimap.sync(2000, 30);
    harness.minimap.reset();
  });
  await page.waitForTimeout(300);
  expect(await inkRows(page)).not.toContain('#');
});

it('the picture follows a drag that outruns the reads', async () => {
  const page = await open('file=huge');
  const pictures = await page.evaluate(async () => {
    // Each read takes 60 ms while the line moves on about every 20, so a strip that drew only the
    // answer to its latest request would hardly change. The loop makes 40 steps, and more than 10
    // of them must give a different picture.
    harness.delays.next = () => 60;
    const canvas = document.querySelector<HTMLCanvasElement>('.mm-tex')!;
    const seen = new Set<string>();
    for (let line = 1_000_000; line < 9_000_000; line += 200_000) {
      harness.minimap.sync(line, 40);
      await new Promise((resolve) => setTimeout(resolve, 20));
      seen.add(canvas.toDataURL());
    }
    return seen.size;
  });
  expect(pictures).toBeGreaterThan(10);
});
