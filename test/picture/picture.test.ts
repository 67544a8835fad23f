/** Pictures in the real application: what is one, how large it shows, and the way through a folder of them. */
import { mkdtempSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import path from 'node:path';
import type { Page } from 'playwright-core';
import { afterAll, beforeAll, expect, it } from 'vitest';
import { type App, launchWithWindow, removeFolder } from '../launch.ts';
import type { ShellWindow } from '../shell/window.ts';
import { makePng } from './make-png.ts';

/** Each under the name of another kind: what a picture is, its bytes say. */
const OTHER_KINDS = {
  'webp.png': 'UklGRhoAAABXRUJQVlA4TA0AAAAvAAAAEAcQERGIiP4HAA==',
  'gif.avif': 'R0lGODlhAQABAIAAAAAAAP///yH5BAEAAAAALAAAAAABAAEAAAIBRAA7',
  'avif.jpg':
    'AAAAIGZ0eXBhdmlmAAAAAGF2aWZtaWYxbWlhZk1BMUIAAADybWV0YQAAAAAAAAAoaGRscgAAAAAAAAAAcGljdAAAAAAAAAAAAAAAAGxp' +
    'YmF2aWYAAAAADnBpdG0AAAAAAAEAAAAeaWxvYwAAAABEAAABAAEAAAABAAABGgAAAB0AAAAoaWluZgAAAAAAAQAAABppbmZlAgAAAAAB' +
    'AABhdjAxQ29sb3IAAAAAamlwcnAAAABLaXBjbwAAABRpc3BlAAAAAAAAAAIAAAACAAAAEHBpeGkAAAAAAwgICAAAAAxhdjFDgQ0MAAAA' +
    'ABNjb2xybmNseAACAAIAAYAAAAAXaXBtYQAAAAAAAAABAAEEAQKDBAAAACVtZGF0EgAKCBgANogQEAwgMg8f8D///8WfhwB8+ErK42A=',
} as const;

let folder: string;
let app: App;
let page: Page;

beforeAll(async () => {
  folder = mkdtempSync(path.join(tmpdir(), 'kovi-pictures-'));
  const write = (name: string, content: Buffer | string) => writeFileSync(path.join(folder, name), content);
  // The leading digits fix the order of the first four. With the three of OTHER_KINDS that makes
  // the 7 in the pager: the text named .png counts by its name, notes.txt does not.
  write('1 large.png', makePng(2000, 1500));
  write('2 small.png', makePng(100, 50));
  write('3 no picture.png', 'text');
  write('4 long.png', makePng(500, 12_000));
  write('notes.txt', 'beside them');
  for (const [name, content] of Object.entries(OTHER_KINDS)) write(name, Buffer.from(content, 'base64'));
  [app, page] = await launchWithWindow({ args: [path.join(folder, '1 large.png')] });
  await page.setViewportSize({ width: 1032, height: 800 });
});
afterAll(async () => {
  // The application is undefined if the launch failed. It stops before its folder goes.
  await app?.stop();
  await removeFolder(folder);
});

const open = (name: string) =>
  page.evaluate((file) => (window as unknown as ShellWindow).__openByPath(file), path.join(folder, name));
/**
 * The size on the screen, not that of the file; rounded, because a scaled picture may end between
 * two pixels.
 */
const size = () =>
  page.locator('.image-page').evaluate((image) => {
    const { width, height } = image.getBoundingClientRect();
    return [Math.round(width), Math.round(height)];
  });
/**
 * Title and pager are read together and polled until both fit, since a step to another picture
 * takes a while. The title bears the name without its ending.
 */
const expectShown = (title: string, place: string) =>
  expect
    .poll(async () => [await page.title(), await page.locator('#pager').textContent()])
    .toEqual([`${title} — Kovi Reader`, place]);

it('steps through the folder by key and wheel, past what is no picture, and not beyond its ends', async () => {
  await expectShown('1 large', '1 / 7');
  // The file is 2000 pixels wide and the window 1032, so it must have been scaled down.
  expect((await size())[0]).toBeLessThanOrEqual(1000);
  // At the first picture this must do nothing. Were it to wrap round to the seventh, PageDown
  // would lead back to 1 and not to 2.
  await page.keyboard.press('PageUp');
  await page.keyboard.press('PageDown');
  await expectShown('2 small', '2 / 7');
  // A picture smaller than the window keeps its own size.
  expect(await size()).toEqual([100, 50]);
  // The wheel acts on what is under the pointer, so the pointer goes over the picture first.
  await page.mouse.move(500, 400);
  await page.mouse.wheel(0, 100);
  await page.getByText('无法打开《3 no picture.png》：图片解码失败').waitFor();
  await page.getByRole('button', { name: '确定' }).click();
  // The file that failed has kept its place: from 3, two steps lead to 5, avif.jpg, the first by
  // name after the numbered ones.
  for (const _ of [1, 2]) await page.keyboard.press('ArrowRight');
  await expectShown('avif', '5 / 7');
  // A click on the pager offers a field for the number.
  await page.locator('#pager').click();
  await page.getByRole('spinbutton', { name: '跳到第几张' }).fill('1');
  await page.keyboard.press('Enter');
  await expectShown('1 large', '1 / 7');
});

it('enlarges a picture as far as it can be read, and leaves the wheel to it then', async () => {
  await open('4 long.png');
  await expectShown('4 long', '4 / 7');
  // More presses than needed: the size must come to rest at the file's own 500 by 12,000 pixels.
  for (let step = 0; step < 20; step++) await page.keyboard.press('Control+=');
  expect(await size()).toEqual([500, 12_000]);
  const top = () => page.locator('#image-view').evaluate((host) => host.scrollTop);
  const before = await top();
  await page.mouse.move(500, 400);
  await page.mouse.wheel(0, 300);
  // The wheel now scrolls within the picture. It is polled, as the scrolling follows the event
  // with a delay.
  await expect.poll(top).toBeGreaterThan(before + 100);
  const scrolled = await top();
  await page.keyboard.press('ArrowDown');
  expect(await top()).toBeGreaterThan(scrolled);
  // The pointer is still at y = 400. Dragging it down to 600 pulls the picture along, so the
  // scroll position falls.
  await page.mouse.down();
  await page.mouse.move(500, 600, { steps: 3 });
  await page.mouse.up();
  await expect.poll(top).toBeLessThan(scrolled);
  const dragged = await top();
  // Reading the file again must keep both the enlargement and the position, within two pixels.
  await page.evaluate(() => (window as unknown as ShellWindow).__fileChange.refresh());
  expect(await size()).toEqual([500, 12_000]);
  expect(Math.abs((await top()) - dragged)).toBeLessThan(2);
  // Back to a size that fits the window of 800 pixels.
  await page.keyboard.press('Control+0');
  expect((await size())[1]).toBeLessThan(800);
  // Still the fourth: neither the wheel nor the arrow key has stepped to another picture
  // meanwhile.
  await expectShown('4 long', '4 / 7');
});

it.each(Object.keys(OTHER_KINDS))('shows %s by its bytes', async (name) => {
  await open(name);
  await expect.poll(() => page.title()).toBe(`${name.split('.')[0]} — Kovi Reader`);
  expect((await size())[0]).toBeGreaterThan(0);
  // A picture that could not be decoded would have opened a dialog, as the text file does above.
  expect(await page.locator('dialog[open]').count()).toBe(0);
});
