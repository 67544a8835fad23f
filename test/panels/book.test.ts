/*
 * Tests the reading bar, the contents list and the side panel in a browser page that has the
 * application's markup but no real book. The markup is started once and opened again before each
 * test. A test plays the reader through the global `panels`: `open` puts a book in the store,
 * `move` changes where the reader is and tells the panels, `change` writes to the store directly.
 * What the panels ask of the book comes back through `calls`; everything else is read off the
 * page's elements or the store's state.
 */
import path from 'node:path';
import type { Page } from 'playwright-core';
import { afterAll, beforeAll, beforeEach, expect, it } from 'vitest';
import { type Markup, startMarkup } from '../markup.ts';
import type * as PanelsPage from './page.ts';

/**
 * Just the type is known on this side. The module itself runs in the browser under the name given
 * to `startMarkup`, so `panels` can be used solely inside `page.evaluate`.
 */
declare const panels: typeof PanelsPage;

let markup: Markup;
let page: Page;
beforeAll(async () => {
  markup = await startMarkup(path.join(import.meta.dirname, 'page.ts'), 'panels');
});
afterAll(() => markup?.close());
beforeEach(async () => {
  page = await markup.open();
});

const chips = () => page.locator('#read-bar button:not(:empty)').allTextContents();
/**
 * Reading empties the list in the same step, so a second call returns just what was recorded since
 * the first.
 */
const calls = () => page.evaluate(() => panels.calls.splice(0));

it('tells a reader of a book where they are, and takes them to a page', async () => {
  await page.evaluate(() => panels.open('雪.epub', 'epub'));
  expect(await chips()).toEqual([
    ...['第二章　雪夜', '流动翻页', '分栏自动', '迷雾关', '样式', '字号中'],
    '3 / 12',
  ]);
  await page.evaluate(() => panels.move({ page: 4 }));
  expect((await chips()).at(-1)).toBe('4 / 12');
  await page.locator('#pager').click();
  await page.keyboard.type('0');
  // There is no page 0: this Enter must neither reach the book nor close the popup, since the 9 is
  // typed into it next.
  await page.keyboard.press('Enter');
  await page.keyboard.type('9');
  await page.keyboard.press('Enter');
  expect([await calls(), await page.locator('#rb-pop').isVisible()]).toEqual([['page 9'], false]);
});

it('keeps asking when the window refuses a choice, with the reason and the old value', async () => {
  await page.evaluate(() => {
    panels.open('雪.epub', 'epub');
    panels.move({ refusal: '当前宽度放不下双栏' });
  });
  await page.locator('[data-chip="columns"]').click();
  // A locator looks its element up at each use, so the same one still works after the popup is
  // drawn again.
  const twoColumns = page.locator('#rb-pop [value="two"]');
  await twoColumns.click();
  expect(await page.locator('.rb-refused').textContent()).toBe('⊘ 当前宽度放不下双栏');
  expect(await page.locator('#rb-pop [aria-pressed="true"]').textContent()).toBe('自动');
  // The book is still being laid out.
  await page.evaluate(() => panels.move({ pages: 13 }));
  await page.evaluate(() => panels.move({ refusal: '' }));
  await twoColumns.click();
  expect(await page.locator('#rb-pop').isVisible()).toBe(false);
  expect((await chips())[2]).toBe('分栏双栏');
});

it('draws nothing anew while a reader scrolls within a page, and steps aside for a comparison', async () => {
  await page.evaluate(() => panels.open('雪.epub', 'epub'));
  const changes = await page.evaluate(async () => {
    let count = 0;
    const observer = new MutationObserver((records) => {
      count += records.length;
    });
    observer.observe(document.body, {
      subtree: true,
      childList: true,
      characterData: true,
      attributes: true,
    });
    // `move({})` changes no value but still calls every listener, as a scroll within one page
    // would.
    for (let i = 0; i < 50; i++) panels.move({});
    // An observer gets its records after the running code has ended. Without this pause `count`
    // would be returned as 0 whatever had been drawn.
    await new Promise((resolve) => setTimeout(resolve));
    return count;
  });
  expect(changes).toBe(0);
  await page.evaluate(() => panels.change({ over: { title: '对比', keys: [], close() {} } }));
  expect(await chips()).toEqual([]);
});

