/** PDF files in the real application: pages, text, sizes, and what happens when something else is chosen meanwhile. */
import { mkdtempSync, readFileSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import path from 'node:path';
import type { Page } from 'playwright-core';
import { afterAll, beforeAll, expect, it } from 'vitest';
import type { PdfView } from '../../src/renderer/pdf/pdf-view.ts';
import { type App, launchWithWindow, removeFolder } from '../launch.ts';
import type { ShellWindow } from '../shell/window.ts';
import { makePdf } from './make-pdf.ts';

type PdfWindow = ShellWindow & { readonly __pdfView: PdfView };

const CAT = '这里藏着一只琥珀色的猫。';
const linesOf = (page: number) => [
  `第${page}页`,
  '雪是从傍晚开始下的，落在瓦上便没了声息。',
  'The lamp burned low, and the wind went round the house.',
  ...(page === 200 ? [CAT, '一只猫。'] : []),
];

let folder: string;
let app: App;
let page: Page;
const files: Record<string, string> = {};

beforeAll(async () => {
  folder = mkdtempSync(path.join(tmpdir(), 'kovi-pdf-'));
  const write = (name: string, content: Buffer | string) => {
    files[name] = path.join(folder, name);
    writeFileSync(files[name], content);
  };
  const pages = Array.from({ length: 300 }, (_, i) => ({ lines: linesOf(i + 1) }));
  const outline = [
    { title: '上篇', page: 0, rows: [{ title: '灯下', page: 4 }] },
    { title: '不知所终', page: null },
    { title: '下篇', page: 149 },
  ];
  write('长夜.pdf', makePdf(pages, outline));
  write('large.pdf', makePdf(pages.slice(0, 40).map((each) => ({ ...each, picture: 2e6 }))));
  write('read in ranges.pdf', makePdf(pages.slice(0, 8).map((each) => ({ ...each, picture: 3e6 }))));
  const picture = { picture: 100 };
  write(
    'huge picture.pdf',
    makePdf([
      { ...pages[0]!, ...picture, claimedSide: 60_000 },
      { ...pages[1]!, ...picture },
      { ...pages[2]!, ...picture, jpegSide: 300 },
      { ...pages[3]!, ...picture, jpegSide: 30_000 },
    ]),
  );
  write('large picture.pdf', makePdf([{ ...pages[0]!, ...picture, claimedSide: 6000 }]));
  write('built.pdf', makePdf(pages.slice(0, 20)));
  const lines = Array.from({ length: 30 }, (_, i) => `第${i + 1}行`);
  // 24 points a line: to the twentieth.
  write(
    'links.pdf',
    makePdf([{ lines: ['见后页'], link: { page: 2, y: 780 - 19 * 24 } }, { lines }, { lines }]),
  );
  write('damaged.pdf', '%PDF-1.7\nnothing of the kind');
  write(
    'odd.pdf',
    makePdf([
      { lines: ['国'.repeat(30)] },
      { lines: ['国'.repeat(30)], rotate: 90 },
      { lines: ['国'] },
      { lines: ['国'.repeat(20)], size: [400, 14_000] },
    ]),
  );
  write('note.txt', '一行字\n'.repeat(20));
  [app, page] = await launchWithWindow({ args: [files['note.txt']!] });
  await page.setViewportSize({ width: 1200, height: 800 });
});
afterAll(async () => {
  await app?.stop();
  await removeFolder(folder);
});

const open = (name: string) =>
  page.evaluate((file) => (window as unknown as PdfWindow).__openByPath(file), files[name]!);

/** What the window says of its place, and what its page really shows at the top. */
const shown = () =>
  page.evaluate(() => {
    const { top } = document.querySelector('#pdf-view')!.getBoundingClientRect();
    const boxes = [...document.querySelectorAll<HTMLElement>('.pdf-page-wrap')];
    const first = boxes.find((box) => box.getBoundingClientRect().bottom > top + 40);
    return {
      chip: document.querySelector('#pager')!.textContent,
      text: first?.querySelector('.pdf-text-layer span')?.textContent,
      pictures: document.querySelectorAll('canvas.pdf-page').length,
      order: boxes.map(({ dataset }) => Number(dataset.page)),
    };
  });

async function expectPage(number: number): Promise<void> {
  await expect.poll(shown).toMatchObject({ chip: `${number} / 300`, text: `第${number}页` });
}

it('shows every page that it counts while a key is held, and never more than three', async () => {
  expect(await open('长夜.pdf')).toEqual({ title: '长夜', pages: 300 });
  await expectPage(1);
  for (const end = Date.now() + 2000; Date.now() < end; ) {
    await page.keyboard.down('PageDown');
    const { chip, text, pictures, order } = await shown();
    expect(`${text} / 300`).toBe(`第${chip!.split(' ')[0]}页 / 300`);
    expect(pictures).toBeLessThanOrEqual(3);
    expect(order).toEqual([...order].sort((a, b) => a - b));
  }
  await page.keyboard.up('PageDown');
  await expect.poll(async () => (await shown()).pictures).toBe(3);
  const reached = Number.parseInt((await shown()).chip!, 10);
  expect(reached).toBeGreaterThan(2);
  await page.keyboard.press('PageUp');
  await expectPage(reached - 1);
  // Presses that come faster than pages are drawn count all the same.
  for (const key of ['End', 'PageUp', 'PageUp', 'PageUp']) await page.keyboard.press(key);
  await expectPage(297);
});

it('lies as white paper of its size in an empty window until it is drawn', async () => {
  await page.evaluate(() => document.querySelector<HTMLElement>('#btn-close-file')!.click());
  await page.waitForSelector('#welcome:not([hidden])');
  const sizes = await page.evaluate(async (file) => {
    const view = document.querySelector('#pdf-view')!;
    const sizeOf = ({ firstElementChild: sheet }: Element) => {
      const { width, height } = sheet!.getBoundingClientRect();
      return { width, height, isDrawn: sheet!.querySelector('canvas') !== null };
    };
    const first = new Promise<ReturnType<typeof sizeOf>>((resolve) => {
      new MutationObserver((_changes, watcher) => {
        watcher.disconnect();
        resolve(sizeOf(view));
      }).observe(view, { childList: true });
    });
    await (window as unknown as PdfWindow).__openByPath(file);
    const before = await first;
    while (!view.querySelector('canvas')) await new Promise(requestAnimationFrame);
    return [before, sizeOf(view)];
  }, files['large.pdf']!);
  expect(sizes).toEqual([
    { ...sizes[1], isDrawn: false },
    { ...sizes[1], isDrawn: true },
  ]);
  expect(sizes[1]!.width).toBeGreaterThan(1000);
});

it('reads a page to its end with the keyboard, and comes back to the end', async () => {
  await open('长夜.pdf');
  await page.keyboard.press('Home');
  await expectPage(1);
  await page.keyboard.press('PageDown');
  await expectPage(2);
  /** Px of the second page above the view and below it. */
  const hidden = () =>
    page.evaluate(() => {
      const view = document.querySelector('#pdf-view')!.getBoundingClientRect();
      const { top, bottom } = document.querySelector('[data-page="1"]')!.getBoundingClientRect();
      return [view.top - top, bottom - view.bottom].map((px) => Math.max(0, Math.round(px)));
    });
  expect(await hidden()).toEqual([0, expect.any(Number)]);
  for (let presses = 0; (await hidden())[1]! > 0; presses++) {
    expect(presses).toBeLessThan(5);
    await page.keyboard.press('Space');
  }
  await expectPage(2);
  await page.keyboard.press('Space');
  await expectPage(3);
  await page.keyboard.press('ArrowUp');
  await expect.poll(() => page.textContent('#pager')).toBe('2 / 300');
  expect(await hidden()).toEqual([expect.any(Number), 0]);
});

it('finds a word far away, marks it, and gives text as the file has it', async () => {
  await open('长夜.pdf');
  await page.keyboard.press('Home');
  await expectPage(1);
  await page.keyboard.press('Control+f');
  await page.keyboard.type('无');
  await page.keyboard.press('Control+f');
  await page.keyboard.type('只');
  await page.locator('#pdf-search-count', { hasText: '1 页命中' }).waitFor();
  await page.keyboard.press('Enter');
  await page.locator('#pdf-search-count', { hasText: '1 页命中 · 第 200 页（本页 1/2）' }).waitFor();
  expect(await page.locator('.pdf-match-active').textContent()).toBe(CAT);
  await page.keyboard.press('Enter');
  await page.locator('#pdf-search-count', { hasText: '（本页 2/2）' }).waitFor();
  await page.locator('#pdf-search').fill('琥珀色的猫。一只');
  await expect.poll(() => page.locator('.pdf-match-active').allTextContents()).toEqual([CAT, '一只猫。']);
  await page.locator('#pdf-search').fill('琥珀色的猫。'.repeat(1400));
  await page.locator('#pdf-search-count', { hasText: '无结果' }).waitFor();
  await page.keyboard.press('Escape');
  expect(await page.locator('#pdf-search, .pdf-match').filter({ visible: true }).count()).toBe(0);

  // From one line into the blank beside another.
  const [from, to] = await Promise.all(
    [linesOf(200)[0]!, linesOf(200)[2]!].map((text) =>
      page.locator('.pdf-page-wrap[data-page="199"]').getByText(text).boundingBox(),
    ),
  );
  await page.mouse.move(from!.x + 1, from!.y + from!.height / 2);
  await page.mouse.down();
  await page.mouse.move(1000, to!.y + to!.height / 2, { steps: 10 });
  const selected = await page.evaluate(() => String(getSelection()));
  await page.mouse.up();
  expect(selected.split('\n')).toEqual(linesOf(200).slice(0, 3));
});

it('marks only what was looked for last, and stays there when an earlier search ends', async () => {
  await open('长夜.pdf');
  await page.keyboard.press('Home');
  await expectPage(1);
  const step = (words: string, typed?: string) =>
    page.evaluate(
      async ([words, typed]) => {
        const { __pdfView: view } = window as unknown as PdfWindow;
        const found = view.nextMatch(words);
        if (typed !== undefined) view.highlightMatches(typed);
        return found;
      },
      [words, typed] as const,
    );
  const marked = () => page.locator('.pdf-match').allTextContents();
  expect([await step('琥珀色', '傍晚'), await marked()]).toEqual([null, [linesOf(1)[1]]]);
  await expectPage(1);
  expect([await step('无此词'), await marked()]).toEqual([null, []]);
});

it('lists what the outline leads to, and marks the place in it', async () => {
  await open('长夜.pdf');
  await page.locator('[data-chip="outline"]').click();
  await page.locator('.toc-outline', { hasText: '下篇' }).click();
  await expectPage(150);
  await page.keyboard.press('PageUp');
  await expect.poll(() => page.locator('.toc-outline.on').textContent()).toBe('灯下');
  expect(await page.locator('.toc-outline').allTextContents()).toEqual(['上篇', '灯下', '下篇']);
  await page.locator('#side-close').click();
});

it('follows a link to the very line, and back to where it was followed', async () => {
  await open('links.pdf');
  const scrolled = () => page.locator('#pdf-view').evaluate((view) => Math.round(view.scrollTop));
  await page.locator('.pdf-link').waitFor();
  await page.mouse.move(600, 400);
  await page.mouse.wheel(0, 40);
  await expect.poll(scrolled).toBe(40);
  await page.locator('.pdf-link').click();
  await expect.poll(() => page.textContent('#pager')).toBe('3 / 3');
  const line = page.locator('[data-page="2"]').getByText('第20行');
  await expect.poll(async () => (await line.boundingBox())!.y).toBeLessThan(100);
  await page.keyboard.press('Alt+ArrowLeft');
  await expect.poll(() => page.textContent('#pager')).toBe('1 / 3');
  await expect.poll(scrolled).toBe(40);
  await page.keyboard.press('Alt+ArrowLeft');
  await expect.poll(async () => (await line.boundingBox())!.y).toBeLessThan(100);
});

it('goes on with its size, its place on the page and its search when it was built anew', async () => {
  const file = files['built.pdf']!;
  await open('built.pdf');
  await page.keyboard.press('Control+f');
  await page.keyboard.type('lamp');
  await page.locator('#pdf-search-count', { hasText: '20 页命中' }).waitFor();
  await page.keyboard.press('Enter');
  await page.locator('.pdf-match-active').waitFor();
  await page.evaluate(async () => {
    const { __pdfView: view } = window as unknown as PdfWindow;
    await view.gotoPage(12);
    await view.setZoom(1.5);
    view.host.scrollBy(60, 333);
  });
  const look = () =>
    page.evaluate(() => {
      const { host } = (window as unknown as PdfWindow).__pdfView;
      const box = document.querySelector('[data-page="11"]')?.getBoundingClientRect();
      return {
        page: document.querySelector('#pager')!.textContent,
        spot: [box?.x, box?.y, box?.width].map((px) => Math.round(px ?? -1)),
        field: document.querySelector<HTMLInputElement>('#pdf-search:not([hidden])')?.value,
        marked: host.querySelectorAll('.pdf-match').length,
        drawn: host.querySelectorAll('canvas.pdf-page').length,
      };
    });
  await expect.poll(async () => (await look()).drawn).toBe(3);
  const before = await look();
  expect(before).toMatchObject({ page: '12 / 20', field: 'lamp' });
  writeFileSync(file, makePdf(Array.from({ length: 21 }, (_, i) => ({ lines: linesOf(i + 1) }))));
  await page.locator('#file-changed-refresh').click();
  await page.locator('#pdf-search-count', { hasText: '21 页命中' }).waitFor();
  await expect.poll(look).toEqual({ ...before, page: '12 / 21' });
  writeFileSync(file, makePdf(Array.from({ length: 5 }, (_, i) => ({ lines: linesOf(i + 1) }))));
  await page.locator('#file-changed-refresh').click();
  await expect.poll(() => page.textContent('#pager')).toBe('5 / 5');
  await page.keyboard.press('Escape');
});

it('draws every page at any size, with its text where its letters are', async () => {
  await open('odd.pdf');
  const driver = await page.context().newCDPSession(page);
  for (const [number, density, zoom] of [
    [1, 1.25, 0.57],
    [2, 2, 1],
    // Far more than the browser could hold.
    [4, 1, 3],
  ] as const) {
    const screen = { width: 1200, height: 800, deviceScaleFactor: density, mobile: false };
    await driver.send('Emulation.setDeviceMetricsOverride', screen);
    const { ink, text, letter, pixels } = await page.evaluate(inkAndText, { number, zoom, density });
    expect(pixels).toBeLessThanOrEqual(2 ** 25);
    for (const side of [0, 1, 2, 3]) {
      expect(Math.abs(ink[side]! - text[side]!) / letter).toBeLessThan(0.35);
    }
  }
  await driver.send('Emulation.clearDeviceMetricsOverride');
  await driver.detach();
});

/** The edges of the page's one line, in px of the window: of what is drawn, and of the text over it. */
async function inkAndText({ number, zoom, density }: { number: number; zoom: number; density: number }) {
  const view = (window as unknown as PdfWindow).__pdfView;
  while (devicePixelRatio !== density) await new Promise(requestAnimationFrame);
  void view.gotoPage(number);
  void view.setZoom(zoom);
  await view.relayout();
  const box = document.querySelector(`[data-page="${number - 1}"]`)!;
  const canvas = box.querySelector('canvas')!;
  const { width, height } = canvas;
  const { data } = canvas.getContext('2d')!.getImageData(0, 0, width, Math.min(height, 8000));
  const frame = canvas.getBoundingClientRect();
  let [left, top, right, bottom] = [width, height, 0, 0];
  for (let at = 0; at < data.length; at += 4) {
    if (data[at]! > 128) continue;
    const [x, y] = [(at / 4) % width, Math.floor(at / 4 / width)];
    [left, right] = [Math.min(left, x), Math.max(right, x + 1)];
    [top, bottom] = [Math.min(top, y), Math.max(bottom, y + 1)];
  }
  const scale = frame.width / width;
  const words = document.createRange();
  words.selectNodeContents(box.querySelector('.pdf-text-layer span')!);
  const rect = words.getBoundingClientRect();
  return {
    pixels: width * height,
    /** The larger side counts all letters. */
    letter: Math.max(rect.width, rect.height) / words.toString().length,
    ink: [left * scale, top * scale, right * scale, bottom * scale],
    text: [rect.left - frame.left, rect.top - frame.top, rect.right - frame.left, rect.bottom - frame.top],
  };
}

it('leaves out a picture that would take gigabytes, and says so at any size', async () => {
  await open('huge picture.pdf');
  const note = page.locator('.pdf-lacking');
  await note.waitFor();
  expect(await note.textContent()).toBe('这一页有图片太大，没有显示');
  await page.evaluate(() => (window as unknown as PdfWindow).__pdfView.setZoom(1.5));
  await expect.poll(() => page.locator('[data-page="0"] .pdf-lacking').count()).toBe(1);
  for (const [number, notes] of [
    [2, 0],
    [3, 0],
    [4, 1],
  ] as const) {
    await page.evaluate((number) => (window as unknown as PdfWindow).__pdfView.gotoPage(number), number);
    const box = page.locator(`[data-page="${number - 1}"]`);
    await box.getByText(`第${number}页`).waitFor();
    expect(await box.locator('.pdf-lacking').count()).toBe(notes);
  }
});

it('keeps nothing of the pictures of a file that is closed', async () => {
  const workers = () => page.workers().filter((worker) => worker.url().endsWith('/pdf.worker.js'));
  await open('large picture.pdf');
  await page.locator('canvas.pdf-page').waitFor();
  const used = workers();
  await open('note.txt');
  await expect
    .poll(() => workers().filter((worker) => used.includes(worker)).length)
    .toBeLessThan(used.length);
  expect(await open('长夜.pdf')).toMatchObject({ pages: 300 });
});

it('leaves the last file where it is when a PDF file can’t be opened', async () => {
  await open('note.txt');
  expect(await open('damaged.pdf')).toBeNull();
  await page.getByText('无法打开《damaged.pdf》：文件已损坏，或者不是 PDF').waitFor();
  await page.getByRole('button', { name: '确定' }).click();
  expect(await page.title()).toBe('note.txt — Kovi Reader');
});

it('says which pages it can no longer read of a large file that has changed, and reads it anew', async () => {
  const content = readFileSync(files['read in ranges.pdf']!);
  expect(await open('read in ranges.pdf')).toMatchObject({ pages: 8 });
  writeFileSync(files['read in ranges.pdf']!, 'changed');
  await page.keyboard.press('End');
  await page.locator('[data-page="7"]', { hasText: '这一页无法显示' }).waitFor();
  writeFileSync(files['read in ranges.pdf']!, content);
  await page.locator('#file-changed-refresh').click();
  await page.locator('[data-page="7"]', { hasText: '第8页' }).waitFor();
});

it('shows the text that was chosen after a large PDF file', async () => {
  await open('长夜.pdf');
  const large = open('large.pdf');
  await page.waitForTimeout(50);
  await open('note.txt');
  expect(await large).toBeNull();
  await page.waitForTimeout(1000);
  expect([await page.title(), await page.locator('.pdf-page-wrap').count()]).toEqual([
    'note.txt — Kovi Reader',
    0,
  ]);
});

it('selects the text of the page on the screen, and nothing else', async () => {
  await open('长夜.pdf');
  await page.keyboard.press('End');
  await expectPage(300);
  await page.keyboard.press('Control+a');
  const selected = await page.evaluate(() => String(document.getSelection()));
  expect(selected.split(/\s*\n\s*/).filter(Boolean)).toEqual(linesOf(300));
});
