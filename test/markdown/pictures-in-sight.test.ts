// Documents full of drawings, each of which takes its time: what a person reads there stays where it is.
import { writeFileSync } from 'node:fs';
import path from 'node:path';
import { afterAll, beforeAll, beforeEach, expect, it } from 'vitest';
import type { MarkdownPage } from './page.ts';
import { PICTURE } from './readme.ts';
import { type MarkdownSite, startMarkdownSite } from './site.ts';

/**
 * Exists only in the browser, where page.ts puts it on `globalThis`, so it can be used only inside
 * functions handed to `evaluate`.
 */
declare const markdownPage: MarkdownPage;

const COUNT = 20;
/** Lines of the file. */
const SECTION = 6;
const MIDDLE = 10;

/**
 * One site and one browser page serve all the tests here. Routes added by a test stay on that page
 * for those after it, and the route added last is asked first.
 */
let site: MarkdownSite;
let file: string;
beforeAll(async () => {
  site = await startMarkdownSite();
  file = path.join(site.folder, 'drawings.md');
  // Building the text also writes the pictures. The `data-name` put into each root tag is what
  // `tryDrawing` in page.ts records, so that a test can tell which drawings were begun, and in
  // what order.
  const sections = Array.from({ length: COUNT }, (_, at) => {
    writeFileSync(path.join(site.folder, `${at}.svg`), PICTURE.replace('<svg', `<svg data-name="${at}"`));
    return `## ${at}\n\n![${at}](${at}.svg)\n\n${'渡口的船晚了。'.repeat(20)}\n\n`;
  });
  writeFileSync(file, sections.join(''));
});
afterAll(() => site?.close());
// Every test starts from the same state: the document open at the middle heading, with its
// drawings held back.
beforeEach(async () => {
  await site.page.evaluate(() => markdownPage.view.hide());
  await open(MIDDLE * SECTION);
});

/** No drawing comes until `letPass`. */
const open = (line: number) =>
  site.page.evaluate(
    async ([file, line]) => {
      // Emptied in place, because `tryDrawing` pushes to this same array. The hold has to be set
      // before opening as well, or the first drawings could pass at once.
      markdownPage.tried.length = 0;
      markdownPage.holdsDrawings = true;
      await markdownPage.open(file, 10_000, line);
    },
    [file, line] as const,
  );
/**
 * Only flips the flag. Each waiting `tryDrawing` looks at it again after 5 ms, so the drawings
 * come some time after this returns and have to be polled for.
 */
const letPass = () =>
  site.page.evaluate(() => {
    markdownPage.holdsDrawings = false;
  });

/**
 * A drawing that is still to come has an `img` too, inside `.md-coming`, so counting every `img`
 * would count those as well.
 */
const COME = 'img:not(.md-coming *)';
const count = (selector: string) => site.page.locator(`article ${selector}`).count();
/** How far the text behind a drawing stands below the top of the view. */
const textBehind = (at: number) =>
  site.page.evaluate((at) => {
    // The element before the next heading is the text behind drawing `at`. The last section has no
    // next heading, so `at` must stay below COUNT - 1.
    const text = document.querySelectorAll('article h2')[at + 1]!.previousElementSibling!;
    return text.getBoundingClientRect().top - markdownPage.view.host.getBoundingClientRect().top;
  }, at);

it('has room for each drawing before it comes, and loads those from the reader on first', async () => {
  const tried = () => site.page.evaluate(() => markdownPage.tried);
  await expect.poll(() => count('.md-coming')).toBe(COUNT);
  // A few at a time.
  const first = [0, 1, 2, 3].map((at) => String(MIDDLE + at));
  // A name is recorded before the wait, so while drawings are held this shows those begun: 10 to
  // 13. They are sorted because their order among themselves does not matter.
  await expect.poll(async () => (await tried()).toSorted()).toEqual(first);
  const text = await textBehind(MIDDLE);
  await letPass();
  await expect.poll(() => count(COME)).toBe(COUNT);
  expect(Math.abs((await textBehind(MIDDLE)) - text)).toBeLessThan(2);
  // Of 20 places, those above 15 are the last four, so the drawing at the very start of the
  // document must be among the last to be tried. A missing name gives -1 and fails too.
  expect((await tried()).indexOf('0')).toBeGreaterThan(COUNT - 5);
});

