// Documents full of drawings, each of which takes its time: what a person reads there stays where it is.
import { writeFileSync } from 'node:fs';
import path from 'node:path';
import { afterAll, beforeAll, beforeEach, expect, it } from 'vitest';
import type { MarkdownPage } from './page.ts';
import { PICTURE } from './readme.ts';
import { type MarkdownSite, startMarkdownSite } from './site.ts';

declare const markdownPage: MarkdownPage;

const COUNT = 20;
/** Lines of the file. */
const SECTION = 6;
const MIDDLE = 10;

let site: MarkdownSite;
let file: string;
beforeAll(async () => {
  site = await startMarkdownSite();
  file = path.join(site.folder, 'drawings.md');
  const sections = Array.from({ length: COUNT }, (_, at) => {
    writeFileSync(path.join(site.folder, `${at}.svg`), PICTURE.replace('<svg', `<svg data-name="${at}"`));
    return `## ${at}\n\n![${at}](${at}.svg)\n\n${'渡口的船晚了。'.repeat(20)}\n\n`;
  });
  writeFileSync(file, sections.join(''));
});
afterAll(() => site?.close());
beforeEach(async () => {
  await site.page.evaluate(() => markdownPage.view.hide());
  await open(MIDDLE * SECTION);
});

/** No drawing comes until `letPass`. */
const open = (line: number) =>
  site.page.evaluate(
    async ([file, line]) => {
      markdownPage.tried.length = 0;
      markdownPage.holdsDrawings = true;
      await markdownPage.open(file, 10_000, line);
    },
    [file, line] as const,
  );
const letPass = () =>
  site.page.evaluate(() => {
    markdownPage.holdsDrawings = false;
  });

const count = (selector: string) => site.page.locator(`article ${selector}`).count();
/** How far the text behind a drawing stands below the top of the view. */
const textBehind = (at: number) =>
  site.page.evaluate((at) => {
    const text = document.querySelectorAll('article h2')[at + 1]!.previousElementSibling!;
    return text.getBoundingClientRect().top - markdownPage.view.host.getBoundingClientRect().top;
  }, at);

it('has room for each drawing before it comes, and loads those from the reader on first', async () => {
  const tried = () => site.page.evaluate(() => markdownPage.tried);
  await expect.poll(() => count('.md-coming')).toBe(COUNT);
  // A few at a time.
  const first = [0, 1, 2, 3].map((at) => String(MIDDLE + at));
  await expect.poll(async () => (await tried()).toSorted()).toEqual(first);
  const text = await textBehind(MIDDLE);
  await letPass();
  await expect.poll(() => count('img:not(.md-coming)')).toBe(COUNT);
  expect(Math.abs((await textBehind(MIDDLE)) - text)).toBeLessThan(2);
  expect((await tried()).indexOf('0')).toBeGreaterThan(COUNT - 5);
});

it.each([
  ['the middle of a drawing', 150],
  ['the end of the document', 100_000],
])('comes back to %s', async (_, by) => {
  const place = () => site.page.evaluate(() => markdownPage.view.host.scrollTop);
  await expect.poll(() => count('.md-coming')).toBe(COUNT);
  await site.page.evaluate((by) => markdownPage.view.host.scrollBy(0, by), by);
  const left = await place();
  const line = await site.page.evaluate(() => {
    const { currentLine } = markdownPage.view;
    markdownPage.view.hide();
    return currentLine;
  });
  await open(line);
  await expect.poll(() => count('.md-coming')).toBe(COUNT);
  expect(Math.abs((await place()) - left)).toBeLessThan(2);
});

it('keeps the drawings of a file that was saved elsewhere until the new ones are there', async () => {
  await letPass();
  await expect.poll(() => count('img:not(.md-coming)')).toBe(COUNT);
  const text = await textBehind(MIDDLE);
  await open(MIDDLE * SECTION);
  expect([await count('img:not(.md-coming)'), await textBehind(MIDDLE)]).toEqual([COUNT, text]);
  const old = await site.page.locator('article img').first().elementHandle();
  await letPass();
  await expect.poll(() => old!.evaluate((image) => image.isConnected)).toBe(false);
  expect([await count('img:not(.md-coming)'), await textBehind(MIDDLE)]).toEqual([COUNT, text]);
});
