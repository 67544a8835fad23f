// Fog over the text view: the pointer clears what its circle passes, in whatever form a line is shown.
import type { Page } from 'playwright-core';
import { afterAll, beforeAll, describe, expect, it } from 'vitest';
import { startWindow, type TestWindow } from './browser.ts';

let window: TestWindow;
let page: Page;
beforeAll(async () => {
  window = await startWindow();
  // A scale at which positions are read back off by a fraction of a pixel.
  page = await window.open('file=log', 1.25);
});
afterAll(() => window.close());

type Spot = readonly [x: number, y: number];

/**
 * Waits for four frames of the page, so that what is read next comes after the paints that an
 * input has caused.
 */
const frames = (): Promise<void> =>
  page.evaluate(async () => {
    for (let frame = 0; frame < 4; frame++) await harness.frame();
  });

async function open(file: string, preset: string): Promise<void> {
  await page.evaluate(
    async ([name, form]) => {
      // The line channels of this page know one file, whose filter would hold for the next one.
      if (harness.view.filterActive) await harness.view.applyFilter('');
      harness.open(name, form, { fog: 'on' });
    },
    [file, preset] as const,
  );
  await frames();
}

/**
 * The first move sets the pointer down at the start; the second passes 12 places on the way. From
 * 300, 150 to 560, 290 they are about 22 px apart across and 12 px down, less than the circle's
 * radius, so no gaps are left between them.
 */
async function sweep([x0, y0]: Spot, [x1, y1]: Spot, steps = 12): Promise<void> {
  await page.mouse.move(x0, y0);
  await page.mouse.move(x1, y1, { steps });
  await frames();
}

/** A character in the page: touched by the circle or not; null when it is too close to an edge to say, or collapsed. */
type Touch = readonly [line: number, offset: number, touched: boolean | null];

/** What a circle swept from one spot to another passes over, by the middle of each visible character. */
const touches = (from: Spot, to: Spot): Promise<Touch[]> =>
  page.evaluate(
    ([[x0, y0], [x1, y1]]) => {
      const { host } = harness.view;
      // The radius is a multiple of the font size, here 2. At 13 px that makes 26 px.
      const r = 2 * Number.parseFloat(host.style.fontSize);
      const view = host.getBoundingClientRect();
      // Text scrolled sideways passes under the column of line numbers, so what stands left of its
      // right edge is not in sight.
      const left = host.querySelector('.line-no')!.getBoundingClientRect().right;
      const found: [number, number, boolean | null][] = [];
      // A long line is shown in runs, each with the offset of its first character in `data-from`;
      // any other line is one body that begins at 0. The offset then counts on through all text
      // nodes of the part.
      for (const part of host.querySelectorAll<HTMLElement>('.line-body:not(:has(.line-run)), .line-run')) {
        // `data-line` counts from one, the exported progress from zero.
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
            // The share of the way at which the sweep comes nearest to the letter; `|| 1` keeps a
            // sweep without length from dividing by zero. Held between 0 and 1 below, it gives the
            // path round ends. From 300, 150 to 560, 290, a letter at 430, 250 has a share of 0.55
            // and is 26.4 px away: with a radius of 26 px, too close to the edge to say.
            const along = ((x - x0) * dx + (y - y0) * dy) / (dx * dx + dy * dy || 1);
            const t = Math.min(1, Math.max(0, along));
            const beyond = Math.hypot(x - x0 - t * dx, y - y0 - t * dy) - r;
            const isSeen = x > left && x < view.left + host.clientWidth && y > view.top && y < view.bottom;
            // No verdict on letters without width, within a pixel of the circle's edge, or inside
            // the circle but within 3 px of the number column, where rounding could decide either
            // way.
            const isOpen = box.width === 0 || Math.abs(beyond) < 1 || (beyond < 0 && Math.abs(x - left) < 3);
            found.push([line, offset, isOpen ? null : isSeen && beyond < 0]);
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
    // Deleting answers whether the character was cleared and takes it out of the set, also where
    // the verdict is null. What remains at the end was cleared somewhere that the sweep never came
    // near.
    const isCleared = cleared.delete(`${line}:${offset}`);
    return touched !== null && isCleared !== touched;
  });
  // Without this, a sweep over empty ground would pass, with nothing expected and nothing cleared.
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
    // The pointer waits where the sweep will start, so that going there clears nothing outside the
    // expected path.
    await page.mouse.move(...from);
    await open(file, preset);
    await arrange?.();
    // The places are measured once, before the sweep, so scrolling and late lines must have come
    // to rest by then.
    await page.waitForTimeout(150);
    await frames();
    const expected = await touches(from, to);
    await sweep(from, to);
    await expectCleared(expected);
    expect(await touches(from, to), 'no text moves when it clears').toEqual(expected);
  });
});

