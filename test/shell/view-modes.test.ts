import { mkdtempSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import path from 'node:path';
import type { Page } from 'playwright-core';
import { afterAll, beforeAll, expect, it } from 'vitest';
import { removeFolder, startApp } from '../harness.ts';
import { closeWindow, settled } from './window.ts';

let folder: string;
beforeAll(() => {
  folder = mkdtempSync(path.join(tmpdir(), 'kovi-modes-'));
});
afterAll(() => removeFolder(folder));

const eventually = <T>(read: () => Promise<T>) => expect.poll(read, { timeout: 15_000 });
const statusOf = (page: Page) => eventually(() => page.locator('#text-status').textContent());

it('tells who asks for broken JSON its fault, shows it once mended, and comes back to that view', async () => {
  const file = path.join(folder, 'list.json');
  writeFileSync(file, '{"list": [1, 2,]}');
  const userDataDir = mkdtempSync(path.join(folder, 'user-'));
  const first = await startApp({ args: [file], userDataDir });
  const page = await first.nextPage();
  await settled(page);
  await page.keyboard.press('Control+j');
  await statusOf(page).toBe(
    '未能切到JSON模式：第 1 行第 16 列：数组最后一项后面多了逗号 —— 先处理这个错误再展开',
  );

  writeFileSync(file, '{"list": [1, 2]}');
  await page.keyboard.press('F5');
  await eventually(() => settled(page)).toBe('1 1{"list": [1, 2]}');
  await page.keyboard.press('Control+j');
  await statusOf(page).toMatch(/^JSON 模式 · 6 行/);
  await closeWindow(page);
  await first.ended;
  const again = await (await startApp({ userDataDir })).nextPage();
  await statusOf(again).toMatch(/^JSON 模式 · 6 行/);
});
