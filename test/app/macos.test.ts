/** What the application does of itself on macOS, on a machine that only says to be one. */
import { mkdtempSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import path from 'node:path';
import { setTimeout as pause } from 'node:timers/promises';
import { expect, it, onTestFinished } from 'vitest';
import { removeFolder, startApp } from '../harness.ts';

/**
 * Loaded by Node before the application's own code, which therefore sees the changed platform from
 * its first line. It is written without spaces, because NODE_OPTIONS is split at them.
 */
const MAC = "data:text/javascript,Object.defineProperty(process,'platform',{value:'darwin'})";

async function start(skip: (isOther: boolean) => void) {
  // Asks for the real platform, as only the started process is changed, and does so before
  // anything is created.
  skip(process.platform === 'win32');
  const folder = mkdtempSync(path.join(tmpdir(), 'kovi-mac-'));
  onTestFinished(() => removeFolder(folder));
  const file = path.join(folder, 'a.md');
  writeFileSync(file, '# 标题\n');
  const app = await startApp({ display: 'xvfb', args: [file], env: { NODE_OPTIONS: `--import=${MAC}` } });
  const page = await app.nextPage();
  await page.waitForFunction(() => document.body.classList.contains('has-book'));
  return { app, page };
}

it('leaves hiding and minimising to the system, and asks before it closes or quits', async ({ skip }) => {
  const { app, page } = await start(skip);
  await page.evaluate(() => {
    const seen: string[] = [];
    Object.assign(window, { seen });
    // Listens in the capture phase, before the page's other handlers have had their say, so it
    // reads the outcome in a timeout. Keys with longer names, such as Meta itself, are left out.
    const note = (press: KeyboardEvent) => {
      if (press.key.length === 1) setTimeout(() => seen.push(`${press.key} ${press.defaultPrevented}`));
    };
    addEventListener('keydown', note, true);
  });
  for (const key of ['Meta+m', 'Meta+h', 'Control+m']) await page.keyboard.press(key);
  await page.waitForFunction(() => document.body.classList.contains('markdown-mode'));
  expect(await page.evaluate(() => (window as unknown as { seen: string[] }).seen)).toEqual([
    ...['m false', 'h false', 'm true'],
  ]);

  await page.keyboard.press('Control+m');
  await page.keyboard.press('Meta+e');
  await page.locator('#edit-input').fill('改过的');
  const question = page.getByText('有未保存的更改');
  // The question is cancelled after closing, so that the window lives on for quitting. The second
  // question stays open and is answered below.
  for (const key of ['w', 'q']) {
    await page.keyboard.press(`Meta+${key}`);
    await question.waitFor();
    if (key === 'w') await page.getByRole('button', { name: '取消' }).click();
  }
  await page.getByRole('button', { name: '放弃更改' }).click();
  expect(await app.ended).toBe(0);
});

it('lives on without a window', async ({ skip }) => {
  const { app, page } = await start(skip);
  // The page may go away before the call is answered, and that rejection is expected.
  await page.evaluate(() => void window.koviReader.window.close()).catch(() => {});
  // An application that ends within a second and a half wins the race with its exit code.
  expect(await Promise.race([app.ended, pause(1500, 'lives')])).toBe('lives');
});

it('ends like any other application when its menu quits the browser', async ({ skip }) => {
  const { app, page } = await start(skip);
  // A session with the browser as a whole, since this command isn't for a single page. It may cut
  // its own connection before an answer comes.
  const browser = await page.context().browser()!.newBrowserCDPSession();
  await browser.send('Browser.close').catch(() => {});
  expect(await app.ended).toBe(0);
  expect(app.output()).not.toContain('意外');
});
