/** A text under fog: in two windows, of which neither undoes what the other has done, and while it is searched. */
import { mkdtempSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import path from 'node:path';
import type { Page } from 'playwright-core';
import { expect, it, onTestFinished } from 'vitest';
import type { FogBlob } from '../../src/core/fog/blob.ts';
import type { FileLine } from '../../src/renderer/text-view/numberings.ts';
import { removeFolder, shareApp } from '../harness.ts';
import type { ShellWindow } from '../shell/window.ts';

const { open } = shareApp();

/**
 * A new path for each call. The tests share one application, and fog is loaded and saved by path,
 * so a fixed path could bring in the fog of another test.
 */
function makeNovel(text: string): string {
  const folder = mkdtempSync(path.join(tmpdir(), 'kovi-fog-'));
  onTestFinished(() => removeFolder(folder));
  const file = path.join(folder, 'novel.txt');
  writeFileSync(file, text);
  return file;
}

it('keeps the strokes of both, of which the later one counts', async () => {
  const file = makeNovel('雪下了一夜。\n'.repeat(50));
  const openHere = async () => {
    const page = await open();
    await page.evaluate((path) => (window as unknown as ShellWindow).__openByPath(path), file);
    await page.evaluate(() => (window as unknown as ShellWindow).__setOption('fog', 'on'));
    return page;
  };
  // Both windows are open before either clears anything, so neither has loaded the other's strokes
  // with the file.
  const [first, second] = [await openHere(), await openHere()];
  const clear = (page: Page, line: number) =>
    page.evaluate(
      (line) => (window as unknown as ShellWindow).__textView.revealAt(line as FileLine, 0, 1),
      line,
    );
  // Reads what is stored, not what the first window shows; so it also tells of strokes made in the
  // second. Without a record `lines` gives an empty list.
  const stored = () => first.evaluate((path) => window.koviReader.project.loadFog(path), file);
  const lines = async () => ((await stored()) ?? []).map(([line]) => line);

  expect([await clear(first, 1), await clear(second, 3)]).toEqual([true, true]);
  await expect.poll(lines).toEqual([1, 3]);
  await clear(first, 5);
  await expect.poll(lines).toEqual([1, 3, 5]);
  await second.evaluate(() => (window as unknown as ShellWindow).__textView.resetFog());
  await expect.poll(lines).toEqual([]);
  await clear(first, 7);
  await expect.poll(lines).toEqual([7]);

  // Whoever has the whole record may still save it.
  const whole: FogBlob = [[2, 0, 6]];
  await first.evaluate(({ file, whole }) => window.koviReader.project.saveFog(file, whole), { file, whole });
  expect(await stored()).toEqual(whole);
});

it('clears and marks what a search leads to, and nothing else', async () => {
  const lines = Array<string>(300).fill('雪下了一夜。灯火未眠。');
  lines[200] = '雪下了一夜。这里有针。灯火未眠。';
  const page = await open(makeNovel(lines.join('\n')));
  await page.locator('.line').first().waitFor();
  await page.evaluate(() => (window as unknown as ShellWindow).__setOption('fog', 'on'));
  // With a mouse, scrolling clears nothing.
  await page.mouse.move(900, 20);
  await page.mouse.move(900, 300);
  await page.mouse.move(900, 20);
  await page.keyboard.press('Control+f');
  await page.locator('#text-search').fill('针');
  await page.keyboard.press('Enter');
  await page.locator('#text-view mark.hit.cur').waitFor();
  const fog = await page.evaluate(() => (window as unknown as ShellWindow).__textView.exportFog());
  expect(fog.filter(([line]) => line! > 100)).toEqual([[200, 9, 10]]);

  // Both show what is selected in the paper's own colour; letters under the fog stay hidden.
  const selected = (shown: string) =>
    page
      .locator(shown)
      .first()
      .evaluate((element) => getComputedStyle(element, '::selection').backgroundColor);
  expect(await selected('.fog-veil')).toBe(await selected('.line-body'));
});
