// A file that is closed and opened again goes on where it was left.
import type { Page } from 'playwright-core';
import { it } from 'vitest';
import { shareApp } from '../harness.ts';
import { readingFiles, readOn } from './reading-on.ts';
import { closeWindow, comesTo, type ShellWindow, settled } from './window.ts';

const app = shareApp();
const { novel, notes } = readingFiles();

it.each<[name: string, file: string, prepare: (page: Page) => Promise<unknown>]>([
  [
    'under a filter',
    novel,
    (page) => page.evaluate(() => (window as unknown as ShellWindow).__textView.applyFilter('雪')),
  ],
  [
    'in the reading preset',
    novel,
    (page) => page.evaluate(() => void (window as unknown as ShellWindow).__switchPreset('read')),
  ],
  [
    'rendered as a document',
    notes,
    async (page) => {
      await page.locator('#view-mode-seg [data-mode="markdown"]').click();
      await page.locator('#markdown-view h2').first().waitFor();
    },
  ],
])('shows the line of the file that was read %s', async (_, file, prepare) => {
  const page = await app.open(file);
  await settled(page);
  await prepare(page);
  const line = await readOn(page, 20_000);
  await Promise.all([page.waitForEvent('close'), closeWindow(page)]);
  // A document is rendered after its text has shown.
  await comesTo(await app.open(file), line);
});
