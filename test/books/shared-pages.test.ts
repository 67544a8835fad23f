/** Documents whose chapters follow each other on the page, such as the clauses of a contract. */
import type { Page } from 'playwright-core';
import { beforeEach, expect, it } from 'vitest';
import { bookSite } from './site.ts';

const site = bookSite();
let page: Page;
beforeEach(async () => {
  page = await site.open();
  await page.evaluate(() => {
    const clause = (_: unknown, at: number) => ({
      title: `第${at + 1}条`,
      paragraphs: [`第${at + 1}条的约定。`, '双方应当遵守本条的约定。'.repeat(7)],
    });
    book.open({ title: '合同', chapters: Array.from({ length: 12 }, clause), chaptersSharePages: true });
  });
});

const chapter = () => page.evaluate(() => book.view.chapter + 1);
/** The numbers of the chapters whose headings are seen. */
const seenHeadings = () =>
  page.evaluate(() => {
    const area = book.view.viewport.getBoundingClientRect();
    const headings = [...document.querySelectorAll<HTMLElement>('#content h2')].filter((heading) => {
      const { left, right, top, bottom } = heading.getBoundingClientRect();
      return left >= area.left && right <= area.right && top >= area.top && bottom <= area.bottom;
    });
    return headings.map(({ dataset }) => Number(dataset.ch) + 1);
  });

const selected = () =>
  page.evaluate(() => {
    book.view.selectChapter();
    return String(document.getSelection()).split(/\n+/);
  });

it('have few pages, and every chapter is found, named and, once chosen, selected on its own', async () => {
  expect(await page.evaluate(() => book.view.pages)).toBe(4);
  const all = await selected();
  expect([all.length, all[0], all.at(-1)]).toEqual([36, '第1条', '双方应当遵守本条的约定。'.repeat(7)]);
  expect([await chapter(), await seenHeadings()]).toEqual([1, [1, 2, 3]]);
  await page.evaluate(() => book.view.gotoChapter(4));
  expect([await chapter(), await seenHeadings()]).toEqual([5, [4, 5, 6]]);
  await page.evaluate(() => book.view.setFontSize('small'));
  await page.evaluate(() => book.view.setFontSize('medium'));
  expect(await selected()).toEqual(['第5条', '第5条的约定。', '双方应当遵守本条的约定。'.repeat(7)]);
  await page.evaluate(() => book.view.nextPage());
  expect(await chapter()).toBe(7);
  await page.evaluate(() => book.view.prevPage());
  expect(await selected()).toEqual(all);
});

it('keep the chapter to which a reader was led through every look', async () => {
  await page.evaluate(() => book.view.gotoChapter(4));
  for (const options of [{ paging: 'off' }, { paging: 'on' }]) {
    for (const size of ['large', 'small', 'medium']) {
      await page.evaluate(
        ([options, size]) => {
          book.view.setOptions(options);
          book.view.setFontSize(size);
        },
        [options, size] as const,
      );
      expect([size, await seenHeadings()]).toEqual([size, expect.arrayContaining([5])]);
    }
  }
  expect(await chapter()).toBe(5);
});

it('are named in a scroll by the heading at the top, else by the last one that has begun', async () => {
  await page.evaluate(() => book.view.setOptions({ paging: 'off' }));
  await page.evaluate(() => book.view.gotoChapter(6));
  expect([await chapter(), (await seenHeadings())[0]]).toEqual([7, 7]);
  await page.evaluate(() => book.view.viewport.scrollBy(0, 90));
  expect(await chapter()).toBe(8);
  // The last ones never come to the top.
  for (const last of [11, 10]) {
    await page.evaluate((last) => book.view.gotoChapter(last), last);
    expect(await chapter()).toBe(last + 1);
  }
});