it.each([
  ['the middle of a drawing', 150],
  ['the end of the document', 100_000],
])('comes back to %s', async (_, by) => {
  const place = () => site.page.evaluate(() => markdownPage.view.host.scrollTop);
  await expect.poll(() => count('.md-coming')).toBe(COUNT);
  await site.page.evaluate((by) => markdownPage.view.host.scrollBy(0, by), by);
  // Read back and not reckoned from `by`, since the browser stops at the end of the document:
  // 100,000 pixels go far past it.
  const left = await place();
  const line = await site.page.evaluate(() => {
    const { currentLine } = markdownPage.view;
    markdownPage.view.hide();
    return currentLine;
  });
  // The line is all that the test hands on to the second opening, yet the scroll position has to
  // return to within 2 pixels.
  await open(line);
  await expect.poll(() => count('.md-coming')).toBe(COUNT);
  expect(Math.abs((await place()) - left)).toBeLessThan(2);
});

it('says which drawing is to come, and leaves its room to the one that is refused', async () => {
  const { page, folder } = site;
  const drawing = PICTURE.replace('<svg', '<svg data-refused=""');
  writeFileSync(path.join(folder, 'refused.svg'), drawing);
  // Only the first match is replaced, which is the root tag; the background rectangle keeps its
  // 640 by 200. The name below has 80 characters, far more than fits into a picture of 24 by 24.
  const small = drawing.replace('width="640" height="200"', 'width="24" height="24"');
  writeFileSync(path.join(folder, 'small.svg'), small);
  const name = '一张名字很长的小图，'.repeat(8);
  writeFileSync(
    path.join(folder, 'refused.md'),
    `![渡口](refused.svg)\n\n${'灯一盏一盏亮起来。'.repeat(3)}![${name}](small.svg)船到了。\n\n结尾`,
  );
  const boxOf = (selector: string) => page.locator(`article ${selector}`).first().boundingBox();
  await page.evaluate((file) => markdownPage.open(file, 1000), path.join(folder, 'refused.md'));
  await page.getByRole('img', { name: '图片：渡口' }).waitFor();
  await page.getByRole('img', { name: `图片：${name}` }).waitFor();
  // Measured while the drawing is still held. The button that takes its place after the refusal
  // must have exactly the same box.
  const room = await boxOf('.md-coming > img');
  await letPass();
  await expect.poll(() => count('button:disabled')).toBe(2);
  expect(await boxOf('button')).toEqual(room);
  // A long message has all the room that it needs, and covers no text.
  const message = page.locator('article button').last();
  expect(await message.evaluate((button) => button.scrollHeight <= button.clientHeight)).toBe(true);
});

it('holds what is read below a picture that comes at the upper edge', async () => {
  const { page } = site;
  // `beforeEach` has opened the document already. It is hidden so that the opening below comes
  // after the route that holds the picture files back.
  await page.evaluate(() => markdownPage.view.hide());
  let answer = () => {};
  const isAnswered = new Promise<void>((resolve) => {
    answer = resolve;
  });
  await page.route('**/markdown-picture**', async (route) => {
    await isAnswered;
    await route.fallback();
  });
  await open(MIDDLE * SECTION);
  await page.keyboard.press('Shift');
  await page.evaluate((at) => {
    const { host } = markdownPage.view;
    // Brings the top of the button 8 pixels above the window's upper edge: one at 100 is scrolled
    // by 108 and ends at -8. What then grows there would push the text below it down.
    host.scrollTop += document.querySelectorAll('article button')[at]!.getBoundingClientRect().top + 8;
  }, MIDDLE);
  const text = await textBehind(MIDDLE);
  answer();
  // The drawings themselves are still held, so this step tests the change from a button to the
  // room kept for a drawing.
  await expect.poll(() => count('.md-coming')).toBe(COUNT);
  expect(Math.abs((await textBehind(MIDDLE)) - text)).toBeLessThan(2);
});

it('holds what is read before a picture in the same paragraph', async () => {
  const { page, folder } = site;
  writeFileSync(path.join(folder, 'narrow.svg'), PICTURE.replace('width="640"', 'width="100"'));
  const file = path.join(folder, 'paragraphs.md');
  writeFileSync(file, `${'渡口的船晚了。'.repeat(20)}![](narrow.svg)\n\n`.repeat(COUNT));
  // All in one call, so that the place is measured without a round trip to the test, during which
  // the picture might already come.
  const moved = await page.evaluate(async (file) => {
    await markdownPage.open(file, 10_000, 20);
    dispatchEvent(new Event('keydown'));
    const paragraph = document.querySelectorAll('article p')[10]!;
    const top = () => paragraph.getBoundingClientRect().top;
    const before = top();
    while (!paragraph.querySelector('img')) await new Promise(requestAnimationFrame);
    return Math.abs(top() - before);
  }, file);
  expect(moved).toBeLessThan(2);
});

