/** Reading aloud in the real window, by the real engine: what is marked, shown and kept. */
import { writeFileSync } from 'node:fs';
import path from 'node:path';
import type { Page } from 'playwright-core';
import { expect, it } from 'vitest';
import type { ReaderView } from '../../src/renderer/book/reader-view.ts';
import { epubOf } from '../books/epub.ts';
import { novel } from '../books/novel.ts';
import type { ShellWindow } from '../shell/window.ts';
import { appWithVoice, barText, markedLine, press, pressAt, SOON, willSay } from './reader.ts';

/** Of the page: only functions handed to `evaluate` see it. */
declare const __reader: ReaderView;
declare const __narration: { readonly unit: { readonly index: number } };

/**
 * The hooks that install the tiny voice and remove its folder are registered by this call, so it
 * stays at the top level, outside the tests.
 */
const { open, textFile, userDataDir } = appWithVoice();

/**
 * The mark is a CSS highlight, which has no element of its own, so its place is measured from its
 * range. A sentence wrapped over several lines counts by its first rectangle, which must lie
 * wholly inside the view. Without a mark the answer is false.
 */
const isMarkInView = (page: Page) =>
  page.evaluate(() => {
    const [range] = CSS.highlights.get('narrating') ?? [];
    const [box] = (range as Range | undefined)?.getClientRects() ?? [];
    // A text file scrolls in `#text-view`, a book turns its pages in `#viewport`; one selector
    // serves the tests of both.
    const view = document.querySelector('.text-domain #text-view, #viewport')!.getBoundingClientRect();
    return (
      !!box &&
      box.top >= view.top &&
      box.bottom <= view.bottom &&
      box.left >= view.left &&
      box.right <= view.right
    );
  });

it('leaves a person where they look, and comes back when they ask for a sentence', async () => {
  const page = await open(textFile('long.txt', Array(500).fill('这一行要读一会儿。')));
  await press(page, '#btn-narrate');
  await expect.poll(() => markedLine(page), SOON).toBeGreaterThan(0);
  // The wheel acts on what lies under the pointer, so the pointer goes over the text first.
  await page.mouse.move(400, 300);
  await page.mouse.wheel(0, 4000);
  const top = () => page.evaluate(() => document.querySelector('#text-view')!.scrollTop);
  await expect.poll(top).toBeGreaterThan(3000);
  const heard = () => page.evaluate(() => __narration.unit.index);
  // Index 4 or more means that the sentence has changed several times since the start, and each
  // change was a chance to pull the view back.
  await expect.poll(heard, SOON).toBeGreaterThan(3);
  expect(await top()).toBeGreaterThan(3000);
  await press(page, '[data-act="next"]');
  // The next sentence is still among the first lines, so following it brings the view from beyond
  // 3000 px to near the top.
  await expect.poll(top, SOON).toBeLessThan(1000);
});

it('clears the fog over what it has read', async () => {
  const page = await open(
    textFile('fog.txt', ['第一句话。第二句话。', ...Array(20).fill('还有很多话要说。')]),
  );
  await page.evaluate(() => (window as unknown as ShellWindow).__setOption('fog', 'on'));
  const cleared = () =>
    page.evaluate(() => (window as unknown as ShellWindow).__textView.exportFog().length > 0);
  // Checked before reading starts, so that what is cleared later can be put down to the reading.
  expect(await cleared()).toBe(false);
  await press(page, '#btn-narrate');
  await expect.poll(cleared, SOON).toBe(true);
});

