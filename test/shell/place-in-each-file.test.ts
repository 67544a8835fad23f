// The next start knows the place in each file, however it was shown.
import { mkdtempSync, writeFileSync } from 'node:fs';
import path from 'node:path';
import type { Page } from 'playwright-core';
import { expect, it } from 'vitest';
import { startApp } from '../harness.ts';
import { readingFiles, readOn } from './reading-on.ts';
import { closeWindow, comesTo, type ShellWindow, settled } from './window.ts';

const { folder, novel, notes } = readingFiles();

it.each(['markdown', 'json'])('comes back to the line of a short file that is long as %s', async (mode) => {
  const record = (i: number) => JSON.stringify({ id: i, tags: ['雪', '灯'], at: { x: i, y: [1, 2] } });
  const lines = Array.from({ length: 30 }, (_, i) =>
    mode === 'json' ? record(i) : `第${i}段。${'雪下了一夜，灯火未眠。'.repeat(40)}\n`,
  );
  const file = path.join(folder, mode === 'json' ? '记录.jsonl' : '短笔记.md');
  writeFileSync(file, lines.join('\n'));
  const userDataDir = mkdtempSync(path.join(folder, 'user-'));
  const place = (page: Page) =>
    page.evaluate(() => {
      const { viewMode, fileLine } = (window as unknown as ShellWindow).__textView;
      return { viewMode, fileLine };
    });

  const first = await startApp({ args: [file], userDataDir });
  const page = await first.nextPage();
  await settled(page);
  await page.locator(`#view-mode-seg [data-mode="${mode}"]`).click();
  await expect.poll(() => place(page)).toMatchObject({ viewMode: mode });
  await readOn(page, 3000);
  const left = await place(page);
  expect(left.fileLine).toBeGreaterThan(5);
  await page.evaluate(() => (window as unknown as ShellWindow).__fileChange.refresh());
  await expect.poll(() => place(page)).toEqual(left);
  await closeWindow(page);
  await first.ended;

  const second = await startApp({ userDataDir });
  const again = await second.nextPage();
  await expect.poll(() => place(again)).toEqual(left);
});

it('keeps the places of two windows on one folder apart', async () => {
  const userDataDir = mkdtempSync(path.join(folder, 'user-'));
  const app = await startApp({ args: [novel], userDataDir });
  const left = await app.nextPage();
  await left.evaluate((file) => window.koviReader.window.open({ kind: 'file', path: file }), notes);
  const right = await app.nextPage();
  const places = [await readOn(left, 10_000), await readOn(right, 20_000)] as const;
  await closeWindow(left);
  await right.waitForTimeout(200);
  await closeWindow(right);
  await app.ended;

  const again = await startApp({ userDataDir, args: [novel] });
  const first = await again.nextPage();
  await comesTo(first, places[0]);
  await first.evaluate((file) => void (window as unknown as ShellWindow).__openByPath(file), notes);
  await first.waitForFunction(() => document.title.startsWith('笔记'));
  await comesTo(first, places[1]);
});
