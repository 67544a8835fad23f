// Who only hears the window is told where a step has led, and reads on by what the accessibility tree says.
import { mkdtempSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import path from 'node:path';
import type { Page } from 'playwright-core';
import { afterAll, beforeAll, expect, it } from 'vitest';
import type { PdfView } from '../../src/renderer/pdf/pdf-view.ts';
import { epubOf } from '../books/epub.ts';
import { removeFolder, shareApp } from '../harness.ts';
import type { ShellWindow } from '../shell/window.ts';
import { FACES, show, writeFiles } from './faces.ts';

/**
 * Only types: both objects are set by the application in its page, and are used inside `evaluate`.
 */
declare const window: ShellWindow & { readonly __pdfView: PdfView };

const app = shareApp();
let folder: string;
beforeAll(() => {
  folder = mkdtempSync(path.join(tmpdir(), 'kovi-listening-'));
  writeFiles(folder);
});
afterAll(() => removeFolder(folder));

/**
 * Asks for name and file together, as a name can occur twice. Without a file it finds only a face
 * that has none.
 */
const face = (wanted: string, file?: string) =>
  FACES.find((each) => each.name === wanted && each.file === file)!;
/**
 * What is to be spoken is put into this one element, maybe a moment after the key, so it is
 * polled.
 */
const heard = (page: Page) => expect.poll(() => page.locator('#heard').textContent());

it('says the hit, the line and the change to which a key has led', async () => {
  const page = await app.open();
  await show(page, folder, face('hits in it', 'poem.txt'));
  // The field hears its row.
  const field = page.locator('#text-search');
  await field.press('Escape');
  await page.keyboard.press('F3');
  await heard(page).toBe('第 5 行 夜来风雨声，花落知多少。');
  await page.keyboard.press('Control+g');
  await page.keyboard.type('3');
  await page.keyboard.press('Enter');
  await heard(page).toBe('第 3 行 The third line has three words.');
  await show(page, folder, face('two texts'));
  await page.keyboard.press('n');
  await heard(page).toContain('新第 5 行：夜来风雨声，花落知多少。，改为 夜来风雨声，花落知几何。');
});

it('leads on from the end of a chapter, and with the pages of a PDF file that are read', async () => {
  const page = await app.open();
  await show(page, folder, face('a book', 'novel.epub'));
  await page.keyboard.press('PageDown');
  await heard(page).toBe('第二章，第 2 页，共 2 页');
  await page.keyboard.press('PageUp');
  // The event is sent straight to the link, which needn't be visible or in reach of a mouse for
  // that.
  await page.getByRole('link', { name: '下一章：第二章' }).dispatchEvent('click');
  await page.getByRole('heading', { name: '第二章' }).waitFor();

  await show(page, folder, face('a PDF file', 'pages.pdf'));
  await page.locator('.pdf-text-layer').nth(1).waitFor({ state: 'attached' });
  await page.evaluate(() => document.querySelectorAll('.pdf-text-layer')[1]!.scrollIntoView());
  // Pages count from 0 here, so this is the second.
  await expect.poll(() => page.evaluate(() => window.__pdfView.page)).toBe(1);
});

it('calls the rest of a chapter that is laid out in stretches no next chapter', async () => {
  const file = path.join(folder, 'long.epub');
  // 300 paragraphs of 900 characters each, so long that the chapter isn't laid out in one go.
  const long = { title: '第一章', paragraphs: new Array(300).fill('雪落在渡口。'.repeat(150)) };
  writeFileSync(
    file,
    epubOf({ title: '渡口', chapters: [long, { title: '第二章', paragraphs: ['船家走了。'] }] }),
  );
  const page = await app.open(file);
  // Inside the chapter the link says to read on; the next chapter is named only after it has been
  // followed.
  await page.getByRole('link', { name: '接着读' }).dispatchEvent('click');
  await page.getByRole('link', { name: '下一章：第二章' }).waitFor();
});
