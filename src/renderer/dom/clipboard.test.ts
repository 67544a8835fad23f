/*
 * Checks in a real browser which text stays on the clipboard when a slow copy is overtaken. The
 * module is bundled into a global of a page served by a route. Each case starts a copy whose text
 * is still pending, performs a second action, lets the first text arrive, and then reads the
 * clipboard.
 */
import path from 'node:path';
import { build } from 'esbuild';
import type { Page } from 'playwright-core';
import { afterAll, beforeAll, expect, it } from 'vitest';
import { barePages } from '../../../test/browser.ts';
import type * as Clipboard from './clipboard.ts';

declare const clipboard: typeof Clipboard;

const pages = barePages();
let page: Page;
beforeAll(async () => {
  const built = await build({
    entryPoints: [path.join(import.meta.dirname, 'clipboard.ts')],
    bundle: true,
    format: 'iife',
    globalName: 'clipboard',
    write: false,
  });
  page = await pages.take();
  // Only a page from a safe place may write to the clipboard.
  await page.route('https://kovi-reader.localhost/', (route) =>
    route.fulfill({ contentType: 'text/html', body: '<p>read</p><textarea>typed</textarea>' }),
  );
  await page.goto('https://kovi-reader.localhost/');
  await page.context().grantPermissions(['clipboard-read', 'clipboard-write']);
  await page.addScriptTag({ content: built.outputFiles[0]!.text });
});
afterAll(pages.close);

// The actions are functions because `page` is assigned only in beforeAll. In the last case the cut
// takes nothing from plain text, so the slow copy is not overtaken.
it.each([
  ['what a key copies', 'typed', () => page.keyboard.press('Control+c')],
  ['what is cut', 'typed', () => page.keyboard.press('Control+x')],
  ['what a button copies', 'pressed', () => page.evaluate(() => clipboard.copyText('pressed'))],
  ['a later long copy', 'later', () => page.evaluate(() => clipboard.copyLater(Promise.resolve('later')))],
  ['itself where nothing could be cut', 'long', cutWhatIsOnlyRead],
])('a long copy that ends late leaves on the clipboard %s', async (_, left, take) => {
  const long = await page.evaluateHandle(() => {
    // Placeholders until the copy event, which puts the promise's resolver and the pending copy in
    // their place. The listener runs once, so a later Ctrl+C is an ordinary copy.
    const copy = { read: (_text: string) => {}, ended: Promise.resolve() };
    const begin = (event: Event) => {
      event.preventDefault();
      copy.ended = clipboard.copyLater(new Promise((resolve) => Object.assign(copy, { read: resolve })));
    };
    document.addEventListener('copy', begin, { once: true });
    return copy;
  });
  await page.locator('p').selectText();
  await page.keyboard.press('Control+c');
  const field = page.locator('textarea');
  await field.fill('typed');
  await field.selectText();
  await take();
  await long.evaluate((copy) => {
    copy.read('long');
    return copy.ended;
  });
  expect(await page.evaluate(() => navigator.clipboard.readText())).toBe(left);
});

async function cutWhatIsOnlyRead(): Promise<void> {
  await page.locator('p').selectText();
  await page.keyboard.press('Control+x');
}
