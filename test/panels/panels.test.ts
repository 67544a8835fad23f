/** The panels beside a text, in the real application: by pointer, by keyboard, in two windows and after a restart. */
import { copyFileSync, mkdtempSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import path from 'node:path';
import type { Page } from 'playwright-core';
import { afterAll, beforeAll, expect, it } from 'vitest';
import { removeFolder, shareApp, startApp } from '../harness.ts';
import { closeWindow, type ShellWindow, settled } from '../shell/window.ts';

/**
 * Shared by the tests that need no restart. The first test starts applications of its own, on a
 * data folder that it can open twice.
 */
const running = shareApp();
let folder: string;
let novel: string;
let log: string;
// Both files have 400 lines, which the status line is checked against later. The novel's lines are
// long enough to wrap, the log's are short and alike.
beforeAll(() => {
  folder = mkdtempSync(path.join(tmpdir(), 'kovi-panels-'));
  novel = path.join(folder, '长夜.txt');
  log = path.join(folder, 'server.log');
  writeFileSync(
    novel,
    '雪是从傍晚开始下的，落在瓦上便没了声息，院子里已经白了一层。'.repeat(4).concat('\n').repeat(400),
  );
  writeFileSync(log, 'INFO worker ready\n'.repeat(400));
});
afterAll(() => removeFolder(folder));

const open = (page: Page, file: string) =>
  page.evaluate((file) => (window as unknown as ShellWindow).__openByPath(file), file);
const sideWidth = (page: Page) =>
  page.evaluate(() => document.querySelector<HTMLElement>('#side-panel')!.offsetWidth);
const chosen = (page: Page, option: string) =>
  page.locator(`[data-option="${option}"] [aria-pressed="true"]`).textContent();
const shownTab = (page: Page) => page.locator('#side-panel [aria-selected="true"]').textContent();

/**
 * The panel is on the right, so its handle goes left to widen it: from 320 to 420 the pointer
 * moves 100 px left, and a smaller width gives a move to the right. The panel has to be open, or
 * the handle has no box. The width reached may be less than asked for, as there is an upper limit.
 */
async function dragSideTo(page: Page, width: number): Promise<void> {
  const box = (await page.locator('#side-resize').boundingBox())!;
  const from = box.x + box.width / 2;
  await page.mouse.move(from, 300);
  await page.mouse.down();
  // Several steps make a drag of several pointer events instead of a single jump.
  await page.mouse.move(from - (width - (await sideWidth(page))), 320, { steps: 4 });
  await page.mouse.up();
}

it('keeps the style of each file, the open tab and the width over a restart', async () => {
  const userDataDir = mkdtempSync(path.join(folder, 'user-'));
  const first = await startApp({ args: [novel], userDataDir });
  const page = await first.nextPage();
  await page.setViewportSize({ width: 1600, height: 800 });
  await page.locator('#opt-btn').click();
  await page.locator('#opt-presets').getByText('阅读').click();
  await page.locator('[data-option="gutter"]').getByText('显示').click();
  // One option changed after a preset was chosen is enough for the button to say that the style
  // was adjusted.
  expect(await page.locator('#opt-btn').textContent()).toBe('样式 · 已调整 ▾');
  await dragSideTo(page, 420);
  expect(await sideWidth(page)).toBe(420);

  await open(page, log);
  await page.locator('#side-close').click();
  await page.locator('[data-chip="paging"]').click();
  await page.locator('#rb-pop').getByText('翻页').click();
  expect(await page.locator('[data-chip="paging"]').textContent()).toBe('流动翻页');
  await closeWindow(page);
  // The next application uses the same data folder, so the first must have ended and let go of it.
  await first.ended;

  const again = await (await startApp({ args: [novel], userDataDir })).nextPage();
  // The width that is shown depends on the window, so the size is set again before 420 can be
  // expected.
  await again.setViewportSize({ width: 1600, height: 800 });
  await expect.poll(() => sideWidth(again)).toBe(420);
  // The typeface comes from the preset and the gutter from the single choice; both belong to the
  // novel.
  expect([await chosen(again, 'typeface'), await chosen(again, 'gutter')]).toEqual(['衬线', '显示']);
  expect(await shownTab(again)).toBe('样式');
  await open(again, log);
  // The log keeps its own typeface, so the novel's preset has not spread to it. `textContent`
  // reads hidden elements too, so the panel need not be open here.
  expect([await chosen(again, 'typeface'), await chosen(again, 'gutter')]).toEqual(['等宽', '显示']);
  expect(await again.locator('[data-chip="paging"]').textContent()).toBe('流动翻页');
});

it('gives the panel what the text can spare, and gives it back; other windows follow', async () => {
  const page = await running.open(novel);
  await page.setViewportSize({ width: 1600, height: 800 });
  await page.locator('#opt-btn').click();
  await page.locator('#opt-presets').getByText('阅读').click();
  await page.keyboard.press('Control+Shift+N');
  const other = await running.nextPage();
  await other.setViewportSize({ width: 1600, height: 800 });
  await open(other, log);
  await other.locator('#opt-btn').click();

  await dragSideTo(page, 420);
  // The width has to travel from one window to the other, hence the polling.
  await expect.poll(() => sideWidth(other)).toBe(420);
  await page.setViewportSize({ width: 1050, height: 800 });
  // In a narrower window the panel shrinks to 346, but the chosen 420 is remembered.
  await expect.poll(() => sideWidth(page)).toBe(346);
  // A click is no choice of the width that fits now.
  await page.locator('#side-resize').click();
  await page.setViewportSize({ width: 1600, height: 800 });
  // Had the click stored the width of that moment, the panel would stay at 346 here.
  await expect.poll(() => sideWidth(page)).toBe(420);

  await page.locator('#side-resize').focus();
  await page.keyboard.press('ArrowRight');
  // The arrow moves the handle as a drag would: right makes the panel narrower, by 16 px.
  expect(await sideWidth(page)).toBe(404);
  await dragSideTo(page, 900);
  // 900 is asked for and 560 is the most that is given.
  expect(await sideWidth(page)).toBe(560);
  await page.locator('#side-resize').dblclick();
  expect(await page.locator('#panel-w-tip').textContent()).toBe('已复位 320px');
});

it('keeps every button of the status line in its place, and leaves room for what was done', async () => {
  const fresh = path.join(folder, 'fresh.log');
  copyFileSync(log, fresh);
  const page = await running.open(fresh);
  await page.setViewportSize({ width: 960, height: 700 });
  // Left edges in whole pixels, so that a fraction of a pixel doesn't count as a move. Comparing
  // the lists also shows a button that has come or gone.
  const places = () =>
    page.evaluate(() =>
      [...document.querySelectorAll('#text-bar :is(.seg-btn, .rb-chip, #text-encoding, #opt-btn)')].map(
        (button) => Math.round(button.getBoundingClientRect().left),
      ),
    );
  // The bar is measured once the lines are counted, as the text of the status still changes until
  // then.
  await page.getByText('/ 400 行').waitFor();
  const before = await places();
  await page.evaluate(() => (window as unknown as ShellWindow).__setOption('density', 'loose'));
  await page.evaluate(() => (window as unknown as ShellWindow).__setOption('paging', 'on'));
  await page.keyboard.press('Control+End');
  await page.keyboard.press('Control+f');
  await page.keyboard.type('worker');
  await page.getByText('过滤', { exact: true }).click();
  const status = page.locator('#text-status');
  // Every line of the log has the word, so the filter keeps 400 of 400 and the message is a long
  // one.
  await expect.poll(() => status.textContent()).toMatch(/^过滤「worker」：400 \/ 400 行/);
  expect(await places()).toEqual(before);
  // It is told under the pointer what can't be read in the line.
  await status.hover();
  expect(await status.getAttribute('title')).toBe('');
});

it('leaves the line that is read where it is, and the keys with the text', async () => {
  // One that no test has given a style or a panel.
  const fresh = path.join(folder, '渡口.txt');
  copyFileSync(novel, fresh);
  const page = await running.open(fresh);
  await page.setViewportSize({ width: 1200, height: 700 });
  await page.getByText('/ 400 行').waitFor();
  await page.evaluate(() => (window as unknown as ShellWindow).__switchPreset('read'));
  await page.evaluate(() => (window as unknown as ShellWindow).__textView.gotoLine(203));
  // The line is noted before the panel opens. The text gets narrower and wraps anew, and the same
  // line must still be there afterwards.
  const line = await settled(page);
  const scrolled = () => page.evaluate(() => document.querySelector('#text-view')!.scrollTop);
  await page.keyboard.press('Control+,');
  expect([await shownTab(page), await settled(page)]).toEqual(['样式', line]);

  await page.locator('[data-option="accent"]').getByText('开', { exact: true }).click();
  const before = await scrolled();
  await page.keyboard.press('Space');
  // After a click with the mouse the space bar scrolls the text again instead of pressing the
  // button a second time.
  await expect.poll(scrolled).toBeGreaterThan(before);

  // By keyboard alone: a row is one stop, the arrows move in it, the space bar chooses.
  const place = await scrolled();
  // Just one button of a row has `tabindex` 0, so Tab enters the row there and leaves it with the
  // next press.
  await page.locator('[data-option="density"] [tabindex="0"]').focus();
  await page.keyboard.press('ArrowLeft');
  await page.keyboard.press('Space');
  expect([await chosen(page, 'density'), await page.locator(':focus').textContent()]).toEqual([
    '标准',
    '标准',
  ]);
  await page.keyboard.press('Tab');
  expect(await page.locator(':focus').textContent()).toBe('衬线');
  // The lines are set closer or wider after the choice, so the position may shift a little, but by
  // less than a tenth. A space bar that reached the text would have scrolled it as well.
  expect(Math.abs((await scrolled()) - place)).toBeLessThan(place / 10);

  await page.locator('[data-chip="size"]').focus();
  await page.keyboard.press('Enter');
  await page.keyboard.press('ArrowRight');
  await page.keyboard.press('Enter');
  // Choosing closes the popup and gives the focus back to the chip, which already shows the new
  // size.
  expect(await page.locator(':focus').textContent()).toBe('字号大');
  await page.keyboard.press('Enter');
  await page.keyboard.press('Escape');
  // The first Escape closes just the popup that was opened again; the panel needs a second one.
  expect(await page.locator('#side-panel').isVisible()).toBe(true);
  await page.keyboard.press('Escape');
  expect(await page.locator('#side-panel').isVisible()).toBe(false);
});
