import {
  appendFileSync,
  chmodSync,
  mkdirSync,
  mkdtempSync,
  readFileSync,
  rmSync,
  writeFileSync,
} from 'node:fs';
import { tmpdir } from 'node:os';
import path from 'node:path';
import type { Page } from 'playwright-core';
import { afterAll, beforeAll, expect, it } from 'vitest';
import { epubOf } from '../books/epub.ts';
import { novel } from '../books/novel.ts';
import { removeFolder, shareApp, startApp } from '../harness.ts';
import { closeWindow, comesTo, type ShellWindow, settled } from './window.ts';

const shared = shareApp();
let folder: string;
beforeAll(() => {
  folder = mkdtempSync(path.join(tmpdir(), 'kovi-open-'));
});
afterAll(() => removeFolder(folder));

const write = (name: string, lines: readonly string[]) => {
  const file = path.join(folder, name);
  writeFileSync(file, lines.join('\n'));
  return file;
};
const numbered = (count: number, text = 'line') =>
  Array.from({ length: count }, (_, i) => `${text} ${i + 1}`);

const open = (page: Page, file: string) =>
  page.evaluate((file) => (window as unknown as ShellWindow).__openByPath(file), file);
const goTo = (page: Page, line: number) =>
  page.evaluate((line) => (window as unknown as ShellWindow).__textView.gotoLine(line), line);
const statusOf = (page: Page) => page.locator('#text-status').textContent();

it('comes back to a place near the end of a file that looked much shorter at first', async () => {
  // By its first lines it would have some thousands.
  const file = write('growing.log', [
    ...numbered(300, 'x'.repeat(2000)),
    ...numbered(900_000, 'and then many short ones'),
  ]);
  const userDataDir = mkdtempSync(path.join(folder, 'user-'));
  const first = await startApp({ args: [file], userDataDir });
  const page = await first.nextPage();
  await page.waitForFunction(() => /900,300 行/.test(document.querySelector('#text-status')!.textContent!));
  await goTo(page, 880_000);
  const line = await settled(page);
  expect(line).toContain('short ones');
  await closeWindow(page);
  await first.ended;
  const second = await startApp({ userDataDir });
  const again = await second.nextPage();
  await again.waitForFunction(() => /900,300 行/.test(document.querySelector('#text-status')!.textContent!));
  await comesTo(again, line);
});

it('tells of a change by another program, and reads again at the same place when asked to', async () => {
  const file = write('notes.txt', numbered(500));
  const page = await shared.open(file);
  await settled(page);
  await goTo(page, 200);
  await comesTo(page, 'line 201');
  appendFileSync(file, '\none more\nand another');
  await page.locator('#file-changed-refresh').click();
  await page.waitForFunction(() => /502 行/.test(document.querySelector('#text-status')!.textContent!));
  await comesTo(page, 'line 201');
  expect(await page.locator('#file-changed-bar').isVisible()).toBe(false);
  rmSync(file);
  await page.getByText('文件已不在原位置（被删除或移动）').waitFor();
  expect(await page.locator('#file-changed-refresh').isVisible()).toBe(false);
});

it('shows a file whole again after it was filtered, and in the look it was left in', async () => {
  const file = write('filtered.log', numbered(1000));
  const other = write('other.log', numbered(20));
  const page = await shared.open(file);
  await settled(page);
  await page.evaluate(() => (window as unknown as ShellWindow).__switchPreset('read'));
  await page.evaluate(() => (window as unknown as ShellWindow).__textView.applyFilter('00'));
  await page.getByText('（过滤后 1/10）').waitFor();
  await open(page, other);
  await page.getByText('第 1 行 / 20 行').waitFor();
  expect(await page.locator('#text-view').getAttribute('data-typeface')).toBe('mono');
  await open(page, file);
  await page.getByText('/ 1,000 行').waitFor();
  expect(await page.locator('#text-view').getAttribute('data-typeface')).toBe('serif');
  const views = JSON.parse(readFileSync(path.join(folder, '.kovi-reader/views.json'), 'utf8'));
  expect(views['filtered.log']).toEqual({ preset: 'read', diff: {} });
});

it('goes on with the rows of a filter when another file can not be shown', async () => {
  const lines = numbered(9000);
  const file = write('kept.log', lines);
  const page = await shared.open(file);
  await settled(page);
  await page.evaluate(() => (window as unknown as ShellWindow).__textView.applyFilter('7'));
  await open(page, write('broken.pdf', ['%PDF-1.4']));
  await page.getByText('无法打开《broken.pdf》').waitFor();
  const row = (at: number) => lines.filter((line) => line.includes('7'))[at]!;
  await goTo(page, 2000);
  await comesTo(page, row(2000));

  // The answer to an open that a later choice has overtaken never reaches the screen.
  await page.evaluate((file) => window.koviReader.reopen(file), file);
  await goTo(page, 900);
  await comesTo(page, row(900));
});