it('leaves a reader where he has scrolled without a press, as a screen reader does', async () => {
  await expect.poll(() => count('.md-coming')).toBe(COUNT);
  const moved = await site.page.evaluate(async () => {
    const { host } = markdownPage.view;
    const frames = async () => {
      for (let frame = 0; frame < 3; frame++) await new Promise(requestAnimationFrame);
    };
    await frames();
    host.scrollBy(0, 500);
    const { scrollTop } = host;
    await frames();
    // Changes the height of the document after a scroll made by script, with no key or pointer
    // event before it. The position must stay the same to the pixel.
    document.querySelector('article')!.lastElementChild!.remove();
    await frames();
    return host.scrollTop - scrollTop;
  });
  expect(moved).toBe(0);
});

it('opens a picture from the web where the reader has asked for it', async () => {
  const { page, folder } = site;
  await page.route('**/remote-picture**', (route) =>
    route.fulfill({ contentType: 'image/svg+xml', body: PICTURE }),
  );
  const file = path.join(folder, 'remote.md');
  writeFileSync(file, `${'渡口的船晚了。\n\n'.repeat(40)}## 图\n\n![图](https://example.com/a.svg)\n\n结尾`);
  // The document ends before the heading can stand at the top.
  await page.evaluate((file) => markdownPage.open(file, 10_000, 80), file);
  await page.locator('article button').click();
  const top = async () => (await page.locator('article h2').boundingBox())!.y;
  const before = await top();
  // The click has only asked for the picture; its drawing is still held from `beforeEach`, so the
  // heading is measured before it can come.
  await letPass();
  await expect.poll(() => count(COME)).toBe(1);
  expect(Math.abs((await top()) - before)).toBeLessThan(2);
});

it('brings a picture from the web that takes longer than the file to grow', async () => {
  const { page, folder } = site;
  let asked = 0;
  let answer = () => {};
  const isAnswered = new Promise<void>((resolve) => {
    answer = resolve;
  });
  await page.route('**/remote-picture**', async (route) => {
    asked++;
    await isAnswered;
    return route.fulfill({ contentType: 'image/svg+xml', body: PICTURE });
  });
  const file = path.join(folder, 'growing.md');
  const text = '![图](https://example.com/a.svg) ![图](https://example.com/a.svg)\n\n';
  const grow = async (more: string) => {
    writeFileSync(file, text + more);
    await page.evaluate((file) => markdownPage.open(file, 10_000), file);
  };
  // Lets drawings pass for the whole test, since `grow` opens the file directly and does not set
  // the hold again as `open` does.
  await letPass();
  await grow('');
  await page.locator('article button').last().click();
  await grow('灯亮了。');
  await grow('灯亮了。船来了。');
  // Both pictures have the same address, but only the second was clicked. After two more openings
  // it must still be loading, while the first still waits to be asked for.
  expect(await page.locator('article button').allTextContents()).toEqual([
    '加载远程图片：图',
    '正在加载远程图片：图',
  ]);
  answer();
  await expect.poll(() => count(COME)).toBe(1);
  // One request in all: opening the grown file again must neither drop the running one nor send
  // another.
  expect([await page.locator('article button').allTextContents(), asked]).toEqual([['加载远程图片：图'], 1]);
});

it('keeps the drawings of a file that was saved elsewhere until the new ones are there', async () => {
  await letPass();
  await expect.poll(() => count(COME)).toBe(COUNT);
  const text = await textBehind(MIDDLE);
  await open(MIDDLE * SECTION);
  // `open` has set the hold again, so no new drawing can be there yet: the 20 counted are those of
  // the opening before.
  expect([await count(COME), await textBehind(MIDDLE)]).toEqual([COUNT, text]);
  const old = await site.page.locator('article img').first().elementHandle();
  await letPass();
  // The old element leaving the document shows that the new drawings have taken over; only then
  // does the last comparison mean anything.
  await expect.poll(() => old!.evaluate((image) => image.isConnected)).toBe(false);
  expect([await count(COME), await textBehind(MIDDLE)]).toEqual([COUNT, text]);
});
