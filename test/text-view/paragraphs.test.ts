/** How texts are set for reading, in the real application: by the paragraphs that their files have. */
import { mkdtempSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import path from 'node:path';
import type { Page } from 'playwright-core';
import { afterAll, beforeAll, expect, it } from 'vitest';
import { epubOf } from '../books/epub.ts';
import { removeFolder, shareApp } from '../harness.ts';
import { type ShellWindow, settled } from '../shell/window.ts';

const running = shareApp();
let folder: string;
beforeAll(() => {
  // A fresh folder for each run, so files of the same names cannot meet.
  folder = mkdtempSync(path.join(tmpdir(), 'kovi-paragraphs-'));
});
afterAll(() => removeFolder(folder));

/**
 * Opens the lines as a file set for reading. The first row must be there before the preset is
 * switched, and the page settled before its rows are measured.
 */
async function read(name: string, lines: readonly string[], width = 1280): Promise<Page> {
  const file = path.join(folder, name);
  writeFileSync(file, lines.join('\n'));
  const page = await running.open(file);
  await page.setViewportSize({ width, height: 800 });
  await page.locator('#text-view .line').first().waitFor();
  await page.evaluate(() => (window as unknown as ShellWindow).__switchPreset('read'));
  await settled(page);
  return page;
}

/** Of each row with text: where its letters begin, in em from the others; its display lines, with the characters of each. */
const rowsOf = (page: Page) =>
  page.evaluate(() => {
    // Blank rows are left out, so indexes into the result count only rows with text.
    const bodies = [...document.querySelectorAll<HTMLElement>('#text-view .line:not(.blank) .line-body')];
    const em = Number.parseFloat(getComputedStyle(bodies[0]!).fontSize);
    const view = document.querySelector('#text-view')!.getBoundingClientRect();
    const rows = bodies.map((body) => {
      const range = document.createRange();
      const lines = new Map<number, number>();
      const text = document.createTreeWalker(body, NodeFilter.SHOW_TEXT);
      let left = 0;
      while (text.nextNode()) {
        for (const [at, letter] of [...text.currentNode.textContent!].entries()) {
          range.setStart(text.currentNode, at);
          range.setEnd(text.currentNode, at + 1);
          const box = range.getBoundingClientRect();
          // The first character that is not white space sets the left edge; 0 means not found yet.
          // Trimming also removes the wide space U+3000, so typed indents count as indents.
          if (!left && letter.trim()) left = box.left;
          // Characters whose boxes end at the same rounded height form one display line. A map
          // keeps the order of insertion, so the counts follow the order of the text.
          lines.set(Math.round(box.bottom), (lines.get(Math.round(box.bottom)) ?? 0) + 1);
        }
      }
      return { left, lines: [...lines.values()], top: body.getBoundingClientRect().top };
    });
    // The leftmost row is the measure for the others: at 19 pixels an em, a row starting 38
    // further right has an indent of 2. If all rows were indented alike, each would show 0.
    const flush = Math.min(...rows.map(({ left }) => left));
    return rows.map(({ left, ...row }) => ({
      ...row,
      indent: Math.round((left - flush) / em),
      beside: Math.round((flush - view.left) / em),
    }));
  });

/**
 * 35 characters four times over, 140 in all, without punctuation that could influence where lines
 * break.
 */
const PROSE = '雪是从傍晚开始下的落在瓦上便没了声息院子里已经白了一层灯下的人还没有睡'.repeat(4);

it.each([790, 1280])('leaves lines that were broken by hand as they are, at %i px', async (width) => {
  // Two wide spaces and 34 characters make 36, then come 36 and 20: a paragraph broken by hand at
  // 36 to a line.
  const paragraph = [`　　${PROSE.slice(0, 34)}`, PROSE.slice(34, 70), PROSE.slice(70, 90)];
  const page = await read(`broken ${width}.txt`, Array(30).fill(paragraph).flat(), width);
  // Nine rows are three whole paragraphs, whatever else is rendered.
  const rows = (await rowsOf(page)).slice(0, 9);
  expect(rows.map(({ indent }) => indent)).toEqual([2, 0, 0, 2, 0, 0, 2, 0, 0]);
  expect(rows.map(({ lines }) => lines)).toEqual(
    Array(3)
      .fill([[36], [36], [20]])
      .flat(),
  );
  // The index belongs to the shortened array, so rows[at] is the row above. A single distance
  // means that no gap was added between paragraphs.
  const steps = rows.slice(1).map(({ top }, at) => Math.round(top - rows[at]!.top));
  expect(new Set(steps).size).toBe(1);
  // 36 characters in the middle of the page.
  expect(rows[0]!.beside).toBe(Math.round((width - 11) / 19 / 2 - 18));
});

it('leaves titles flush in a text that indents its paragraphs, and no character alone on a last line', async () => {
  // Lengths one apart shift the paragraph's end place by place. At 37 to a line, the one with 72
  // would take 2 + 72 + 1 = 75 places and leave one character alone.
  const paragraphs = [71, 72, 73, 74, 75].map((length) => `　　${PROSE.slice(0, length)}。`);
  const page = await read('letter.txt', ['亲爱的朋友：', ...paragraphs]);
  const rows = await rowsOf(page);
  expect(rows.map(({ indent }) => indent)).toEqual([0, 2, 2, 2, 2, 2]);
  for (const { lines } of rows.slice(1)) expect(lines.at(-1)).toBeGreaterThan(2);
  // Kept to compare after the fog is turned on, which must not break the lines elsewhere.
  const broken = rows.map(({ lines }) => lines);
  await page.evaluate(() => (window as unknown as ShellWindow).__setOption('fog', 'on'));
  await settled(page);
  expect((await rowsOf(page)).map(({ lines }) => lines)).toEqual(broken);
});

it('indents a book that begins with a list of a thousand chapters', async () => {
  // Numbers from 1000 to 1999 keep the names equally long.
  const names = Array.from({ length: 1000 }, (_, n) => `第${n + 1000}章　山雨欲来`);
  const page = await read('chapters.txt', [...names, ...Array<string>(2000).fill(PROSE)]);
  // Polled, since the row measured below depends on the kind of breaks found for the whole file.
  await expect
    .poll(() => page.evaluate(() => document.querySelector<HTMLElement>('#text-view')!.dataset.breaks))
    .toBe('none');
  await page.evaluate(() => (window as unknown as ShellWindow).__textView.gotoLine(1500));
  await settled(page);
  const [first = 0, second] = (await rowsOf(page))[1]!.lines;
  // The text itself has no leading spaces, so the indent comes from the layout: the first display
  // line holds two characters fewer than the second.
  expect(second).toBe(first + 2);
});

/**
 * The same character ’ stands here twice, as the apostrophe of the name and as the closing
 * quotation mark. Hence the results hold two values, narrow then wide.
 */
const NAMED = '他叫 O’Brien，写下‘just’就走了。';

it.each([
  ['text.txt', '.line-body', NAMED],
  ['document.md', '#markdown-view p', NAMED],
  ['book.epub', '#content .on p', epubOf({ title: '', chapters: [{ title: '一', paragraphs: [NAMED] }] })],
])('leaves no hole in an English name within a Chinese paragraph: %s', async (name, paragraph, content) => {
  const file = path.join(folder, name);
  writeFileSync(file, content);
  const page = await running.open(file);
  if (name.endsWith('.md')) await page.locator('#view-mode-seg [data-mode="markdown"]').click();
  /** Whether the apostrophe and the quotation mark take the room of a Chinese character. */
  const areWide = (text = paragraph) =>
    page
      .locator(text)
      .first()
      .evaluate((element) => {
        const found: boolean[] = [];
        const texts = document.createTreeWalker(element, NodeFilter.SHOW_TEXT);
        const range = document.createRange();
        // Marked hits and fog may split the paragraph into several text nodes, so all of them are
        // searched.
        while (texts.nextNode()) {
          for (const { index } of texts.currentNode.textContent!.matchAll(/’/g)) {
            range.setStart(texts.currentNode, index);
            range.setEnd(texts.currentNode, index + 1);
            // A Chinese character is one em wide; 0.8 parts that from the narrow form.
            const em = Number.parseFloat(getComputedStyle(element).fontSize);
            found.push(range.getBoundingClientRect().width > 0.8 * em);
          }
        }
        // The text comes first, so the comparison also shows that nothing was lost or added.
        return [element.textContent, ...found];
      });
  await expect.poll(areWide).toEqual([NAMED, false, true]);
  if (name.endsWith('.md')) return;
  await page.keyboard.press('Control+f');
  // The hit begins at the apostrophe itself, which parts it from the letter before it.
  await page.locator('#text-search').fill('’Brien');
  await expect.poll(() => areWide('.hit-text')).toEqual([NAMED, false, true]);
  await page.locator('.hit-text').first().click();
  await expect.poll(areWide).toEqual([NAMED, false, true]);
  await page.evaluate(() => (window as unknown as ShellWindow).__setOption('fog', 'on'));
  // Without this wait the widths could be read before the fog has changed the paragraph.
  await page.locator(`${paragraph} .fog-veil`).first().waitFor();
  expect(await areWide()).toEqual([NAMED, false, true]);
});