it('progress comes back with its file, and looks as it did', async () => {
  const look = () => page.evaluate(() => harness.view.list.win.innerHTML);
  await page.mouse.move(300, 150);
  await open('novel', 'read');
  const veiled = await look();
  await page.evaluate(() => harness.fog.restoreFog());
  await sweep([300, 150], [700, 300]);
  // Covers a part of the swept text again with the right button, so that the progress has a hole
  // and is more than one plain sweep.
  await page.mouse.move(500, 225);
  await page.mouse.down({ button: 'right' });
  await page.waitForSelector('#fog-ring[data-mode="cover"]');
  await frames();
  await page.mouse.up({ button: 'right' });
  const [left, progress] = [await look(), await page.evaluate(() => harness.fog.exportFog())];
  // At least one row begins with a negative number, so the way into the store and back is tried
  // with that form too.
  expect(progress.some(([head]) => head! < 0)).toBe(true);

  await open('log', 'plain');
  // Opening another file has saved the progress of the one before, and the new file, still
  // untouched, has no entry.
  expect(await page.evaluate(() => [...harness.fogs])).toEqual([['/novel.txt', progress]]);
  await open('novel', 'read');
  // Reopened, the file is veiled as at first; its progress returns with `restoreFog`.
  expect(await look()).toBe(veiled);
  await page.evaluate(() => harness.fog.restoreFog());
  expect(await look()).toBe(left);
});

it('a selection that reaches beyond the screen outlives the clearing of its text', async () => {
  const copied = () =>
    page.evaluate(() => {
      // The event carries its own clipboard, which the page fills while the event is dispatched,
      // so the text can be read at once.
      const clipboardData = new DataTransfer();
      const copy = new ClipboardEvent('copy', { clipboardData, bubbles: true, cancelable: true });
      document.querySelector('.line-body')!.dispatchEvent(copy);
      return clipboardData.getData('text/plain');
    });
  await page.mouse.move(100, 100);
  await open('log', 'plain');
  await page.mouse.down();
  await page.mouse.move(300, 700, { steps: 10 });
  await frames();
  await page.mouse.up();
  const selected = await copied();
  expect(selected.split('\n')).toHaveLength(28);

  // The selection ran from 100 to 700 px; after 500 px of scrolling its beginning is above the
  // screen, and the sweep passes at 600 to 650 px of the same text, inside it.
  await page.mouse.wheel(0, 500);
  await page.waitForFunction(() => harness.view.host.scrollTop === 500);
  await frames();
  await sweep([300, 100], [100, 150]);
  expect(await copied()).toBe(selected);
  // The page is shared with the tests that follow, so the selection must not stay.
  await page.evaluate(() => document.getSelection()!.empty());
});

it('the wheel under the left button sizes the circle and leaves the text where it is', async () => {
  await page.mouse.move(300, 300);
  await open('log', 'plain');
  await page.mouse.move(301, 300);
  await page.mouse.down();
  // At this scale, 100 px of the page.
  for (let notch = 0; notch < 3; notch++) await page.mouse.wheel(0, 125);
  // Three notches bring the radius from 2 to 1.7 font sizes, so the ring from 52 to about 44 px
  // across.
  await page.waitForFunction(
    () => Math.abs(document.querySelector('#fog-ring')!.clientWidth - 2 * 1.7 * 13) < 3,
  );
  await page.mouse.up();
  await frames();
  expect(await page.evaluate(() => [harness.view.options.fogRadius, harness.view.host.scrollTop])).toEqual([
    '1.7',
    0,
  ]);
});

it('without a pointer that hovers, text clears as it scrolls above the reading line', async () => {
  // A second page in the same browser, with touch and no mouse; it opens the address of the first.
  const phone = await page.context().browser()!.newPage({ hasTouch: true, isMobile: true });
  await phone.goto(page.url());
  const lines = await phone.evaluate(async () => {
    harness.open('log', 'plain', { fog: 'on' });
    const { host, lineHeight } = harness.view;
    host.scrollTo(0, 100 * lineHeight);
    for (let frame = 0; frame < 4; frame++) await harness.frame();
    // The last row is the lowest line cleared, so this also shows that nothing below the reading
    // line is clear. With a screen of 600 px and lines of 20 px, that line would be 100 + 18, and
    // it is cleared over its whole length.
    const last = harness.fog.exportFog().at(-1)!;
    const readingLine = 100 + Math.floor((0.62 * host.clientHeight) / lineHeight);
    return { last, expected: [readingLine, 0, harness.file().lineAt(readingLine).length] };
  });
  expect(lines.last).toEqual(lines.expected);
  await phone.close();
});