it('keeps the place of the sentence that was heard', async () => {
  const file = textFile('kept.txt', Array(20).fill('这一行要读一秒多才完。'));
  const page = await open(file);
  const stored = () =>
    page.evaluate(async (file) => (await window.koviReader.voices.getPosition(file))?.line, file);
  /** Answers with the line. */
  const begins = async () => {
    // Waits for any marked line, so no mark may be left from an earlier reading, or its line would
    // be the answer.
    await press(page, '#btn-narrate');
    const line = await page.waitForFunction(
      () => document.querySelector<HTMLElement>('.line.narrating')?.dataset.line,
    );
    return Number(await line.jsonValue());
  };
  const show = (path: string) =>
    page.evaluate(async (path) => void (await (window as unknown as ShellWindow).__openByPath(path)), path);

  expect(await begins()).toBe(1);
  await pressAt(page, /^3: /, '[data-act="stop"]');
  expect(await markedLine(page)).toBe(0);
  // Polled, as the click returns without waiting for the place to be stored.
  await expect.poll(stored).toBe(2);
  expect(await begins()).toBe(3);

  // Another file ends it, and keeps its place too.
  const other = textFile('other.txt', ['别的。']);
  await page.evaluate(async (other) => {
    while (!document.querySelector('.line.narrating[data-line="4"]')) {
      await new Promise(requestAnimationFrame);
    }
    await (window as unknown as ShellWindow).__openByPath(other);
  }, other);
  expect(await page.isHidden('#narration-bar')).toBe(true);
  await show(file);
  await expect.poll(stored).toBe(3);
  expect(await begins()).toBe(4);

  // While it is read there is nothing to clear.
  await press(page, '#btn-settings');
  await press(page, '[data-cat="narration"]');
  await page.click('.lvl2-item:nth-of-type(2)');
  await expect.poll(() => page.textContent('#np-pos-state')).toContain('先停止朗读');
  await press(page, '[data-act="stop"]');
  await page.click('.lvl2-item:nth-of-type(2)');
  // `:enabled` makes the click wait until the button can be used, which follows from the stop
  // before.
  await page.click('#np-pos-clear:enabled');
  await expect.poll(() => page.textContent('#np-pos-state')).toContain('还没有续读位置');
  expect(await begins()).toBe(1);
});

it('follows the sentence down a paragraph taller than the window, and begins where a sentence is pressed', async () => {
  // All 400 sentences are joined into one line of the file, so line numbers can't tell them apart,
  // but their own numbers can: "第0句" is not found in "第10句", as 第 stands right before the number.
  const sentences = Array.from({ length: 400 }, (_, n) => `这是第${n}句，写得不长也不短。`);
  const page = await open(textFile('tall.txt', [sentences.join(''), '完。']));
  await page.evaluate(() => {
    (window as unknown as ShellWindow).__switchPreset('read');
  });
  const begins = willSay(page, '第0句');
  await press(page, '#btn-narrate');
  await begins;
  expect(await isMarkInView(page)).toBe(true);
  // Far down, in the same line of the file.
  await page.evaluate(() => (window as unknown as ShellWindow).__textView.scrollBy(1500));
  // The sentence is looked up by its point on the screen, so the scrolled text gets time to
  // settle; otherwise the click could meet another sentence.
  await page.waitForTimeout(200);
  const pressed = await page.evaluate(() => {
    const { left, top, width, height } = document.querySelector('#text-view')!.getBoundingClientRect();
    // Near the lower edge, so that the sentences after the pressed one soon need the view to move.
    const [x, y] = [left + width / 2, top + height * 0.9];
    const { offsetNode, offset } = document.caretPositionFromPoint(x, y)!;
    // The sentence runs from behind the last 。 before the caret to the next 。 after it. In
    // "甲。乙丙。丁。" with offset 3 the marks found are at 1 and 4, and the slice from 2 to 5 is "乙丙。".
    // In the first sentence no mark is found before it, and -1 + 1 starts the slice at 0.
    const text = offsetNode.textContent!;
    return {
      x,
      y,
      sentence: text.slice(text.lastIndexOf('。', offset - 1) + 1, text.indexOf('。', offset) + 1),
    };
  });
  const goesOn = willSay(page, pressed.sentence);
  await page.mouse.click(pressed.x, pressed.y);
  await goesOn;
  await expect.poll(() => isMarkInView(page)).toBe(true);
  const next = await barText(page);
  await expect.poll(() => barText(page), SOON).not.toBe(next);
  // Not polled: once the bar shows the next sentence, its mark must already be in view.
  expect(await isMarkInView(page)).toBe(true);
});

