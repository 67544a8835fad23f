// Keys and copies mean what is on the screen, wherever the last click was.
import { mkdtempSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import path from 'node:path';
import type { Page } from 'playwright-core';
import { afterAll, beforeAll, beforeEach, describe, expect, it } from 'vitest';
import { type App, launchWithWindow, removeFolder } from '../launch.ts';
import { type ShellWindow, settled } from './window.ts';

/**
 * One window serves all the tests, in their order: each begins with the view and the file that the
 * last one left.
 */
let folder: string;
let app: App;
let page: Page;
beforeAll(async () => {
  folder = mkdtempSync(path.join(tmpdir(), 'kovi-keys-'));
  const notes = path.join(folder, '笔记.md');
  // Every paragraph is followed by an empty line, so the odd lines of the source have the text and
  // the even ones nothing.
  writeFileSync(notes, '第一段，**雪**下了一夜。\n\n'.repeat(200));
  // One line more than the 100,000 that may be copied at once.
  writeFileSync(path.join(folder, 'long.log'), 'line\n'.repeat(100_001));
  [app, page] = await launchWithWindow({ args: [notes] });
  await settled(page);
});
afterAll(async () => {
  await app.stop();
  await removeFolder(folder);
});

/** What Ctrl+C would put on the clipboard: our own text, or else what the browser has selected. */
async function copied(): Promise<string> {
  await page.evaluate(() => {
    const note = (event: ClipboardEvent) => {
      const own = event.defaultPrevented ? event.clipboardData!.getData('text/plain') : null;
      document.body.dataset.copied = own ?? String(getSelection());
    };
    // Added last and on the window, where the event arrives after it has passed the elements, so
    // `defaultPrevented` already tells whether the application has put in a text of its own.
    addEventListener('copy', note, { once: true });
  });
  await page.keyboard.press('Control+c');
  return page.evaluate(() => document.body.dataset.copied!);
}

it('a rendered document is copied as it reads, and answers keys after a click beside it', async () => {
  await page.locator('#view-mode-seg [data-mode="markdown"]').click();
  await page.locator('#markdown-view p').first().waitFor();
  await page.keyboard.press('Control+a');
  const text = await copied();
  expect(text.match(/第一段，雪下了一夜。/g)).toHaveLength(200);
  // The stars would come from the source, and `UTF-8` is not in the document at all, so it would
  // come from another part of the window.
  expect(text).not.toMatch(/\*|UTF-8/);

  // Marked from the third paragraph on, and let go over the status line.
  const third = (await page.locator('#markdown-view p').nth(2).boundingBox())!;
  await page.mouse.click(Math.round(third.x) + 1, Math.round(third.y) + 5);
  await page.mouse.down();
  await page.mouse.move(400, Math.round(third.y) + 60, { steps: 3 });
  await page.locator('#text-status').hover();
  await page.mouse.up();
  const marked = await copied();
  // A selection that had jumped to the whole document would have some 200 of them.
  expect(marked.match(/第一段，雪下了一夜。/g)!.length).toBeLessThan(100);
  expect(marked).not.toMatch(/Markdown|UTF-8/);

  await page.locator('#text-status').click();
  await page.keyboard.press('PageDown');
  await expect
    .poll(() => page.locator('#markdown-view').evaluate((view) => view.scrollTop))
    .toBeGreaterThan(300);
});

it('Space presses the button that has the keyboard, and turns the page after a click on one', async () => {
  const rendered = page.locator('#markdown-view');
  // The test before left the rendered view open, and this key leads out of it to the source.
  await page.keyboard.press('Control+m');
  await rendered.waitFor({ state: 'hidden' });
  await page.locator('#view-mode-seg [data-mode="markdown"]').focus();
  await page.keyboard.press('Space');
  await rendered.waitFor();
  await page.keyboard.press('Control+m');
  await rendered.waitFor({ state: 'hidden' });

  await page.locator('#text-view').click();
  await page.keyboard.press('Home');
  await page.mouse.move(600, 5);
  await page.locator('#btn-refresh').click();
  // The space in the pattern matters: places such as 10 or 12 also begin with a 1.
  expect(await settled(page)).toMatch(/^1 /);
  await page.keyboard.press('Space');
  expect(await settled(page)).not.toMatch(/^1 /);
  await page.keyboard.press('Shift+Space');
  expect(await settled(page)).toMatch(/^1 /);

  // A button has no use for the keys that move.
  await page.locator('#opt-btn').focus();
  await page.keyboard.press('Home');
  expect(await settled(page)).toMatch(/^1 /);
  await page.keyboard.press('PageDown');
  expect(await settled(page)).not.toMatch(/^1 /);
});

describe('marked text', () => {
  /** Presses on a line and drags to another place. */
  async function mark(line: number, x: number, y: number): Promise<void> {
    const from = await page.locator(`#text-view [data-line="${line}"] .line-body`).boundingBox();
    await page.mouse.move(Math.round(from!.x) + 1, Math.round(from!.y) + 5);
    await page.mouse.down();
    await page.mouse.move(x, y, { steps: 5 });
  }
  // The lines are found by their number among those on the page, so each test has to begin at the
  // top, where 7 and 11 are in sight.
  beforeEach(async () => {
    await page.locator('#text-view').click();
    await page.keyboard.press('Home');
    expect(await settled(page)).toMatch(/^1 /);
  });

  it('ends where the pointer is, also when that is over a panel', async () => {
    await page.keyboard.press('Control+f');
    const panel = (await page.locator('#side-panel').boundingBox())!;
    const { y } = (await page.locator('#text-view [data-line="11"] .line-body').boundingBox())!;
    await mark(7, panel.x + 60, Math.round(y) + 5);
    await page.mouse.up();
    expect((await copied()).split('\n')).toHaveLength(5);
    // Puts the search away again, as the next test uses the same window.
    await page.locator('#text-search').press('Escape');
    await page.keyboard.press('Escape');
  });

  it('keeps its beginning while the wheel takes it out of the page', async () => {
    await mark(7, 200, 300);
    for (let notch = 0; notch < 12; notch++) {
      await page.mouse.wheel(0, 200);
      await page.waitForTimeout(30);
    }
    // The line has left the document by now, so the beginning of the mark cannot depend on its
    // element.
    await expect.poll(() => page.locator('#text-view [data-line="7"]').count()).toBe(0);
    await page.mouse.up();
    const lines = (await copied()).split('\n');
    expect(lines[0]).toBe('第一段，**雪**下了一夜。');
    expect(lines.length).toBeGreaterThan(80);
  });
});

it('what is too long to copy is refused with a sentence, and a closed file is not copied', async () => {
  const long = path.join(folder, 'long.log');
  await page.evaluate((file) => (window as unknown as ShellWindow).__openByPath(file), long);
  await settled(page);
  await page.keyboard.press('Control+a');
  expect(await copied()).toBe('');
  expect(await page.locator('#text-status').textContent()).toMatch(/^一次最多复制 100,000 行/);

  await page.evaluate(() => (window as unknown as ShellWindow).__lifecycle.closeFile());
  expect(await copied()).toBe('');
  await page.keyboard.press('Control+a');
  // Without a file the key may still select other words in the window, so only the text of the
  // closed file is ruled out.
  expect(await copied()).not.toContain('line');
});
