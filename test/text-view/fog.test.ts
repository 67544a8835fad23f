// Fog over the text view: the pointer clears what its circle passes, in whatever form a line is shown.
import type { Page } from 'playwright-core';
import { afterAll, afterEach, beforeAll, beforeEach, describe, expect, it } from 'vitest';
import type { OptionSet } from '../../src/core/view/registry.ts';
import { startWindow, type TestWindow } from './browser.ts';

let window: TestWindow;
let page: Page;
beforeAll(async () => {
  window = await startWindow();
});
afterAll(() => window.close());
beforeEach(async () => {
  // A scale at which positions are read back off by a fraction of a pixel.
  page = await window.open('file=log', 1.25);
});
afterEach(() => page.close());

type Spot = readonly [x: number, y: number];

const frames = (): Promise<void> =>
  page.evaluate(async () => {
    for (let frame = 0; frame < 4; frame++) await harness.frame();
  });

async function open(file: string, preset: string, options: OptionSet = {}): Promise<void> {
  await page.evaluate(
    ([name, form, more]) => harness.open(name, form, { fog: 'on', fogGrain: 'char', ...more }),
    [file, preset, options] as const,
  );
  await frames();
}

async function sweep([x0, y0]: Spot, [x1, y1]: Spot, steps = 12): Promise<void> {
  await page.mouse.move(x0, y0);
  await page.mouse.move(x1, y1, { steps });
  await frames();
}

/** A character of the file in the page: touched by the circle or not, or too close to its rim to say. */
type Touch = readonly [line: number, offset: number, touched: boolean | null];

/** What a circle swept from one spot to another passes over, by the middle of each visible character. */
const touches = (from: Spot, to: Spot): Promise<Touch[]> =>
  page.evaluate(
    ([[x0, y0], [x1, y1]]) => {
      const { host } = harness.view;
      const r = 2 * Number.parseFloat(host.style.fontSize);
      const view = host.getBoundingClientRect();
      const left = host.querySelector('.line-no')!.getBoundingClientRect().right;
      const found: [number, number, boolean | null][] = [];
      for (const part of host.querySelectorAll<HTMLElement>('.line-body:not(:has(.line-run)), .line-run')) {
        const line = Number(part.closest<HTMLElement>('.line')!.dataset.line) - 1;
        let offset = Number(part.dataset.from ?? 0);
        const texts = document.createTreeWalker(part, NodeFilter.SHOW_TEXT);
        for (let text = texts.nextNode() as Text | null; text; text = texts.nextNode() as Text | null) {
          for (let i = 0; i < text.length; i++, offset++) {
            const letter = document.createRange();
            letter.setStart(text, i);
            letter.setEnd(text, i + 1);
            const box = letter.getBoundingClientRect();
            const [x, y] = [(box.left + box.right) / 2, (box.top + box.bottom) / 2];
            const [dx, dy] = [x1 - x0, y1 - y0];
            const along = ((x - x0) * dx + (y - y0) * dy) / (dx * dx + dy * dy || 1);
            const t = Math.min(1, Math.max(0, along));
            const beyond = Math.hypot(x - x0 - t * dx, y - y0 - t * dy) - r;
            const isSeen = x > left && x < view.left + host.clientWidth && y > view.top && y < view.bottom;
            const isClose = Math.abs(beyond) < 1 || (beyond < 0 && Math.abs(x - left) < 3);
            found.push([line, offset, isClose ? null : isSeen && beyond < 0]);
          }
        }
      }
      return found;
    },
    [from, to] as const,
  );

/** The progress holds the touched characters and no others of the whole file. */
async function expectCleared(expected: readonly Touch[]): Promise<void> {
  const rows = await page.evaluate(() => harness.fog.exportFog());
  const cleared = new Set(
    rows.flatMap(([line, ...ends]) =>
      ends.flatMap((from, i) =>
        i % 2 ? [] : Array.from({ length: ends[i + 1]! - from }, (_, at) => `${line}:${from + at}`),
      ),
    ),
  );
  const wrong = expected.filter(([line, offset, touched]) => {
    const isCleared = cleared.delete(`${line}:${offset}`);
    return touched !== null && isCleared !== touched;
  });
  expect(expected.filter(([, , touched]) => touched).length).toBeGreaterThan(20);
  expect({ wrong, elsewhere: [...cleared] }).toEqual({ wrong: [], elsewhere: [] });
}

describe('a sweep clears exactly the characters that the circle touched', () => {
  const acrossTheText: [Spot, Spot] = [
    [300, 150],
    [560, 290],
  ];
  it.each<[string, { file: string; preset: string; path?: [Spot, Spot]; arrange?: () => Promise<unknown> }]>([
    ['in a log', { file: 'log', preset: 'plain' }],
    [
      'in wrapped paragraphs that were scrolled',
      { file: 'novel', preset: 'read', arrange: () => page.mouse.wheel(0, 1230) },
    ],
    [
      'under a filter',
      {
        file: 'log',
        preset: 'plain',
        arrange: () =>
          page.evaluate(async () => {
            await harness.view.applyFilter('ERROR');
            harness.view.gotoLine(5000);
          }),
      },
    ],
    [
      'in the middle of a line of a million characters',
      {
        file: 'long',
        preset: 'plain',
        path: [
          [20, 115],
          [700, 130],
        ],
        arrange: () => page.evaluate(() => harness.view.host.scrollTo(300_123, 0)),
      },
    ],
    [
      'in the middle of a paragraph of fifty screens',
      {
        file: 'novel',
        preset: 'read',
        arrange: () =>
          page.evaluate(() => {
            harness.view.gotoLine(400);
            harness.view.scrollBy(9000);
          }),
      },
    ],
  ])('%s', async (_, { file, preset, path: [from, to] = acrossTheText, arrange }) => {
    await page.mouse.move(...from);
    await open(file, preset);
    await arrange?.();
    await page.waitForTimeout(150);
    await frames();
    const expected = await touches(from, to);
    await sweep(from, to);
    await page.screenshot({ path: `/tmp/fog-${_}.png` });
    await expectCleared(expected);
  });
});