it('begins where a paragraph of a rendered document is pressed', async () => {
  // The line break at the end of each text and the one `textFile` puts between them make a blank
  // line, which Markdown needs to begin a new paragraph.
  const paragraphs = Array.from({ length: 40 }, (_, n) => `第${n}段要读上一会儿，够人看清它。\n`);
  const page = await open(textFile('document.md', paragraphs));
  await page.locator('.line').first().waitFor();
  await page.keyboard.press('Control+m');
  const pressed = page.locator('#markdown-view p', { hasText: '第9段' });
  await pressed.waitFor();
  const begins = willSay(page, '第0段');
  await press(page, '#btn-narrate');
  await begins;
  const goesOn = willSay(page, '第9段');
  await pressed.click();
  await goesOn;
});

it('goes on while the same file is read anew, and ends with it', async () => {
  const file = textFile(
    'log.txt',
    Array.from({ length: 30 }, () => '一行记录没有停顿'),
  );
  const page = await open(file);
  await press(page, '#btn-narrate');
  await expect.poll(() => markedLine(page), SOON).toBeGreaterThan(0);
  // The text stays the same, so the reading has something to go on with after the refresh.
  await page.evaluate(() => (window as unknown as ShellWindow).__fileChange.refresh());
  await expect.poll(() => barText(page), SOON).toContain('一行记录');
  expect(await page.isVisible('#narration-bar')).toBe(true);
  await page.evaluate(() => (window as unknown as ShellWindow).__lifecycle.closeFile());
  // Checked at once, without polling: when `closeFile` is done, the bar must be gone.
  expect(await page.isHidden('#narration-bar')).toBe(true);
});

it('turns the pages of a book', async () => {
  const file = path.join(userDataDir, 'novel.epub');
  writeFileSync(file, epubOf(novel(20_000)));
  const page = await open(file);
  await page.locator('#content .on p').first().waitFor({ state: 'attached' });
  await press(page, '#btn-narrate');
  await expect.poll(() => isMarkInView(page), SOON).toBe(true);
  // The last line of the page: its sentence goes on overleaf, or the next one begins there.
  const { x, y } = await page.evaluate(() => {
    const page = document.querySelector('#viewport')!.getBoundingClientRect();
    // A range over a paragraph's contents gives rectangles for its lines, where the paragraph
    // itself would give one for each column it is laid out in.
    const lines = [...document.querySelectorAll('#content p')].flatMap((p) => {
      const text = document.createRange();
      text.selectNodeContents(p);
      return [...text.getClientRects()];
    });
    // Other pages lie to the left or right of the viewport, so the sides alone decide what is on
    // this page. The rectangles come in document order, and the last one left is the lowest line.
    const last = lines.filter(({ right, left }) => left >= page.left && right <= page.right).at(-1)!;
    return { x: last.left + last.width / 2, y: last.top + last.height / 2 };
  });
  await page.mouse.click(x, y);
  // Pages count from 0, so 1 is the second.
  await expect.poll(() => page.evaluate(() => __reader.page), SOON).toBe(1);
  await expect.poll(() => isMarkInView(page), SOON).toBe(true);
  await press(page, '[data-act="stop"]');
  const stored = () => page.evaluate((file) => window.koviReader.voices.getPosition(file), file);
  // A book's place is an anchor in a chapter instead of a line number; the other fields are left
  // open here.
  await expect.poll(stored).toMatchObject({ domain: 'doc', anchor: { chapter: 0 } });
});

it('leaves a page of a book that was turned by hand, in a window with room for two', async () => {
  const file = path.join(userDataDir, 'wide.epub');
  writeFileSync(file, epubOf(novel(9000)));
  const page = await open(file);
  await page.setViewportSize({ width: 2560, height: 700 });
  await page.locator('#content .on p').first().waitFor({ state: 'attached' });
  await page.evaluate(() => void (window as unknown as ShellWindow).__setOption('columns', 'one'));
  await press(page, '#btn-narrate');
  await expect.poll(() => isMarkInView(page), SOON).toBe(true);
  await page.keyboard.press('PageDown');
  const shown = () => page.evaluate(() => __reader.page);
  await expect.poll(shown).toBe(1);
  const sentence = await barText(page);
  // One change of sentence is enough to show that the reading went on without turning the page
  // back.
  await expect.poll(() => barText(page), SOON).not.toBe(sentence);
  expect(await shown()).toBe(1);
  await press(page, '[data-act="next"]');
  // The next sentence still stands on the first page, so asking for it leads back from page 1 to
  // 0.
  await expect.poll(shown, SOON).toBe(0);
});
