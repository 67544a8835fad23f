// A file that is closed and opened again goes on where it was left.
import { writeFileSync } from 'node:fs';
import path from 'node:path';
import type { Page } from 'playwright-core';
import { expect, it } from 'vitest';
import type { ReaderView } from '../../src/renderer/book/reader-view.ts';
import { epubOf } from '../books/epub.ts';
import { novel as longTale } from '../books/novel.ts';
import { shareApp } from '../harness.ts';
import { readingFiles, readOn } from './reading-on.ts';
import { closeWindow, comesTo, openIn, type ShellWindow, settled } from './window.ts';

const app = shareApp();
const { folder, novel, notes } = readingFiles();

it.each<[name: string, file: string, prepare: (page: Page) => Promise<unknown>]>([
  [
    'under a filter',
    novel,
    (page) => page.evaluate(() => (window as unknown as ShellWindow).__textView.applyFilter('雪')),
  ],
  [
    'in the reading preset',
    novel,
    (page) => page.evaluate(() => void (window as unknown as ShellWindow).__switchPreset('read')),
  ],
  [
    'rendered as a document',
    notes,
    async (page) => {
      await page.locator('#view-mode-seg [data-mode="markdown"]').click();
      await page.locator('#markdown-view h2').first().waitFor();
    },
  ],
])('shows the line of the file that was read %s', async (_, file, prepare) => {
  const page = await app.open(file);
  await settled(page);
  await prepare(page);
  const line = await readOn(page, 20_000);
  await Promise.all([page.waitForEvent('close'), closeWindow(page)]);
  // A document is rendered after its text has shown.
  await comesTo(await app.open(file), line);
});

it('shows the page of a book that scrolls, also where it is opened again at once', async () => {
  const book = path.join(folder, '渡口.epub');
  writeFileSync(book, epubOf(longTale(60_000)));
  const page = await app.open(book);
  const reader = <Result>(run: (reader: ReaderView) => Result) =>
    page.evaluate(`(${run})(window.__reader)`) as Promise<Awaited<Result>>;
  const place = () => reader((reader) => reader.place());
  const left = { chapter: 1, paragraph: 2 };
  await page.locator('#reader:not(.opening) #content p').first().waitFor();
  await page.evaluate(() => (window as unknown as ShellWindow).__setOption('paging', 'off'));
  await reader((reader) => reader.reveal({ chapter: 1, paragraph: 2, offset: 0 }));
  await page.waitForTimeout(100);
  await page.evaluate(() => (window as unknown as ShellWindow).__lifecycle.closeFile());
  await openIn(page, book);
  await expect.poll(place).toMatchObject(left);
  // What the closed book still had to put away is put away by then.
  await page.waitForTimeout(700);
  expect(await place()).toMatchObject(left);
});
