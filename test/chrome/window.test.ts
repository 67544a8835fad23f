/** The window's own parts, in the real application: keys, menus, settings, and what is dropped on it. */
import { mkdirSync, mkdtempSync, readFileSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import path from 'node:path';
import type { Page } from 'playwright-core';
import { afterAll, beforeAll, expect, it } from 'vitest';
import { removeFolder, shareApp } from '../harness.ts';

const app = shareApp();
let folder: string;
let novel: string;
beforeAll(() => {
  folder = mkdtempSync(path.join(tmpdir(), 'kovi-chrome-'));
  novel = path.join(folder, '长夜.txt');
  mkdirSync(path.join(folder, '随笔'));
  writeFileSync(novel, Array.from({ length: 400 }, (_, i) => `第${i + 1}句。`).join('\n'));
  writeFileSync(path.join(folder, '随笔', '冬日.txt'), '雪');
});
afterAll(() => removeFolder(folder));

async function open(file?: string, sign = file === undefined ? '最近工作区' : ' / 400 行'): Promise<Page> {
  const page = await app.open(file);
  await page.getByText(sign).waitFor();
  return page;
}

const scrollTop = (page: Page) => page.evaluate(() => document.querySelector('#text-view')!.scrollTop);

it('reads the file again on Ctrl+R and F5, and never the page, also from inside a field', async () => {
  const growing = path.join(folder, '日记.txt');
  writeFileSync(growing, '句。\n'.repeat(400));
  const page = await open(growing);
  await page.evaluate(() => document.body.classList.add('same-page'));
  writeFileSync(growing, '句。\n'.repeat(401));
  await page.keyboard.press('Control+r');
  await page.getByText('第 1 行 / 401 行').waitFor();
  await page.keyboard.press('Control+b');
  await page.locator('#ft-filter').focus();
  for (const press of ['Control+r', 'F5', 'Control+Shift+r']) await page.keyboard.press(press);
  await page.waitForTimeout(300);
  expect(await page.locator('body.same-page').count()).toBe(1);
});

it('leaves the keys of an input method alone', async () => {
  const page = await open(novel);
  await page.keyboard.press('Control+b');
  const filter = page.locator('#ft-filter');
  await filter.focus();
  const driver = await page.context().newCDPSession(page);
  await driver.send('Input.imeSetComposition', { text: 'dong', selectionStart: 4, selectionEnd: 4 });
  await page.keyboard.press('Escape');
  expect(await filter.evaluate((field) => field === document.activeElement)).toBe(true);
  expect(await page.locator('#file-tree-list').textContent()).toContain('长夜');
  await driver.send('Input.insertText', { text: '冬日' });
  await page.locator('#file-tree-list').getByText('冬日').waitFor();
  await page.keyboard.press('Escape');
  expect(await filter.evaluate((field) => field === document.activeElement)).toBe(false);
});

it('lets a press do one thing: the part with the focus comes first', async () => {
  const page = await open(novel);
  await page.keyboard.press('Control+b');
  await page.locator('#file-tree-list').focus();
  await page.keyboard.press('ArrowDown');
  await page.keyboard.press('Alt');
  await page.keyboard.press('ArrowDown');
  await page.keyboard.press('Escape');
  expect(await scrollTop(page)).toBe(0);

  await page.locator('#text-view').focus();
  await page.keyboard.press('ArrowDown');
  await expect.poll(() => scrollTop(page)).toBeGreaterThan(0);
  const place = await scrollTop(page);

  await page.mouse.move(400, 20);
  await page.locator('#btn-settings').click();
  await page.locator('#set-theme').click();
  await page.keyboard.press('Escape');
  await page.keyboard.press('Alt');
  expect(await page.locator('.menu.open').count()).toBe(0);
  expect(await page.locator('#settings-modal').isVisible()).toBe(true);
  await page.keyboard.press('PageDown');
  expect(await scrollTop(page)).toBe(place);
  await page.locator('#settings-close').focus();
  await page.keyboard.press('Escape');
  expect(await page.locator('#settings-modal').isVisible()).toBe(false);

  await page.keyboard.press('F11');
  await page.locator('body.win-maximized').waitFor();
  await page.keyboard.press('F11');
  await page.locator('body:not(.win-maximized)').waitFor();
});

it('chooses files by keyboard alone, and gives the keys to the one that opens', async () => {
  const page = await open(novel);
  await page.keyboard.press('Control+b');
  await page.locator('#file-tree-list:focus').waitFor();
  await page.keyboard.press('Escape');
  await page.locator('#text-view:focus').waitFor();

  await page.locator('#ft-filter').fill('冬');
  await page.locator('#file-tree-list').getByText('冬').waitFor();
  await page.keyboard.press('Enter');
  await page.getByText('第 1 行 / 1 行').waitFor();
  await page.locator('#text-view:focus').waitFor();

  await page.locator('#ft-filter').fill('长');
  await page.locator('#file-tree-list').getByText('长').click();
  await page.getByText(' / 400 行').waitFor();
  await page.keyboard.press('Home');
  await expect.poll(() => scrollTop(page)).toBe(0);
  await page.keyboard.press('Space');
  await expect.poll(() => scrollTop(page)).toBeGreaterThan(0);
});

it('keeps what is edited, and saves nothing, when Escape answers the question about it', async () => {
  const letter = path.join(folder, '信.txt');
  writeFileSync(letter, '见字如面');
  const page = await open(letter, ' / 1 行');
  await page.keyboard.press('Control+e');
  await page.locator('#edit-input:focus:read-write').waitFor();
  await page.keyboard.type('未寄出：');
  await page.keyboard.press('Control+b');
  await page.locator('#file-tree-list').getByText('长夜').click();
  await page.locator('#unsaved-dialog').waitFor();
  await page.keyboard.press('Escape');
  await page.locator('#unsaved-dialog').waitFor({ state: 'hidden' });
  await page.waitForTimeout(300);
  expect(await page.locator('#edit-input').inputValue()).toBe('未寄出：见字如面');
  expect(readFileSync(letter, 'utf8')).toBe('见字如面');
});

it('has menus for keyboard and pointer, which say why something is not possible', async () => {
  const page = await open();
  const focused = () => page.evaluate(() => document.activeElement?.textContent);
  await page.keyboard.press('Alt');
  expect(await focused()).toBe('打开文件…Ctrl+O');
  await page.keyboard.press('ArrowLeft');
  expect(await focused()).toBe('检查更新…');
  await page.keyboard.press('ArrowRight');
  await page.keyboard.press('ArrowUp');
  expect(await focused()).toBe('新窗口Ctrl+Shift+N');
  const refresh = page.getByRole('menuitem', { name: '从磁盘重新读取' });
  expect(await refresh.isDisabled()).toBe(true);
  expect(await refresh.getAttribute('title')).toBe('请先打开一个文件');
  await page.keyboard.press('Escape');
  expect(await page.locator('.menu.open').count()).toBe(0);
  await page.keyboard.press('Alt+r');
  expect(await page.locator('.menu.open').count()).toBe(0);

  await page.getByRole('button', { name: '文件', exact: true }).click();
  await page.getByRole('button', { name: '帮助' }).hover();
  await page.getByRole('menuitem', { name: '关于澄页阅读器' }).click();
  expect(await page.locator('#about-version').textContent()).toMatch(/^版本 \d/);
});

it('opens what is dropped on it: a file, and a folder as the workspace', async () => {
  const page = await open();
  const driver = await page.context().newCDPSession(page);
  const drop = async (file: string) => {
    for (const type of ['dragEnter', 'dragOver', 'drop'] as const) {
      const data = { items: [], files: [file], dragOperationsMask: 1 };
      await driver.send('Input.dispatchDragEvent', { type, x: 300, y: 300, data });
    }
  };
  await drop(path.join(folder, '随笔'));
  await page.locator('#file-tree-list').getByText('冬日').waitFor();
  expect(await page.locator('#welcome').isVisible()).toBe(true);
  await drop(novel);
  await expect.poll(() => page.title()).toBe('长夜.txt — Kovi Reader');
  expect(await page.locator('body.drop-here').count()).toBe(0);
  // Let go while it crosses from one element into another, a file is taken only by one that has said so by then.
  const isTaken = await page.evaluate(() => {
    const dataTransfer = new DataTransfer();
    dataTransfer.items.add(new File(['雪'], '雪.txt'));
    return !document.body.dispatchEvent(
      new DragEvent('dragenter', { dataTransfer, bubbles: true, cancelable: true }),
    );
  });
  expect(isTaken).toBe(true);
});

it('has a menu of its own in text fields', async () => {
  const page = await app.open();
  await page.evaluate(() => {
    const field = document.createElement('input');
    field.id = 'field';
    field.style.cssText = 'position: fixed; top: 50%; left: 50%; z-index: 9';
    field.value = '雪落';
    document.body.prepend(field);
    field.select();
  });
  for (const command of ['剪切', '粘贴', '粘贴']) {
    await page.click('#field', { button: 'right' });
    await page.click(`.field-menu >> text=${command}`);
  }
  await expect.poll(() => page.inputValue('#field')).toBe('雪落雪落');
  await page.click('#field', { button: 'right' });
  await page.keyboard.press('Escape');
  expect(await page.locator('.field-menu').count()).toBe(0);
});

it('changes theme and text size in every window', async () => {
  const page = await open(novel);
  await page.keyboard.press('Control+Shift+N');
  const other = await app.nextPage();
  await other.getByText('最近工作区').waitFor();
  const look = (window: Page) =>
    window.evaluate(() => {
      const { fontSize } = getComputedStyle(document.querySelector('#text-view')!);
      const { backgroundColor } = getComputedStyle(document.body);
      return { fontSize, backgroundColor };
    });
  await other.keyboard.press('Control+,');
  await other.locator('#set-theme').selectOption('夜间');
  await other.locator('#set-size').selectOption('大');
  const wanted = { fontSize: '15px', backgroundColor: 'rgb(22, 21, 15)' };
  await expect.poll(() => look(other)).toEqual(wanted);
  await expect.poll(() => look(page)).toEqual(wanted);
});
