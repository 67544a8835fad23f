// In a used window the next file looks as it does in a fresh one: nothing of the last file stays, and nothing that was still
// on its way for it arrives.
import { mkdirSync, mkdtempSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import path from 'node:path';
import type { Page } from 'playwright-core';
import { afterAll, beforeAll, expect, it, vi } from 'vitest';
import { epubOf } from '../books/epub.ts';
import { manual } from '../books/novel.ts';
import { removeFolder, shareApp } from '../harness.ts';
import { LONGEST_WAIT_MS } from '../patience.ts';
import { makePdf } from '../pdf/make-pdf.ts';
import { makePng } from '../picture/make-png.ts';
import { type ShellWindow, settled } from './window.ts';

/**
 * For the types alone: the functions given to `evaluate` run in the page, where `window` has these
 * members.
 */
declare const window: ShellWindow;

const app = shareApp();
let folder: string;
beforeAll(() => {
  folder = mkdtempSync(path.join(tmpdir(), 'kovi-next-'));
  // The same name in two folders: what the windows show of the name is equal, while the paths
  // differ.
  for (const name of ['used', 'fresh']) mkdirSync(path.join(folder, name));
});
afterAll(() => removeFolder(folder));

function write(name: string, content: string | Buffer): string {
  const file = path.join(folder, name);
  writeFileSync(file, content);
  return file;
}

const lines = (count: number, line: (n: number) => string) =>
  Array.from({ length: count }, (_, n) => line(n)).join('\n');
/**
 * `void` drops the promise, which `evaluate` would otherwise wait for. The caller goes on while
 * the file is still being opened.
 */
const open = (page: Page, file: string) => page.evaluate((file) => void window.__openByPath(file), file);

/**
 * Opens the file where another one was, and a copy of it in a fresh window. A second later, when all that was late has come,
 * they look the same, and still do after the same step in both.
 */
async function opensAsInFreshWindow(
  used: Page,
  [name, content]: readonly [string, string | Buffer],
  step: (page: Page) => Promise<unknown>,
): Promise<void> {
  // Out of the band at the top, whose tools take a moment to go.
  await used.mouse.move(600, 400);
  await open(used, write(`used/${name}`, content));
  // Started here and awaited only after the fresh window is open, so both take place in the same
  // time. Without a full second the windows could be found equal before something late for the
  // last file arrives.
  const second = used.waitForTimeout(1000);
  const fresh = await app.open(write(`fresh/${name}`, content));
  await fresh.mouse.move(600, 400);
  await second;
  // On a busy machine one of them may be behind for a moment.
  const eventually = (look: () => Promise<void>) =>
    vi.waitFor(look, { timeout: LONGEST_WAIT_MS, interval: 200 });
  // Words come first because their difference is easier to read than a place in a picture. Both
  // are taken anew at each try.
  await eventually(async () => {
    expect(await wordsOf(used), 'a used window').toEqual(await wordsOf(fresh));
    expect(await firstDifference(used, fresh), 'a used window has another picture, first at').toEqual([]);
  });
  for (const page of [used, fresh]) await step(page);
  // Gives the step time to take effect. Compared at once, the two could be equal only because
  // neither had acted yet.
  await fresh.waitForTimeout(100);
  await eventually(async () => expect(await wordsOf(used), 'a used window').toEqual(await wordsOf(fresh)));
}

/** All that can be named when it differs. */
const wordsOf = (page: Page) =>
  page.evaluate(() => {
    // The helpers are inside because this function is sent to the page as text and cannot reach
    // anything else in the module.
    const all = (selector: string) => [...document.querySelectorAll<HTMLElement>(selector)];
    const texts = (selector: string) => all(selector).map(({ textContent }) => textContent);
    // Partly visible is enough. Elements wholly above or below the window are left out, since how
    // many of them are kept need not be the same.
    const isInSight = (element: HTMLElement) => {
      const { top, bottom } = element.getBoundingClientRect();
      return bottom > 0 && top < innerHeight;
    };
    // Only plain values come back from the page, so ranges are turned into their text and images
    // into their width. A search field gives its `value`, and its count, which has none, gives its
    // text.
    return {
      // How long the lines took to count is another number each time.
      status: texts('#text-status, #text-hits, #info').map((text) => text.replace(/ · 索引.*/, '')),
      place: texts('#text-pos, #pager'),
      sought: all('#pdf-search, #pdf-search-count').map((each) => [
        each.hidden,
        (each as HTMLInputElement).value ?? each.textContent,
      ]),
      chosen: texts('#text-bar [aria-pressed="true"]'),
      bars: texts('#stage [role="status"].on'),
      marked: texts('#stage mark'),
      coloured: [...CSS.highlights].flatMap(([name, ranges]) =>
        [...ranges].map((range) => `${name}: ${range}`),
      ),
      pictures: all('#stage img').map((image) => (image as HTMLImageElement).naturalWidth),
      text: all('#stage :is(.line, p)')
        .filter(isInSight)
        .map(({ textContent }) => textContent),
    };
  });

/** The elements at the first place where pictures of the two windows differ. */
async function firstDifference(one: Page, other: Page): Promise<readonly string[]> {
  const take = (page: Page) => page.screenshot({ mask: [page.locator('#text-status')] });
  const pictures = [await take(one), await take(other)] as const;
  // Equal bytes settle it without decoding. Different bytes are not yet a difference, so the
  // pixels are compared in the page, which can decode PNG.
  if (pictures[0].equals(pictures[1])) return [];
  return one.evaluate(
    async (pictures) => {
      const [a, b] = await Promise.all(
        pictures.map(async (picture) => {
          // Buffers do not pass into the page, so the pictures come as base64. `atob` gives one
          // character for each byte.
          const bytes = Uint8Array.from(atob(picture), (char) => char.charCodeAt(0));
          const image = await createImageBitmap(new Blob([bytes]));
          const canvas = new OffscreenCanvas(innerWidth, innerHeight).getContext('2d')!;
          canvas.drawImage(image, 0, 0);
          return canvas.getImageData(0, 0, innerWidth, innerHeight).data;
        }),
      );
      // What was drawn in two steps can be lighter by a shade that nobody sees.
      const byte = a!.findIndex((shade, at) => Math.abs(shade - b![at]!) > 1);
      // No shade differs by more than one, which counts as equal.
      if (byte < 0) return [];
      // A pixel has four bytes. In a window 1000 wide, byte 4010 belongs to pixel 1002, which is
      // at x 2 and y 1.
      const pixel = Math.floor(byte / 4);
      const place = [pixel % innerWidth, Math.floor(pixel / innerWidth)] as const;
      // The place comes first, then the elements there from the topmost down, by id or else by
      // class.
      return [
        place.join(),
        ...document.elementsFromPoint(...place).map(({ id, className }) => id || className),
      ];
    },
    pictures.map((picture) => picture.toString('base64')),
  );
}

it('shows the next text without the marks, the place, the filter and the comparison of the last one', async () => {
  const next = lines(900, (n) => `第${n}句 雪落在江上`);
  // The next file itself takes part in the comparison, under the very path at which it is opened
  // later.
  const compared = [write('other.log', '雪'), write('used/next.log', next)];
  // Only the first 1000 lines have 雪, hence the 1000 hits below. The next text has it in every
  // line, so a mark that stayed would show.
  const last = lines(100_000, (n) => (n < 1000 ? `第${n}句 雪落在渡口` : `第${n}句 江上没有风`));
  const page = await app.open(write('last.log', last));
  await page.evaluate(([a, b]) => window.__diff.enter(a!, b!), compared);
  await page.waitForFunction(() => window.__diff.hunksReady);
  for (const key of ['Escape', 'Control+f']) await page.keyboard.press(key);
  await page.keyboard.type('雪');
  await page.locator('#text-hits', { hasText: '1000 条' }).waitFor();
  for (const key of ['Enter', 'Enter']) await page.keyboard.press(key);
  await page.locator('#side-close').click();
  await page.locator('[data-change-mode="auto"]').click();
  await page.evaluate(() => window.__switchPreset('read'));
  await page.mouse.move(400, 400);
  await page.mouse.wheel(0, 30_000);
  await settled(page);
  // It takes longer than the next file.
  const slow = { text: '(江上|没有|.)+风', mode: 'regex' } as const;
  // Not awaited, so the filter is still at work when the next file opens. No line of that file has
  // 风, so a filter that stayed would leave none of them.
  await page.evaluate((slow) => void window.__textView.applyFilter(slow), slow);
  await opensAsInFreshWindow(page, ['next.log', next], (page) =>
    page.evaluate(() => window.__encoding.set('gb18030')),
  );
});

it('shows the next table without the selection and the order of the last one, also when that comes late', async () => {
  // The names run 0, 919, 838 and so on, and the cities take turns, so an order by either column
  // moves the rows.
  const table = (count: number) =>
    `id,name,city\n${lines(count, (n) => `${n},${(n * 7919) % 1000},${n % 2 ? 'Wien' : '上海'}`)}`;
  const page = await app.open(write('last.csv', table(60_000)));
  const sort = (column: number) => page.locator(`#table-head .col-sort[data-col="${column}"]`).click();
  await sort(1);
  await page.locator('#table-view-bar.on').waitFor();
  await page.locator('.line .cell[data-col="2"]').nth(3).click();
  // The new order is not waited for: it is to arrive after the next table has been opened.
  await sort(2);
  await opensAsInFreshWindow(page, ['next.csv', table(300)], (page) => page.keyboard.press('PageDown'));
});

it('shows the next book with its own pictures, and without the fog, the found words and the way back of the last one', async () => {
  const { title, chapters } = manual(['a.png']);
  // Both books have the same text and the same name for the picture. Only its size differs, so a
  // picture kept from the last one shows by a width of 300 in place of 400.
  const book = (picture: Buffer) => epubOf({ title, chapters: chapters.slice(1) }, { 'a.png': picture });
  const page = await app.open(write('last.epub', book(makePng(300, 200))));
  // `attached` is enough, as the picture may be on a page that is not in sight.
  await page.locator('#content img[src]').first().waitFor({ state: 'attached' });
  await page.evaluate(() => window.__setOption('fog', 'on'));
  for (const key of ['PageDown', 'PageDown', 'Control+f']) await page.keyboard.press(key);
  await page.keyboard.type('渡口');
  await page.locator('#side-hits', { hasText: '6 条' }).waitFor();
  await page.keyboard.press('Enter');
  await page.locator('#side-close').click();
  // The jump to a found word left a way back in the used window. Alt+ArrowLeft must do there what
  // it does in a window that never had one.
  await opensAsInFreshWindow(page, ['next.epub', book(makePng(400, 300, 2))], (page) =>
    page.keyboard.press('Alt+ArrowLeft'),
  );
});

it('shows the next PDF file without the words, the size and the way back of the last one', async () => {
  const pdf = (line: string) =>
    makePdf(
      Array.from({ length: 17 }, (_, n) => ({ lines: [`第${n + 1}页`, line], link: { page: 9, y: 700 } })),
    );
  const page = await app.open(write('last.pdf', pdf('雪落在渡口')));
  await page.locator('.pdf-link').first().click();
  // The link's page 9 counts from 0 and so is the tenth.
  await page.locator('#pager', { hasText: '10 / 17' }).waitFor();
  await page.keyboard.press('Control+f');
  await page.keyboard.type('渡口');
  await page.locator('#pdf-search-count', { hasText: '17 页命中' }).waitFor();
  await page.keyboard.press('Enter');
  // The line is on all 17 pages, and the search goes on from page 10, so Enter leads to page 11.
  await page.locator('#pdf-search-count', { hasText: '第 11 页' }).waitFor();
  // Takes the keyboard out of the search field, so that the next key goes to the pages.
  await page.locator('#pdf-view').focus();
  await page.keyboard.press('Control+=');
  await opensAsInFreshWindow(page, ['next.pdf', pdf('江上没有风')], async (page) => {
    await page.keyboard.press('Alt+ArrowLeft');
    // Opens the search, so that a word or a count kept from the last file would be among the words
    // compared.
    await page.keyboard.press('Control+f');
    await page.locator('#pdf-search').waitFor();
  });
});
