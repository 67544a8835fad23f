// What a mouse reaches is reached by keys alone, and the keyboard is always somewhere.
import { mkdtempSync, readFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import path from 'node:path';
import type { Page } from 'playwright-core';
import { afterAll, beforeAll, expect, it } from 'vitest';
import { removeFolder, shareApp } from '../harness.ts';
import type { ShellWindow } from '../shell/window.ts';
import { writeFiles } from './faces.ts';

declare const window: ShellWindow;

const app = shareApp();
let folder: string;
// One folder serves every test here, so what one test saves the later ones find. The last test
// writes to goods.csv; a test added after it would read the changed table.
beforeAll(() => {
  folder = mkdtempSync(path.join(tmpdir(), 'kovi-access-'));
  writeFiles(folder);
});
afterAll(() => removeFolder(folder));

const open = (name: string) => app.open(path.join(folder, name));
/**
 * Returns an assertion that asks again until it holds, so it must be awaited. The keyboard often
 * moves only after a view has been built, and a single look could come too early.
 */
const focused = (page: Page) => expect.poll(() => page.evaluate(() => document.activeElement?.id));

it('leaves the key that makes letters larger to the browser where the largest text ends', async () => {
  const page = await open('poem.txt');
  const line = page.locator('#text-view .line').first();
  await line.waitFor();
  // Sends the key as an event made by script: the application's handlers run, but the browser
  // doesn't zoom. `dispatchEvent` returns when they are done, so the answer can be read at once.
  // Without `cancelable`, `preventDefault` would do nothing and each key would seem to be left to
  // the browser.
  const isBrowsers = (key: string) =>
    page.evaluate((key) => {
      const press = new KeyboardEvent('keydown', { key, ctrlKey: true, bubbles: true, cancelable: true });
      document.activeElement!.dispatchEvent(press);
      return !press.defaultPrevented;
    }, key);
  // The calls run from left to right and build on each other: the first step up is taken, the
  // second finds the largest size reached, and the step down is taken again.
  expect([await isBrowsers('='), await isBrowsers('='), await isBrowsers('-')]).toEqual([false, true, false]);
  expect(await isBrowsers('0')).toBe(true);
  expect(await line.evaluate((each) => getComputedStyle(each).fontSize)).toBe('13px');
});

it.each([
  ['poem.txt', 'text-view'],
  ['novel.epub', 'viewport'],
  ['pages.pdf', 'pdf-view'],
  ['hill.png', 'image-view'],
])(
  'gives the keyboard to %s when it opens, after another file, and when its search is left',
  async (name, view) => {
    const page = await open(name);
    await focused(page).toBe(view);
    // Another file in between takes the keyboard away; otherwise the second check could pass on
    // the focus left over from the first.
    await page.evaluate((file) => window.__openByPath(file), path.join(folder, 'data.json'));
    await focused(page).toBe('text-view');
    await page.evaluate((file) => window.__openByPath(file), path.join(folder, name));
    await focused(page).toBe(view);
    await page.keyboard.press('Control+f');
    await page.keyboard.press('Escape');
    await focused(page).toBe(view);
  },
);

it('gives the keyboard to the text when the button that had it is gone', async () => {
  const page = await open('notes.md');
  // Given the keyboard directly, so that Enter works the very button that goes away with the
  // switch.
  await page.locator('#view-mode-seg [data-mode="markdown"]').focus();
  await page.keyboard.press('Enter');
  await focused(page).toBe('markdown-view');
  await page.locator('#view-mode-seg [data-mode="plain"]').first().focus();
  await page.keyboard.press('Enter');
  await focused(page).toBe('text-view');
});

it('keeps Tab within the settings, and gives the keyboard back', async () => {
  const page = await open('poem.txt');
  await focused(page).toBe('text-view');
  // A click made by script doesn't move the focus as a mouse would. So the text still has the
  // keyboard when the settings open, and is what must get it back.
  await page.evaluate(() => document.querySelector<HTMLElement>('#btn-settings')!.click());
  for (let presses = 0; presses < 20; presses++) {
    await page.keyboard.press('Tab');
    // Checked after each press, as one step outside could be followed by a step back in.
    expect(await page.evaluate(() => document.activeElement!.closest('#settings-modal') !== null)).toBe(true);
  }
  await page.keyboard.press('Escape');
  await focused(page).toBe('text-view');
});

it('marks words of a book, and changes the note on them', async () => {
  const page = await open('novel.epub');
  const press = async (...keys: readonly string[]) => {
    for (const key of keys) await page.keyboard.press(key);
  };
  const selected = () => page.evaluate(() => String(getSelection()));
  await focused(page).toBe('viewport');
  await press('Shift+ArrowRight');
  expect(await selected()).toBe('春');
  // Down leads to the second verse. Two steps with Shift take 夜来, and the arrow without Shift
  // moves both ends on by one, to 来风.
  await press('ArrowDown', 'Shift+ArrowRight', 'Shift+ArrowRight', 'ArrowRight');
  expect(await selected()).toBe('来风');
  await press('Escape');
  expect(await selected()).toBe('');

  // From the word that was found; at the chapter's end the beginning goes on to the next one.
  await press('Control+f');
  await page.keyboard.type('花落');
  await page.locator('.hit-item').first().waitFor();
  // Enter goes to the hit and Escape leaves the search. One step with Shift then takes the whole
  // word that was found, not one character as above.
  await press('Enter', 'Escape', 'Shift+ArrowRight');
  expect(await selected()).toBe('花落');
  // Tab goes from the words to the bar for them, and the arrows to the button that asks for a
  // note.
  await press('Tab', 'ArrowRight', 'ArrowRight', 'Enter');
  await page.keyboard.type('谁在数？');
  await press('Enter');
  // Looked up anew at each use, so it still holds after the chapter has been left and drawn again.
  const mark = page.locator('#content mark[data-id]');
  expect(await mark.textContent()).toBe('花落');
  await focused(page).toBe('viewport');
  // PageDown turns the page and a selection is begun there. Moving it up past the beginning must
  // turn the book back, which the pager shows.
  await press('Shift+ArrowRight', 'Escape', 'PageDown', 'Shift+ArrowRight', 'ArrowUp', 'ArrowUp');
  expect(await page.locator('#pager').textContent()).toBe('1 / 2');

  await press('Escape', 'Control+Shift+T');
  await page.locator('#toc-annotations button').focus();
  await press('Enter');
  // The mark is compared with the active element itself, since `focused` can only tell elements by
  // their id.
  await expect.poll(() => mark.evaluate((each) => each === document.activeElement)).toBe(true);
  await press('Enter');
  await focused(page).toBe('ann-pop-note');
  expect(await page.locator('#ann-pop-note').inputValue()).toBe('谁在数？');
  await press('Escape');
  await expect.poll(() => mark.evaluate((each) => each === document.activeElement)).toBe(true);
});

it('sorts, filters and edits a table', async () => {
  const page = await open('goods.csv');
  // The lines come before the cells and the header, and the keys below need both.
  await page.locator('#table-head.on').waitFor();
  const names = () => page.locator('#text-view .cell[data-col="1"]').allTextContents();
  // In the table the focus stays on one element, which names the current cell by its id; that
  // cell's text is the answer. A button in the header has the focus itself and is known by its
  // label.
  const named = () =>
    page.evaluate(() => {
      const active = document.activeElement!;
      const id = active.getAttribute('aria-activedescendant');
      return id ? document.getElementById(id)!.textContent : active.ariaLabel;
    });
  const press = async (...keys: readonly string[]) => {
    for (const key of keys) await page.keyboard.press(key);
  };
  // The rows still stand as in the file, 3, 1, 2: down to the first, right to its name, down to 货
  // 1.
  await press('ArrowDown', 'ArrowRight', 'ArrowDown');
  expect(await named()).toBe('货 1');

  // Each column has three stops in the header: itself, its sorting and its filter. Four steps from
  // the first stop pass the three of `id` and the head of `name`.
  await press('Escape', 'Shift+Tab', 'ArrowRight', 'ArrowRight', 'ArrowRight', 'ArrowRight');
  expect(await named()).toBe('按「name」排序');
  await press('Enter');
  await expect.poll(names).toEqual(['货 1', '货 2', '货 3']);
  // The header was drawn anew.
  expect(await named()).toBe('按「name」排序');
  expect(await page.locator('#table-head [aria-sort="ascending"]').getAttribute('aria-label')).toBe('name');

  await press('ArrowRight', 'Enter');
  await page.locator('#filter-panel .fp-item').first().waitFor();
  // Takes the tick from the first value, 货 1, and applies the filter.
  await press('Tab', 'Space', 'Enter');
  await expect.poll(names).toEqual(['货 2', '货 3']);
  expect(await named()).toBe('筛选「name」');

  await press('Tab', 'ArrowDown', 'Enter');
  await page.keyboard.type('7');
  await press('Enter', 'Control+s');
  // The edited row is first on the screen but last in the file, so this shows that the edit went
  // to the right line. Saving goes on after the key press, hence the repeated reading.
  await expect.poll(() => readFileSync(path.join(folder, 'goods.csv'), 'utf8')).toContain('\n7,货 2,20');
});