it('names what a new window was to show and cannot open', async () => {
  const page = await shared.open(path.join(folder, 'never there.txt'));
  await page.getByText('无法打开《never there.txt》：文件已不在原位置').waitFor();
});

it('closes the file and keeps the window, and says what it cannot open', async () => {
  const file = write('closing.txt', numbered(50));
  const page = await shared.open(file);
  await settled(page);
  expect(await open(page, path.join(folder, 'gone.txt'))).toBeNull();
  await page.getByText('无法打开这个文件：文件已不在原位置').waitFor();
  await page.getByRole('button', { name: '确定' }).click();
  expect(await page.title()).toBe('closing.txt — Kovi Reader');
  await page.evaluate(() => (window as unknown as ShellWindow).__lifecycle.closeFile());
  expect(await page.title()).toBe('澄页阅读器');
  expect(await page.evaluate(() => (window as unknown as ShellWindow).__lifecycle.openPath)).toBeNull();
  await page.locator('#welcome').waitFor();
  expect(await statusOf(page)).toBe('');
});

it('opens no file at the next start when the last ones were closed, one of them while it was still loading', async () => {
  const userDataDir = mkdtempSync(path.join(folder, 'user-'));
  const [text, book] = [write('closed.txt', numbered(50)), path.join(folder, 'closed.epub')];
  writeFileSync(book, epubOf(novel(500_000)));
  const app = await startApp({ args: [text], userDataDir });
  const page = await app.nextPage();
  await comesTo(page, 'line 1');
  const close = () => page.evaluate(() => document.getElementById('btn-close-file')!.click());
  const showsNoFile = (page: Page) => page.locator('#welcome').waitFor();
  await close();
  await showsNoFile(page);
  // In one turn: the main process has the answer within a moment.
  await page.evaluate(async (file) => {
    const late = (window as unknown as ShellWindow).__openByPath(file);
    document.getElementById('btn-close-file')!.click();
    await late;
  }, book);
  await showsNoFile(page);
  await closeWindow(page);
  await app.ended;
  await showsNoFile(await (await startApp({ userDataDir })).nextPage());
});

it('opens the file that is chosen in the one dialog that several presses show', async () => {
  const file = write('chosen.txt', numbered(50));
  const bin = path.join(folder, 'bin');
  mkdirSync(bin);
  const choice = path.join(folder, 'choice');
  writeFileSync(
    path.join(bin, 'zenity'),
    `#!/bin/sh\necho shown >> "${folder}/dialogs"\nsleep 0.3\ncat "${choice}"\n`,
  );
  chmodSync(path.join(bin, 'zenity'), 0o755);
  const userDataDir = mkdtempSync(path.join(folder, 'user-'));
  const app = await startApp({ userDataDir, env: { PATH: `${bin}:${process.env.PATH}` } });
  const page = await app.nextPage();
  writeFileSync(choice, file);
  await page.locator('#welcome-open-file').click({ clickCount: 3 });
  // Nothing is said above the chosen file of one that was clicked before.
  expect(await open(page, path.join(folder, 'gone.txt'))).toBeNull();
  await comesTo(page, 'line 1');
  expect(await page.locator('dialog[open]').count()).toBe(0);
  expect(readFileSync(path.join(folder, 'dialogs'), 'utf8')).toBe('shown\n');

  // It can't be read: the file that is shown stays the one that the next start opens.
  writeFileSync(choice, write('book.pdf', ['%PDF-1.4']));
  await page.evaluate(() => document.getElementById('btn-open')!.click());
  await page.getByText('无法打开《book.pdf》：文件已损坏，或者不是 PDF').waitFor();
  expect(await page.title()).toBe('chosen.txt — Kovi Reader');
  await page.waitForTimeout(100);
  await closeWindow(page);
  await app.ended;
  const again = await startApp({ userDataDir });
  await comesTo(await again.nextPage(), 'line 1');
});

it('opens a book and a text that were dropped without a place on the disk', async () => {
  const page = await shared.open();
  const drop = async (name: string, content: Buffer) => {
    await page.evaluate(
      ([name, bytes]) => {
        const dataTransfer = new DataTransfer();
        const content = Uint8Array.from(atob(bytes), (char) => char.charCodeAt(0));
        dataTransfer.items.add(new File([content], name));
        dispatchEvent(new DragEvent('drop', { dataTransfer, cancelable: true }));
      },
      [name, content.toString('base64')] as const,
    );
  };
  await drop('远方.epub', epubOf(novel(9000)));
  await expect.poll(() => page.title()).toBe('渡口 — Kovi Reader');
  await drop('短信.txt', Buffer.from('第一章\n\n雪落在渡口。'));
  await expect.poll(() => page.title()).toBe('短信 — Kovi Reader');
  expect(await page.locator('#content').textContent()).toContain('雪落在渡口。');
  await drop('坏的.epub', Buffer.from('no archive'));
  await page.getByText('无法打开《坏的.epub》：文件已损坏').waitFor();
  expect(await page.title()).toBe('短信 — Kovi Reader');
});
