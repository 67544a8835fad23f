/** Reading aloud in the real window, by the real engine: what is heard, marked and kept. */
import { mkdtempSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import path from 'node:path';
import type { Page } from 'playwright-core';
import { afterAll, beforeAll, expect, it } from 'vitest';
import { registerInstalled } from '../../src/main/voice/voice-store.ts';
import type { ReaderView } from '../../src/renderer/book/reader-view.ts';
import { epubOf } from '../books/epub.ts';
import { novel } from '../books/novel.ts';
import { removeFolder, shareApp } from '../harness.ts';
import type { ShellWindow } from '../shell/window.ts';
import { listen, whatWasHeard } from './recorder.ts';
import { makeTinyVoice, TINY_PACKAGE } from './tiny-voice.ts';

/** Of the page: only functions handed to `evaluate` see it. */
declare const __reader: ReaderView;
declare const __narration: {
  readonly unit: { readonly index: number };
  readonly audio: { readonly context: AudioContext };
};

const userDataDir = mkdtempSync(path.join(tmpdir(), 'kovi-voice-'));
beforeAll(async () => {
  makeTinyVoice(path.join(userDataDir, 'voices/tiny'));
  await registerInstalled(path.join(userDataDir, 'voices'), TINY_PACKAGE, new Date());
});
const app = shareApp({ userDataDir });
afterAll(() => removeFolder(userDataDir));

function textFile(name: string, lines: readonly string[]): string {
  const file = path.join(userDataDir, name);
  writeFileSync(file, lines.join('\n'));
  return file;
}

const press = (page: Page, selector: string) =>
  page.evaluate((selector) => document.querySelector<HTMLElement>(selector)!.click(), selector);
const markedLine = (page: Page) =>
  page.evaluate(() => Number(document.querySelector<HTMLElement>('.line.narrating')?.dataset.line ?? 0));
const SOON = { interval: 20, timeout: 15_000 };
const barText = (page: Page) => page.textContent('#narration-current');

const isMarkInView = (page: Page) =>
  page.evaluate(() => {
    const [range] = CSS.highlights.get('narrating') ?? [];
    const [box] = (range as Range | undefined)?.getClientRects() ?? [];
    const view = document.querySelector('.text-domain #text-view, #viewport')!.getBoundingClientRect();
    return (
      !!box &&
      box.top >= view.top &&
      box.bottom <= view.bottom &&
      box.left >= view.left &&
      box.right <= view.right
    );
  });

it('lets every sentence be heard whole, and marks the one that is', async () => {
  // In 0.1 s: no two neighbours are equally long.
  const lengths = Array.from({ length: 30 }, (_, n) => 2 + ((n * 3) % 5));
  const page = await app.open(
    textFile(
      'thirty.txt',
      lengths.map((length) => `${'字'.repeat(length)}。`),
    ),
  );
  await listen(page, { first: 800, others: 100 });
  await press(page, '#btn-narrate');
  await expect.poll(() => barText(page), { timeout: 40_000 }).toBe('已读完');

  await page.waitForTimeout(600);
  const { sounds, marked } = await whatWasHeard(page);
  expect(sounds.map(({ length }) => Math.round(length * 10))).toEqual(lengths);
  for (const [index, { length }] of sounds.entries()) expect(length).toBeCloseTo(lengths[index]! / 10, 1);
  const lines = marked.filter(({ line }) => line > 0);
  expect(lines.map(({ line }) => line)).toEqual(lengths.map((_, index) => index + 1));
  const late = lines.map(({ at }, index) => Math.abs(at - sounds[index]!.start));
  expect(Math.max(...late)).toBeLessThan(0.3);
});

it('frees the loudspeaker while it is paused, goes on within the word, and lets one window speak at a time', async () => {
  const other = await app.open(textFile('other window.txt', ['别的窗口也想说话。'.repeat(9)]));
  const page = await app.open(textFile('paused.txt', [`${'字'.repeat(80)}。`]));
  await listen(page, { first: 0, others: 0 });
  await press(page, '#btn-narrate');
  await expect.poll(() => markedLine(page), SOON).toBe(1);
  await press(other, '#btn-narrate');
  const device = () => page.evaluate(() => __narration.audio.context.state);
  await expect.poll(device, SOON).toBe('suspended');
  expect(await page.getAttribute('[data-act="play"]', 'aria-label')).toBe('播放');

  await press(page, '[data-act="play"]');
  await expect.poll(() => other.getAttribute('[data-act="play"]', 'aria-label')).toBe('播放');
  await press(other, '[data-act="stop"]');
  await expect.poll(() => barText(page), SOON).toBe('已读完');
  await page.waitForTimeout(600);
  const { sounds } = await whatWasHeard(page);
  expect(sounds.reduce((sum, { length }) => sum + length, 0)).toBeCloseTo(8, 1);
});

it('leaves a person where they look, and comes back when they ask for a sentence', async () => {
  const page = await app.open(textFile('long.txt', Array(500).fill('这一行要读一会儿。')));
  await press(page, '#btn-narrate');
  await expect.poll(() => markedLine(page), SOON).toBe(1);
  await page.mouse.move(400, 300);
  await page.mouse.wheel(0, 4000);
  const top = () => page.evaluate(() => document.querySelector('#text-view')!.scrollTop);
  await expect.poll(top).toBeGreaterThan(3000);
  const heard = () => page.evaluate(() => __narration.unit.index);
  await expect.poll(heard, SOON).toBeGreaterThan(3);
  expect(await top()).toBeGreaterThan(3000);
  await press(page, '[data-act="next"]');
  await expect.poll(top, SOON).toBeLessThan(1000);
});

it('clears the fog over what it has read', async () => {
  const page = await app.open(
    textFile('fog.txt', ['第一句话。第二句话。', ...Array(20).fill('还有很多话要说。')]),
  );
  await page.evaluate(() => (window as unknown as ShellWindow).__setOption('fog', 'on'));
  const cleared = () =>
    page.evaluate(() => (window as unknown as ShellWindow).__textView.exportFog().length > 0);
  expect(await cleared()).toBe(false);
  await press(page, '#btn-narrate');
  await expect.poll(cleared, SOON).toBe(true);
});

it('keeps the place of the sentence that was heard', async () => {
  const file = textFile('kept.txt', Array(20).fill('这一行要读一秒多才完。'));
  const page = await app.open(file);
  const stored = () =>
    page.evaluate(async (file) => (await window.koviReader.voices.getPosition(file))?.line, file);
  const begins = async () => {
    await press(page, '#btn-narrate');
    await expect.poll(() => markedLine(page), SOON).toBeGreaterThan(0);
    return markedLine(page);
  };
  const open = (path: string) =>
    page.evaluate(async (path) => void (await (window as unknown as ShellWindow).__openByPath(path)), path);

  expect(await begins()).toBe(1);
  await expect.poll(() => markedLine(page), SOON).toBe(3);
  await press(page, '[data-act="stop"]');
  expect(await markedLine(page)).toBe(0);
  await expect.poll(stored).toBe(2);
  expect(await begins()).toBe(3);

  // Another file ends it, and keeps its place too.
  await expect.poll(() => markedLine(page), SOON).toBe(4);
  await open(textFile('other.txt', ['别的。']));
  expect(await page.isHidden('#narration-bar')).toBe(true);
  await open(file);
  await expect.poll(stored).toBe(3);
  expect(await begins()).toBe(4);

  // While it is read there is nothing to clear.
  await press(page, '#btn-settings');
  await press(page, '[data-cat="narration"]');
  await page.click('.lvl2-item:nth-of-type(2)');
  await expect.poll(() => page.textContent('#np-pos-state')).toContain('先停止朗读');
  await press(page, '[data-act="stop"]');
  await page.click('.lvl2-item:nth-of-type(2)');
  await page.click('#np-pos-clear:enabled');
  await expect.poll(() => page.textContent('#np-pos-state')).toContain('还没有续读位置');
  expect(await begins()).toBe(1);
});

it('follows the sentence down a paragraph taller than the window, and begins where a sentence is pressed', async () => {
  const sentences = Array.from({ length: 400 }, (_, n) => `这是第${n}句，写得不长也不短。`);
  const page = await app.open(textFile('tall.txt', [sentences.join(''), '完。']));
  await page.evaluate(() => {
    (window as unknown as ShellWindow).__switchPreset('read');
  });
  await press(page, '#btn-narrate');
  await expect.poll(() => barText(page), SOON).toContain('第0句');
  expect(await isMarkInView(page)).toBe(true);
  // Far down, in the same line of the file.
  await page.evaluate(() => (window as unknown as ShellWindow).__textView.scrollBy(1500));
  await page.waitForTimeout(200);
  const pressed = await page.evaluate(() => {
    const { left, top, width, height } = document.querySelector('#text-view')!.getBoundingClientRect();
    const [x, y] = [left + width / 2, top + height * 0.9];
    const { offsetNode, offset } = document.caretPositionFromPoint(x, y)!;
    const text = offsetNode.textContent!;
    return {
      x,
      y,
      sentence: text.slice(text.lastIndexOf('。', offset - 1) + 1, text.indexOf('。', offset) + 1),
    };
  });
  await page.mouse.click(pressed.x, pressed.y);
  await expect.poll(() => barText(page), SOON).toBe(pressed.sentence);
  await expect.poll(() => isMarkInView(page)).toBe(true);
  const next = await barText(page);
  await expect.poll(() => barText(page), SOON).not.toBe(next);
  expect(await isMarkInView(page)).toBe(true);
});

it('goes on while the same file is read anew, and ends with it', async () => {
  const file = textFile(
    'log.txt',
    Array.from({ length: 30 }, () => '一行记录没有停顿'),
  );
  const page = await app.open(file);
  await press(page, '#btn-narrate');
  await expect.poll(() => markedLine(page), SOON).toBe(1);
  await page.evaluate(() => (window as unknown as ShellWindow).__fileChange.refresh());
  await expect.poll(() => barText(page), SOON).toContain('一行记录');
  expect(await page.isVisible('#narration-bar')).toBe(true);
  await page.evaluate(() => (window as unknown as ShellWindow).__lifecycle.closeFile());
  expect(await page.isHidden('#narration-bar')).toBe(true);
});

it('turns the pages of a book', async () => {
  const file = path.join(userDataDir, 'novel.epub');
  writeFileSync(file, epubOf(novel(20_000)));
  const page = await app.open(file);
  await page.locator('#content .on p').first().waitFor({ state: 'attached' });
  await press(page, '#btn-narrate');
  await expect.poll(() => isMarkInView(page), SOON).toBe(true);
  // The last line of the page: its sentence goes on overleaf, or the next one begins there.
  const { x, y } = await page.evaluate(() => {
    const page = document.querySelector('#viewport')!.getBoundingClientRect();
    const lines = [...document.querySelectorAll('#content p')].flatMap((p) => {
      const text = document.createRange();
      text.selectNodeContents(p);
      return [...text.getClientRects()];
    });
    const last = lines.filter(({ right, left }) => left >= page.left && right <= page.right).at(-1)!;
    return { x: last.left + last.width / 2, y: last.top + last.height / 2 };
  });
  await page.mouse.click(x, y);
  await expect.poll(() => page.evaluate(() => __reader.page), SOON).toBe(1);
  await expect.poll(() => isMarkInView(page), SOON).toBe(true);
  await press(page, '[data-act="stop"]');
  const stored = () => page.evaluate((file) => window.koviReader.voices.getPosition(file), file);
  await expect.poll(stored).toMatchObject({ domain: 'doc', anchor: { chapter: 0 } });
});
