/*
 * Drives single windows through their views of a file: JSON, rendered Markdown, the reading preset
 * and the editor. Each test writes its own file into a folder shared by the suite, opens it,
 * presses keys or clicks, and then reads the status line, the visible text or the state of an
 * element. Some close the page and open the file again to see that a choice was remembered. Since
 * views are drawn with a delay, most checks poll or wait first, and a few fixed pauses give a late
 * drawing the chance to do harm.
 */
import { mkdtempSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import path from 'node:path';
import type { Page } from 'playwright-core';
import { afterAll, beforeAll, expect, it } from 'vitest';
import { removeFolder, shareApp } from '../harness.ts';
import { type ShellWindow, settled } from './window.ts';

const app = shareApp();
let folder: string;
beforeAll(() => {
  folder = mkdtempSync(path.join(tmpdir(), 'kovi-modes-'));
});
afterAll(() => removeFolder(folder));

const checkJson = (page: Page) => page.evaluate(() => (window as unknown as ShellWindow).__runJsonLint());
/**
 * Returns the polling assertion and not a text: the matcher that the caller adds is retried until
 * the status fits, and has to be awaited.
 */
const statusOf = (page: Page) => expect.poll(() => page.locator('#text-status').textContent());

it('tells who asks for broken JSON its fault, shows it once mended, and comes back to that view', async () => {
  const file = path.join(folder, 'list.json');
  // Column 16 is the bracket behind the surplus comma, which itself stands in column 15.
  writeFileSync(file, '{"list": [1, 2,]}');
  const page = await app.open(file);
  await settled(page);
  await page.keyboard.press('Control+j');
  await statusOf(page).toBe(
    '未能切到JSON模式：第 1 行第 16 列：数组最后一项后面多了逗号 —— 先处理这个错误再展开',
  );

  writeFileSync(file, '{"list": [1, 2]}');
  await page.keyboard.press('F5');
  // The mended text must be on screen before the mode is asked for again. Expanded, it has 6 rows:
  // two braces, the line that opens the list, two numbers and the closing bracket.
  await expect.poll(() => settled(page)).toBe('1 1{"list": [1, 2]}');
  await page.keyboard.press('Control+j');
  await statusOf(page).toMatch(/^JSON 模式 · 6 行/);
  await page.close();
  const again = await app.open(file);
  await statusOf(again).toMatch(/^JSON 模式 · 6 行/);
});

it('checks JSON as a whole: the button counts, the status line tells the first fault, the view goes there', async () => {
  const rows = Array.from({ length: 900 }, (_, i) => `{"id": ${i}}`);
  const file = path.join(folder, 'rows.jsonl');
  writeFileSync(file, [...rows, '{"id": }', '{"a": 1, "a": 2}', '{"id"}'].join('\n'));
  const page = await app.open(file);
  const button = page.locator('#json-issues');
  await settled(page);
  await checkJson(page);
  await statusOf(page).toMatch(/^第 901 行第 \d+ 列：.* · 另有 1 处$/);
  expect(await settled(page)).toMatch(/^8\d\d /);
  expect(await button.isVisible()).toBe(false);
  await page.keyboard.press('Control+j');
  await button.click();
  await expect.poll(() => button.textContent()).toBe('⚠ 2 个语法错误 · 1 提示');
});

it('marks the faults of JSON as soon as that is chosen, and again when the file comes back', async () => {
  const file = path.join(folder, 'broken.json');
  writeFileSync(file, '{\n  "list": [1, 2,]\n}');
  const page = await app.open(file);
  await settled(page);
  await page.keyboard.press('Control+,');
  await page.locator('[data-option="jsonLint"]').getByText('标出语法错误').click();
  await statusOf(page).toMatch(/^第 2 行第 \d+ 列：/);
  expect(await page.locator('.json-error').textContent()).toContain('list');
  await page.close();
  // Nothing is chosen in this second window, so the mark can only come from the remembered option.
  const again = await app.open(file);
  await again.locator('.json-error').waitFor();
});

it('shows the panel beside the lines, never beside the rendered document', async () => {
  const file = path.join(folder, 'notes.md');
  writeFileSync(file, '# 标题\n\n正文\n');
  const page = await app.open(file);
  const panel = page.locator('#side-panel');
  const document_ = page.locator('#markdown-view');
  await settled(page);
  await page.keyboard.press('Control+,');
  await page.keyboard.press('Control+m');
  await document_.waitFor();
  expect(await panel.isVisible()).toBe(false);
  // The same key that opened the panel brings it back here and puts the rendered document away.
  await page.keyboard.press('Control+,');
  await panel.waitFor();
  expect(await document_.isVisible()).toBe(false);
});

it('offers the reading preset until a preset is chosen, and begins there with the first line', async () => {
  const novel = path.join(folder, 'novel.txt');
  writeFileSync(
    novel,
    `第一章　雪夜\n\n${`　　${'雪落在渡口的第三天，船家终于把灯点上了。'.repeat(4)}\n`.repeat(200)}`,
  );
  const page = await app.open(novel);
  const offer = page.locator('#suggest-bar');
  await offer.waitFor();
  await page.locator('#view-mode-seg [data-mode="plain"]').click();
  await offer.waitFor({ state: 'hidden' });
  await page.locator('#view-mode-seg [data-mode="read"]').click();
  await settled(page);
  // Distance by which the first line lies above the top of its grandparent box: a box at 100 and a
  // line at 120 give -20, which passes, while a line at 90 gives 10 and would mean that the view
  // begins further down.
  const above = await page
    .locator('#text-view .line')
    .first()
    .evaluate((line) => {
      return (
        line.parentElement!.parentElement!.getBoundingClientRect().top - line.getBoundingClientRect().top
      );
    });
  expect(above).toBeLessThanOrEqual(0);
});

it('leads from a rendered document to a line and to a search, also while it is still rendered', async () => {
  const file = path.join(folder, 'long.md');
  writeFileSync(file, Array.from({ length: 4000 }, (_, i) => `第 ${i + 1} 段，**雪**。`).join('\n\n'));
  const page = await app.open(file);
  const document_ = page.locator('#markdown-view');
  const field = page.locator('#text-search:focus');
  await settled(page);
  await page.keyboard.press('Control+m');
  await page.keyboard.press('Control+f');
  await field.waitFor();
  // The search was asked for without waiting for the rendering. The pause lets a late rendering
  // finish, which must neither cover the lines nor take the focus.
  await page.waitForTimeout(1500);
  expect([await document_.isVisible(), await field.isVisible()]).toEqual([false, true]);

  await page.keyboard.press('Escape');
  await page.keyboard.press('Escape');
  await page.keyboard.press('Control+m');
  await document_.waitFor();
  await page.keyboard.press('Control+g');
  await page.keyboard.type('4001');
  await page.keyboard.press('Enter');
  await expect.poll(() => settled(page)).toContain('第 2001 段');
  await page.keyboard.press('Control+f');
  await field.waitFor();
  expect(await document_.isVisible()).toBe(false);
});

it('leaves the keyboard to the text that is edited, and offers it no other view', async () => {
  const file = path.join(folder, 'edited.md');
  writeFileSync(file, `${'一段，**雪**。\n\n'.repeat(4000)}`);
  const page = await app.open(file);
  await settled(page);
  await page.keyboard.press('Control+m');
  await page.keyboard.press('Control+e');
  const field = page.locator('#edit-input');
  // Focus alone is not enough: `:read-write` matches only once the field accepts input, and keys
  // typed earlier could be lost.
  await page.locator('#edit-input:focus:read-write').waitFor();
  await page.waitForTimeout(1500);
  await page.keyboard.type('新');
  await expect.poll(() => field.inputValue()).toMatch(/^新/);
  await page.locator('.menu-trigger', { hasText: '视图' }).click();
  const offered = await page.locator('.menu.open .menu-item').allTextContents();
  expect(offered.join()).toContain('阅读');
  expect(offered.join()).not.toMatch(/Markdown|JSON/);

  // Left, it is the rendered document again, and the status bar says so.
  for (const key of ['Escape', 'Control+z', 'Escape']) await page.keyboard.press(key);
  await expect.poll(() => page.locator('#view-mode-seg .on').textContent()).toBe('Markdown');
});
