import { chmodSync, mkdtempSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import path from 'node:path';
import type { Page } from 'playwright-core';
import { afterAll, beforeAll, describe, expect, it } from 'vitest';
import { findBrowser } from '../../src/platform/find-browser.ts';
import { removeFolder, shareApp, startApp } from '../harness.ts';
import { closeWindow, comesTo, type ShellWindow, settled } from './window.ts';

const running = shareApp();
let folder: string;
let novel: string;
let notes: string;
/** A browser on a screen that shows everything larger. */
let scaledBrowser: string;
beforeAll(() => {
  folder = mkdtempSync(path.join(tmpdir(), 'kovi-place-'));
  novel = path.join(folder, '长夜.txt');
  notes = path.join(folder, '笔记.md');
  scaledBrowser = path.join(folder, 'browser');
  const lines = Array.from({ length: 4000 }, (_, i) =>
    i % 50 === 0 ? `第${i / 50 + 1}章` : `　　第${i + 1}句。${'雪下了一夜，灯火未眠。'.repeat((i * 7) % 5)}`,
  );
  writeFileSync(novel, lines.join('\n'));
  writeFileSync(
    notes,
    lines.map((line, i) => (i % 50 === 0 ? `\n## ${line}\n` : `${line.trim()}\n`)).join('\n'),
  );
  writeFileSync(scaledBrowser, `#!/bin/sh\nexec "${findBrowser()}" --force-device-scale-factor=1.25 "$@"\n`);
  chmodSync(scaledBrowser, 0o755);
});
afterAll(() => removeFolder(folder));

/** As a person reads on: with the wheel over the text. */
async function readOn(page: Page, pixels: number): Promise<string> {
  const before = await settled(page);
  await page.mouse.move(400, 400);
  await page.mouse.wheel(0, pixels);
  const line = await settled(page);
  expect(line).not.toBe(before);
  return line;
}

describe('a window that was closed in the middle of a file', () => {
  it.each<[name: string, environment: () => Record<string, string>, scale: number]>([
    ['as it stands', () => ({}), 1],
    ['on a screen at 125 %', () => ({ KOVI_BROWSER: scaledBrowser }), 1.25],
  ])('shows the same line at the next start, %s', async (_, environment, scale) => {
    const userDataDir = mkdtempSync(path.join(folder, 'user-'));
    const env = environment();
    const first = await startApp({ args: [novel], userDataDir, env });
    const page = await first.nextPage();
    await settled(page);
    expect(await page.evaluate(() => devicePixelRatio)).toBe(scale);
    const line = await readOn(page, 30_000);
    await closeWindow(page);
    expect(await first.ended).toBe(0);

    const again = await (await startApp({ userDataDir, env })).nextPage();
    await comesTo(again, line);
    expect(await again.title()).toBe('长夜.txt — Kovi Reader');
  });

  it.each<[name: string, file: () => string, prepare: (page: Page) => Promise<unknown>]>([
    [
      'under a filter',
      () => novel,
      (page) => page.evaluate(() => (window as unknown as ShellWindow).__textView.applyFilter('雪')),
    ],
    [
      'in the reading preset',
      () => novel,
      (page) => page.evaluate(() => void (window as unknown as ShellWindow).__switchPreset('read')),
    ],
    [
      'rendered as a document',
      () => notes,
      async (page) => {
        await page.locator('#view-mode-seg [data-mode="markdown"]').click();
        await page.locator('#markdown-view h2').first().waitFor();
      },
    ],
  ])('shows the line of the file that was read %s, when it is opened again', async (_, file, prepare) => {
    const page = await running.open(file());
    await settled(page);
    await prepare(page);
    const line = await readOn(page, 20_000);
    await Promise.all([page.waitForEvent('close'), closeWindow(page)]);
    // A document is rendered after its text has shown.
    await comesTo(await running.open(file()), line);
  });
});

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
  await expect.poll(() => place(page), { timeout: 15_000 }).toEqual(left);
  await closeWindow(page);
  await first.ended;

  const second = await startApp({ userDataDir });
  const again = await second.nextPage();
  await expect.poll(() => place(again), { timeout: 15_000 }).toEqual(left);
});

it('loses at most a moment of reading when the process is killed', async () => {
  const userDataDir = mkdtempSync(path.join(folder, 'user-'));
  const first = await startApp({ args: [novel], userDataDir });
  const page = await first.nextPage();
  const line = await readOn(page, 30_000);
  await page.waitForTimeout(1000);
  first.process.kill('SIGKILL');
  await first.ended;
  const second = await startApp({ userDataDir });
  await comesTo(await second.nextPage(), line);
});

it('keeps the places of two windows on one folder apart', async () => {
  const userDataDir = mkdtempSync(path.join(folder, 'user-'));
  const app = await startApp({ args: [novel], userDataDir });
  const left = await app.nextPage();
  await left.evaluate((file) => window.koviReader.window.open({ kind: 'file', path: file }), notes);
  const right = await app.nextPage();
  const places = [await readOn(left, 10_000), await readOn(right, 20_000)];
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
