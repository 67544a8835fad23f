/*
 * Checks how the application ends on SIGTERM. One test stores settings just before the signal and
 * again in beforeunload, then reads them back from a second start on the same user data folder.
 * The other has a page that cancels its first close and must stay usable until it closes itself.
 */
import { mkdtempSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import path from 'node:path';
import { afterAll, beforeAll, expect, it } from 'vitest';
import { removeFolder, startApp } from '../harness.ts';

let folder: string;
beforeAll(() => {
  folder = mkdtempSync(path.join(tmpdir(), 'kovi-quit-'));
  writeFileSync(path.join(folder, 'a.txt'), 'text');
});
afterAll(() => removeFolder(folder));

it('keeps what is saved right before the end and while the window closes', async () => {
  const userDataDir = path.join(folder, 'data');
  const file = path.join(folder, 'a.txt');
  const before = await startApp({ userDataDir, args: [file] });
  await (await before.nextPage()).evaluate((path) => {
    addEventListener('beforeunload', () => {
      // The handler cannot wait for these calls while the page goes away, so the application has
      // to finish them before it exits.
      void window.koviReader.project.savePosition(path, { kind: 'text', line: 7 });
      void window.koviReader.prefs.set({ size: 'large' });
    });
    void window.koviReader.prefs.set({ theme: 'night' });
  }, file);
  before.process.kill('SIGTERM');
  expect(await before.ended).toBe(0);

  const after = await startApp({ userDataDir });
  const kept = await (await after.nextPage()).evaluate(
    async (path) => [
      await window.koviReader.prefs.load(),
      await window.koviReader.project.loadPosition(path),
    ],
    file,
  );
  // Theme and size were set by separate calls, so the second has to add to the first instead of
  // replacing it.
  expect(kept).toEqual([
    { theme: 'night', size: 'large' },
    { kind: 'text', line: 7 },
  ]);
});

it('goes on working when a page refuses to close', async () => {
  const app = await startApp();
  const page = await app.nextPage();
  await page.evaluate(() => {
    addEventListener('beforeunload', (event) => {
      // Cancels only the first close, so that the window.close() at the end gets through.
      if (document.title === 'refused') return;
      event.preventDefault();
      document.title = 'refused';
    });
  });
  app.process.kill('SIGTERM');
  await page.waitForFunction(() => document.title === 'refused');
  const file = path.join(folder, 'a.txt');
  const reply = await page.evaluate(async (path) => {
    await window.koviReader.reopen(path);
    return window.koviReader.window.reportPosition(null);
  }, file);
  expect(reply).toBe(true);
  await page.evaluate(() => void window.koviReader.window.close());
  expect(await app.ended).toBe(0);
});