it('lists the contents, goes where a row leads and marks where the reader is', async () => {
  await page.evaluate(() => {
    panels.open('雪.epub', 'epub');
    panels.sidePanel.setSidePanel(true, { tab: 'toc' });
  });
  expect(await page.locator('#toc-empty').isVisible()).toBe(true);
  await page.evaluate(() => {
    // The rows are made inside the page because they carry functions, which `evaluate` can't pass
    // across.
    const notes = panels.list('annotations', ['他没有回答']);
    panels.change({ contents: [...panels.list('chapters', ['第一章', ' 一', ' 二']), ...notes] });
  });
  const current = () => page.locator('[aria-current]').allTextContents();
  // The reader starts at row 1, counted from 0 over the whole contents, which is ' 一'. Its leading
  // blank became level 2 and is gone from the label.
  expect(await current()).toEqual(['一']);
  await page.evaluate(() => panels.move({ row: 2 }));
  expect(await current()).toEqual(['二']);
  await page.locator('#toc-annotations button').click();
  expect(await calls()).toEqual(['go 他没有回答']);
  expect(await page.locator('#toc-empty').isVisible()).toBe(false);
});

it('keeps the notes of a long book in sight while a reader goes from one to the next', async () => {
  await page.addStyleTag({
    content: '.side-body { height: 300px; overflow: auto } .toc-item { display: block }',
  });
  const chapters = Array.from({ length: 100 }, (_, index) => `第 ${index + 1} 章`);
  // The function runs in the browser and sees no variables of the test, so the labels are handed
  // over as its argument.
  await page.evaluate((chapters) => {
    panels.open('雪.epub', 'epub');
    panels.sidePanel.setSidePanel(true, { tab: 'toc' });
    panels.change({
      contents: [...panels.list('chapters', chapters), ...panels.list('annotations', ['甲', '乙'])],
    });
  }, chapters);
  const isInSight = (text: string) =>
    page.getByText(text, { exact: true }).evaluate((row) => {
      const { top, bottom } = row.closest('.side-body')!.getBoundingClientRect();
      const box = row.getBoundingClientRect();
      // A row counts as in sight when any part of it overlaps the scrolling box, even if it is cut
      // at an edge.
      return box.bottom > top && box.top < bottom;
    });
  expect(await isInSight('甲')).toBe(false);
  await page.getByText('批注', { exact: true }).click();
  await page.getByText('甲', { exact: true }).click();
  await page.evaluate(() => panels.move({ row: 49 }));
  // Row 49 is chapter 50. The mark moves there, but the list must not scroll after it while the
  // reader is busy with the notes.
  expect([await isInSight('乙'), await isInSight('第 50 章')]).toEqual([true, false]);
  await page.evaluate(() => panels.sidePanel.setSidePanel(false));
  await page.evaluate(() => panels.sidePanel.setSidePanel(true, { tab: 'toc' }));
  // Opening the panel again is what brings the current chapter into view.
  expect(await isInSight('第 50 章')).toBe(true);
});

it('opens the contents of a PDF file where they were left, once the outline is there', async () => {
  const shown = () => page.evaluate(() => panels.state.side);
  await page.evaluate(() => {
    panels.open('图.pdf', 'pdf');
    panels.change({ contents: panels.list('outline', ['Intro']) });
    panels.sidePanel.setSidePanel(true, { tab: 'toc' });
    // The outline goes before the file does. That must not count as the reader closing the
    // contents, nor must closing the panel beside the other book.
    panels.change({ contents: [] });
    panels.open('雪.epub', 'epub');
    panels.sidePanel.setSidePanel(false);
    panels.open('图.pdf', 'pdf');
  });
  expect(await shown()).toMatchObject({ open: false });
  await page.evaluate(() => panels.change({ contents: panels.list('outline', ['Intro']) }));
  expect(await shown()).toEqual({ open: true, tab: 'toc' });
  // A tab that the next file lacks gives way.
  await page.evaluate(() => panels.open('图.png', 'image'));
  expect(await shown()).toEqual({ open: true, tab: 'style' });
  await page.locator('#opt-body').getByText('＋').click();
  expect(await page.locator('#opt-body [data-group="zoom"]').textContent()).toContain('125%');
});
