/** Fog over PDF pages and pictures in the real application: what was cleared outlives the window, and only that is stored. */
import { mkdtempSync, readdirSync, readFileSync, statSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import path from 'node:path';
import type { Page } from 'playwright-core';
import { expect, it, onTestFinished } from 'vitest';
import type { FoggedPictures } from '../../src/renderer/fog/fogged-pictures.ts';
import { removeFolder, startApp } from '../harness.ts';
import { makePng } from '../picture/make-png.ts';
import { closeWindow, type ShellWindow } from '../shell/window.ts';
import { makePdf } from './make-pdf.ts';

type FogWindow = ShellWindow & Readonly<Record<'__pdfView' | '__imageView', FoggedPictures>>;

const open = (page: Page, file: string) =>
  page.evaluate((file) => (window as unknown as FogWindow).__openByPath(file), file);
/**
 * `void` drops the result, so `evaluate` has nothing to wait for or to send back.
 */
const setFog = (page: Page, value: 'on' | 'off') =>
  page.evaluate((value) => void (window as unknown as FogWindow).__setOption('fog', value), value);
/**
 * As a string, the fog can be compared exactly before and after a restart.
 */
const shownFog = (page: Page, view: '__pdfView' | '__imageView') =>
  page.evaluate((view) => JSON.stringify((window as unknown as FogWindow)[view].exportFog()), view);

/** How much of the veil over the first shown picture has been cut out, from 0 to 1. */
const cleared = (page: Page, selector: string) =>
  page
    .locator(selector)
    .first()
    .evaluate((canvas: HTMLCanvasElement) => {
      const { data } = canvas.getContext('2d')!.getImageData(0, 0, canvas.width, canvas.height);
      let clear = 0;
      // A pixel is four bytes with its opacity last, so the loop starts at 3 and goes on by 4.
      // Just fully transparent pixels count: one such pixel of four gives 0.25, a half faded edge
      // gives nothing.
      for (let at = 3; at < data.length; at += 4) if (data[at] === 0) clear++;
      return clear / (data.length / 4);
    });

/** How thick the fog is over each piece of the words that were gone to: 0 where it is cleared. */
function veilOverWords(): number[] {
  const veil = document.querySelector<HTMLCanvasElement>('canvas.pdf-fog')!;
  const frame = veil.getBoundingClientRect();
  // The canvas may have more pixels than it takes up on the screen. With 1800 pixels shown 900
  // wide the scale is 2, and a point 10 px from its left edge is read at 20.
  const scale = veil.width / frame.width;
  return Array.from(document.querySelectorAll('.pdf-match-active'), (piece) => {
    const { x, y, width, height } = piece.getBoundingClientRect();
    const middle = [x + width / 2 - frame.x, y + height / 2 - frame.y].map((px) => px * scale);
    // One pixel is read in the middle of each piece, and its fourth value is the opacity, up to
    // 255. The veil is the first one in the document, so the match has to be on that page.
    return veil.getContext('2d')!.getImageData(middle[0]!, middle[1]!, 1, 1).data[3]!;
  });
}

/**
 * No button is pressed: moving the pointer alone clears a band. The steps give the stroke points
 * in between.
 */
async function sweep(page: Page): Promise<void> {
  await page.mouse.move(400, 300);
  await page.mouse.move(800, 340, { steps: 10 });
}

it('keeps a band cleared on a page and on a picture when the window closes right after the stroke', async () => {
  const folder = mkdtempSync(path.join(tmpdir(), 'kovi-region-fog-'));
  onTestFinished(() => removeFolder(folder));
  const userDataDir = path.join(folder, 'user-data');
  const pdf = path.join(folder, 'a.pdf');
  const pictures = ['1.png', '2.png'].map((name) => path.join(folder, name));
  writeFileSync(pdf, makePdf(Array.from({ length: 5 }, (_, i) => ({ lines: [`第${i + 1}页`] }))));
  // The index makes two different pictures, so that fog kept for one can't pass for the other's.
  for (const [i, file] of pictures.entries()) writeFileSync(file, makePng(900, 700, i));

  const first = await startApp({ args: [pdf], userDataDir });
  const page = await first.nextPage();
  await page.setViewportSize({ width: 1200, height: 800 });
  await page.locator('#pager', { hasText: '1 / 5' }).waitFor();
  await setFog(page, 'on');
  for (const _ of [1, 2]) await page.keyboard.press('PageDown');
  // Pages are counted from 0 here and from 1 in the pager, so this is the page shown as 3 / 5. Its
  // veil must be there before the stroke, or nothing would be cleared.
  await page.locator('[data-page="2"] canvas.pdf-fog').waitFor();
  await page.locator('#pager', { hasText: '3 / 5' }).waitFor();
  await sweep(page);
  const pdfFog = await shownFog(page, '__pdfView');
  const pdfCleared = await cleared(page, '[data-page="2"] canvas.pdf-fog');
  // Without this a stroke that cleared nothing would pass, as an untouched veil looks the same
  // after a restart.
  expect(pdfCleared).toBeGreaterThan(0.01);

  await open(page, pictures[1]!);
  await setFog(page, 'on');
  await sweep(page);
  const pictureFog = await shownFog(page, '__imageView');
  const pictureCleared = await cleared(page, 'canvas.image-fog');
  expect(pictureCleared).toBeGreaterThan(0.01);
  // Nothing is waited for after the last stroke, so closing the window must itself see to it that
  // the fog is stored.
  await closeWindow(page);
  await first.ended;

  const name = readdirSync(folder, { recursive: true }).find((name) => String(name).endsWith('fog.json'));
  const store = path.join(folder, String(name));
  // The time of the last change is kept beside the content, because a file written again with the
  // same content would otherwise go unnoticed.
  const stored = [readFileSync(store, 'utf8'), statSync(store).mtimeMs];
  const second = await startApp({ args: [pdf], userDataDir });
  const again = await second.nextPage();
  await again.setViewportSize({ width: 1200, height: 800 });
  await again.locator('#pager', { hasText: '3 / 5' }).waitFor();
  await expect.poll(() => shownFog(again, '__pdfView')).toBe(pdfFog);
  // Three digits mean a difference below 0.0005, which leaves room for small differences in
  // drawing.
  await expect.poll(() => cleared(again, '[data-page="2"] canvas.pdf-fog')).toBeCloseTo(pdfCleared, 3);
  await open(again, pictures[1]!);
  await expect.poll(() => shownFog(again, '__imageView')).toBe(pictureFog);
  await expect.poll(() => cleared(again, 'canvas.image-fog')).toBeCloseTo(pictureCleared, 3);
  await closeWindow(again);
  await second.ended;
  // The second run just opens the files and makes no stroke, so showing the stored fog must not
  // write it again.
  expect([readFileSync(store, 'utf8'), statSync(store).mtimeMs]).toEqual(stored);
});

it('covers with the right button held, and sizes the circle with the left one and the wheel', async () => {
  const folder = mkdtempSync(path.join(tmpdir(), 'kovi-region-fog-'));
  onTestFinished(() => removeFolder(folder));
  const pdf = path.join(folder, 'a.pdf');
  const foot = { font: 'Arial', text: 'foot', y: 100 };
  // The first page has a Chinese line near its top and a Latin word near its foot, so the search
  // at the end has to match across two pieces of text.
  writeFileSync(pdf, makePdf([{ lines: ['一'], latin: [foot] }, { lines: ['二'] }]));
  const app = await startApp({ args: [pdf] });
  const page = await app.nextPage();
  await page.setViewportSize({ width: 1200, height: 800 });
  await page.locator('#pager', { hasText: '1 / 2' }).waitFor();
  await setFog(page, 'on');
  await page.locator('[data-page="0"] canvas.pdf-fog').waitFor();
  await sweep(page);
  // The cleared regions, the covered ones and the radius of the circle, in this order. The radius
  // is a string, as option values are.
  const counts = () =>
    page.evaluate(() => {
      const view = (window as unknown as FogWindow).__pdfView;
      return [view.fogRegionCount, view.fogVeilCount, view.fogOptions.fogRadius];
    });
  const [band] = await counts();
  // The pointer is still where the sweep ended, at 800, 340, so the way back to 600 runs over part
  // of the cleared band.
  await page.mouse.down({ button: 'right' });
  await page.waitForTimeout(400);
  // The wheel belongs to the hold: no page turns.
  await page.mouse.wheel(0, 100);
  await page.mouse.move(600, 320, { steps: 5 });
  await page.mouse.up({ button: 'right' });
  const [left, covered] = await counts();
  // Covering takes away from what was cleared and adds regions of its own.
  expect(left).toBeLessThan(band as number);
  expect(covered).toBeGreaterThan(3);

  await page.mouse.down();
  for (let notch = 0; notch < 3; notch++) await page.mouse.wheel(0, 100);
  await page.mouse.up();
  await expect.poll(async () => (await counts())[2]).toBe('1.7');
  // The notches turned with a button held, right or left, have not moved the document on.
  expect(await page.locator('#pager').textContent()).toBe('1 / 2');
  // The rest of the page comes first, then the next one.
  await page.mouse.wheel(0, 100);
  expect(await page.locator('#pager').textContent()).toBe('1 / 2');
  await expect
    .poll(async () => {
      // Each try turns the wheel once more, so the test need not know how many turns the rest of
      // the page takes. Polling ends as soon as the second page is shown.
      await page.mouse.wheel(0, 300);
      return page.locator('#pager').textContent();
    })
    .toBe('2 / 2');

  await page.evaluate(() => (window as unknown as FogWindow).__pdfView.resetFog());
  // The radius is left out of the comparison, since it is a setting and not part of the fog on the
  // pages.
  expect((await counts()).slice(0, 2)).toEqual([0, 0]);
  // What is looked for is to be seen.
  await page.keyboard.press('Control+f');
  await page.keyboard.type('一foot');
  await page.keyboard.press('Enter');
  await page.locator('#pdf-search-count', { hasText: '（本页 1/1）' }).waitFor();
  // Everything was covered again just before, so the search itself must have cleared the words.
  // Two zeros stand for two pieces, 一 and foot; a match that was not marked would give an empty
  // list and fail.
  expect(await page.evaluate(veilOverWords)).toEqual([0, 0]);
});
