// Books in the whole application: from the file to the page and back to the same place.
import { mkdtempSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import path from 'node:path';
import type { Page } from 'playwright-core';
import { afterAll, beforeAll, expect, it } from 'vitest';
import type { ReaderView } from '../../src/renderer/book/reader-view.ts';
import { removeFolder, shareApp, startApp } from '../harness.ts';
import { makePng } from '../picture/make-png.ts';
import { closeWindow, type ShellWindow } from '../shell/window.ts';
import { zip } from '../zip.ts';
import { epubOf } from './epub.ts';
import { novel } from './novel.ts';
import { seenPage } from './seen.ts';

/** Of the page: only functions handed to `evaluate` see it. */
declare const __reader: ReaderView;

/**
 * One application for the tests that only need a page. The test of a restart starts its own, as it
 * has to end it.
 */
const app = shareApp();
let folder: string;
beforeAll(() => {
  folder = mkdtempSync(path.join(tmpdir(), 'kovi-book-'));
  writeFileSync(path.join(folder, 'novel.epub'), epubOf(novel(100_000)));
  writeFileSync(path.join(folder, 'other.epub'), epubOf(novel(9000)));
  writeFileSync(path.join(folder, 'notes.txt'), 'only a few words');
  // A chapter that is nothing but its title, between two runs of ordinary ones. Searching and
  // selecting must work on it without a paragraph to hold on to.
  const volume = { title: '第5卷', paragraphs: [] };
  writeFileSync(
    path.join(folder, 'volumes.epub'),
    epubOf({ title: '渡口', chapters: [...novel(9000, 3000).chapters, volume, ...novel(900).chapters] }),
  );
});
afterAll(() => removeFolder(folder));

const bookShown = async (page: Page) => {
  // Waits for a paragraph of the current page; before that there is nothing for seenPage to read.
  await page.locator('#content .on p').first().waitFor({ state: 'attached' });
  return seenPage(page);
};
const openFile = (page: Page, name: string) =>
  page.evaluate((file) => (window as unknown as ShellWindow).__openByPath(file), path.join(folder, name));

it('comes back to the same page after a restart', async () => {
  const userDataDir = mkdtempSync(path.join(folder, 'user-'));
  const first = await startApp({ args: [path.join(folder, 'novel.epub')], userDataDir });
  const page = await first.nextPage();
  const start = await bookShown(page);
  expect(await page.title()).toBe('渡口 — Kovi Reader');
  for (let turns = 0; turns < 15; turns++) await page.keyboard.press('PageDown');
  const left = await seenPage(page);
  // Without this the test would also pass if the keys turned no page, because a restart at the
  // beginning would then look right.
  expect(left).not.toEqual(start);
  await closeWindow(page);
  await first.ended;
  const again = await (await startApp({ userDataDir })).nextPage();
  // Asked repeatedly, since the new window may show the book before it has returned to its place.
  await expect.poll(() => bookShown(again)).toEqual(left);
});

it('keeps the book when the window shows a text, until the file is closed', async () => {
  const page = await app.open(path.join(folder, 'novel.epub'));
  await bookShown(page);
  await openFile(page, 'notes.txt');
  expect(await page.locator('#reader').isVisible()).toBe(false);
  expect(await page.evaluate(() => __reader.doc?.title)).toBe('渡口');
  // The book is still loaded but hidden, so the key belongs to the text and the book has to stay
  // on page 0.
  await page.keyboard.press('PageDown');
  expect(await page.evaluate(() => __reader.page)).toBe(0);
  await page.evaluate(() => (window as unknown as ShellWindow).__lifecycle.closeFile());
  expect(await page.evaluate(() => __reader.doc)).toBe(null);
});

it('calls page numbers estimates until every picture before them has its room', async () => {
  // Assets run parallel to paragraphs: the picture takes the place of the empty first one, and
  // null leaves the second as text.
  const plate = { title: '图', paragraphs: ['', '渡口的地图。'], assets: ['map.png', null] };
  const text = novel(9000).chapters;
  const file = path.join(folder, 'maps.epub');
  const book = {
    title: '渡口',
    chapters: [...text, plate, ...text, { ...plate, assets: ['hill.png', null] }],
  };
  writeFileSync(file, epubOf(book, { 'map.png': makePng(300, 900), 'hill.png': makePng(900, 300) }));
  const page = await app.open(file);
  const shows = (numbers: RegExp) => expect.poll(() => page.locator('#pager').textContent()).toMatch(numbers);
  // No picture comes before the first page, so its own number is exact and only the total is an
  // estimate.
  await shows(/^1 \/ 约 \d+$/);
  await page.keyboard.press('PageDown');
  await expect.poll(() => page.locator('#heard').textContent()).toMatch(/第 2 页，共约 \d+ 页$/);
  await page.keyboard.press('End');
  // On the last page both numbers depend on the pictures before it. The back reference demands
  // that they are equal, as in 约 40 / 约 40.
  await shows(/^约 (\d+) \/ 约 \1$/);
  // Chapters count from 0, so text.length is the index of the first plate, right after the text
  // chapters. With that picture visited too, neither number is an estimate any longer.
  await page.evaluate((chapter) => __reader.gotoChapter(chapter), text.length);
  await shows(/^\d+ \/ \d+$/);
});

it('fades a scrolled book at its own edge, whatever text was read before', async () => {
  // The text and its preset come first, so that whatever they set for the fade is in place when
  // the book opens.
  const page = await app.open(path.join(folder, 'notes.txt'));
  await page.evaluate(() => (window as unknown as ShellWindow).__switchPreset('read'));
  await openFile(page, 'other.epub');
  await page.evaluate(() => (window as unknown as ShellWindow).__setOption('paging', 'off'));
  await page.waitForSelector('.reader-scroll');
  const fade = await page.evaluate(() => {
    const { top, height } = getComputedStyle(document.querySelector('#stage')!, '::before');
    return { top, height };
  });
  expect(fade).toEqual({ top: '0px', height: '12px' });
});

it('has the same last page again after a scroll, in which the window was larger for a while', async () => {
  const page = await app.open(path.join(folder, 'other.epub'));
  const setPaging = (paging: string) =>
    page.evaluate((paging) => (window as unknown as ShellWindow).__setOption('paging', paging), paging);
  await setPaging('on');
  await page.keyboard.press('End');
  const left = await bookShown(page);
  const { width, height } = await page.evaluate(() => ({ width: innerWidth, height: innerHeight }));
  // The height that the reader has given its content, read from the style it sets itself. It shows
  // whether a change of size has arrived.
  const lines = () => page.evaluate(() => __reader.content.style.getPropertyValue('--height'));
  const linesBefore = await lines();
  await setPaging('off');
  // Grows the window by 100 and brings it back. Each step waits until the height has changed;
  // otherwise both could pass before the reader notices either.
  for (const more of [100, 0]) {
    const before = await lines();
    await page.setViewportSize({ width, height: height + more });
    await expect.poll(lines).not.toBe(before);
  }
  await setPaging('on');
  expect(await lines()).toBe(linesBefore);
  expect(await bookShown(page)).toEqual(left);
});

/** What a search has led to, and whether it is on the page. */
const foundWords = (page: Page) =>
  page.evaluate(() => {
    const [range] = [...(CSS.highlights.get('found') ?? [])] as Range[];
    const { top, right, bottom } = document.querySelector('#viewport')!.getBoundingClientRect();
    // A hit counts only when its box lies within the viewport, since a range on another page still
    // exists and has a box outside it. No highlight and a hit out of sight both give null.
    const box = range?.getBoundingClientRect();
    return box && box.top > top && box.bottom < bottom && box.right < right ? String(range) : null;
  });

it('finds words in the book, shows each on its page, and forgets them with the next book', async () => {
  const page = await app.open(path.join(folder, 'novel.epub'));
  await bookShown(page);
  // Relies on novel giving the same text for the same number, as the file was written from a
  // separate call.
  const text = novel(100_000).chapters.flatMap(({ paragraphs }) => paragraphs);
  // Splitting gives one part more than there are hits: two hits cut a text into three. The line
  // feed keeps words from being found across the border of two paragraphs.
  const count = text.join('\n').split('水经注').length - 1;
  await page.keyboard.press('Control+f');
  const [field, hits] = [page.locator('#text-search'), page.locator('#side-hits')];
  // The space at the end must not count, as the expected number is that of the words without it.
  await field.fill('水经注 ');
  await expect.poll(() => hits.textContent()).toBe(`${count} 条`);
  // Typing only counts the hits. The book stays on its first page and nothing is marked until a
  // key asks for it.
  expect([await page.evaluate(() => __reader.page), await foundWords(page)]).toEqual([0, null]);
  // The steps build on each other and go round at both ends: the first hit, back from it to the
  // last, on again to the first, then the second.
  for (const [key, place] of [
    ['Enter', 1],
    ['Shift+Enter', count],
    ['ArrowDown', 1],
    ['F3', 2],
  ] as const) {
    await page.keyboard.press(key);
    expect([await hits.textContent(), await foundWords(page)]).toEqual([`${place} / ${count}`, '水经注']);
  }
  await openFile(page, 'other.epub');
  await expect.poll(() => field.inputValue()).toBe('');
  expect([await hits.textContent(), await foundWords(page)]).toEqual(['', null]);
});

it('finds a title, leads to it and back, and selects the chapter alone', async () => {
  const page = await app.open(path.join(folder, 'volumes.epub'));
  await bookShown(page);
  const start = await page.evaluate(() => __reader.place());
  await page.keyboard.press('Control+f');
  await page.locator('#text-search').fill('第5卷');
  await expect.poll(() => page.locator('#side-hits').textContent()).toBe('1 条');
  await page.keyboard.press('Enter');
  // The chapter has no paragraphs, so the hit can only be in its title.
  expect(await foundWords(page)).toBe('第5卷');
  await page.keyboard.press('Escape');
  await page.keyboard.press('Alt+ArrowLeft');
  // The jump to a hit must leave an entry in the history, or there would be no way back to the
  // place where the search began.
  expect(await page.evaluate(() => __reader.place())).toEqual(start);

  await page.keyboard.press('Control+Shift+T');
  await page.locator('.toc-item', { hasText: '第5卷' }).click();
  const selected = () => page.evaluate(() => String(document.getSelection()));
  await page.keyboard.press('Control+a');
  // The title is the whole chapter, so a selection that reached into its neighbours would be
  // longer than this.
  expect(await selected()).toBe('第5卷');
  await openFile(page, 'notes.txt');
  expect(await selected()).toBe('');
});

it('brings into the project what the page itself kept of a book, when the project has nothing of it', async () => {
  writeFileSync(path.join(folder, 'old.epub'), epubOf(novel(8000)));
  const page = await app.open(path.join(folder, 'old.epub'));
  await bookShown(page);
  const kept = await page.evaluate(async () => {
    const { __anno } = window as unknown as ShellWindow;
    const { doc } = __reader;
    // The mark covers the first two characters of the first paragraph, and its text is cut from
    // the same range so that both agree.
    const mark = { id: 'a', chapter: 0, paragraph: 0, start: 0, end: 2, type: 'highlight', note: '' };
    const text = doc!.chapters[0]!.paragraphs[0]!.slice(0, 2);
    __anno.legacyWrite(doc, [{ ...mark, text, createdAt: new Date().toISOString() }]);
    await __anno.hydrate(doc!, __anno.docPath!);
    const isStored = await __anno.persist();
    // Empties the page's own store before the project is asked, so the mark found below can only
    // come from the project.
    __anno.legacyWrite(doc, []);
    const { list } = await window.koviReader.project.loadAnnotations(__anno.docPath!);
    return [isStored, list.map(({ id }) => id)];
  });
  expect(kept).toEqual([true, ['a']]);
  await page.locator('#content mark[data-id="a"]').waitFor({ state: 'attached' });
});

it('reads a book of pictures from cover to cover, whatever holds them', async () => {
  const drawing = (content: string, head = '') =>
    `<svg xmlns="http://www.w3.org/2000/svg" ${head} viewBox="0 0 300 400">${content}</svg>`;
  const xlink = 'xmlns:xlink="http://www.w3.org/1999/xlink"';
  const xhtml = (body: string) => `<html xmlns="http://www.w3.org/1999/xhtml"><body>${body}</body></html>`;
  // The order of the keys is the order of the spine and thus of the pages. The documents name
  // their picture as i/4%20a.png, while the archive holds it with a plain space, so the address
  // has to be decoded before it is looked up.
  const pages: Readonly<Record<string, readonly [type: string, content: string | Buffer]>> = {
    '封面.png': ['image/png', makePng(300, 400)],
    'drawn.svg': ['image/svg+xml', drawing('<path d="M0 0H300V400z"/>')],
    'framed.svg': [
      'image/svg+xml',
      drawing('<image xlink:href="i/4%20a.png" width="300" height="400"/>', xlink),
    ],
    'shown.xhtml': ['application/xhtml+xml', xhtml('<div><img src="i/4%20a.png" alt=""/></div>')],
    'within.xhtml': [
      'application/xhtml+xml',
      xhtml('<svg viewBox="0 0 3 4"><circle r="2" onload="alert()"/></svg>'),
    ],
  };
  const names = Object.keys(pages);
  const items = names.map((name, at) => `<item id="p${at}" href="${name}" media-type="${pages[name]![0]}"/>`);
  const spine = names.map((_, at) => `<itemref idref="p${at}"/>`);
  writeFileSync(
    path.join(folder, 'pictures.epub'),
    zip({
      'META-INF/container.xml': '<container><rootfile full-path="book.opf"/></container>',
      'book.opf': `<package><manifest>${items.join('')}</manifest><spine>${spine.join('')}</spine></package>`,
      'i/4 a.png': makePng(600, 800, 2),
      ...Object.fromEntries(names.map((name) => [name, pages[name]![1]])),
    }),
  );
  const page = await app.open(path.join(folder, 'pictures.epub'));
  const shown = () =>
    page.evaluate(() => {
      const [picture, ...others] = document.querySelectorAll<HTMLImageElement>('.on .fig-image');
      const { top, height } = picture!.getBoundingClientRect();
      // A picture that failed to load is complete as well; only a natural width above 0 shows that
      // it was decoded.
      const isSeen = top >= 0 && height > 300 && picture!.complete && picture!.naturalWidth > 0;
      return [__reader.page, isSeen, others.length];
    });
  // Runs from 0 to 4, one page for each of the five documents, with exactly one picture on it. The
  // last key press finds no further page, which the check after the loop confirms.
  for (const at of names.keys()) {
    await expect.poll(shown).toEqual([at, true, 0]);
    await page.keyboard.press('PageDown');
  }
  expect(await page.evaluate(() => __reader.nextPage())).toBe(false);
});
