/** PDF files whose pages are pictures: searching them, and what is said of damaged ones. */
import { mkdtempSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import path from 'node:path';
import { afterAll, beforeAll, it } from 'vitest';
import { removeFolder, shareApp } from '../harness.ts';
import { makePdf } from './make-pdf.ts';

const app = shareApp();
let folder: string;
beforeAll(() => {
  folder = mkdtempSync(path.join(tmpdir(), 'kovi-scans-'));
});
afterAll(() => removeFolder(folder));

function write(name: string, content: Buffer): string {
  const file = path.join(folder, name);
  writeFileSync(file, content);
  return file;
}

const scanOf = (pages: number, side: number) =>
  makePdf(Array.from({ length: pages }, () => ({ lines: [], picture: 4e4, claimedSide: side })));

it('says what it can’t show of a scan that was cut off', async () => {
  // Files for the web tell at their beginning where their pages are listed.
  const head = Buffer.from('%PDF-1.7\ntrailer<</Root 1 0 R>>\n');
  const whole = scanOf(2, 200);
  const page = await app.open(write('cut.pdf', Buffer.concat([head, whole.subarray(0, whole.length / 4)])));
  await page.locator('[data-page="0"]', { hasText: '这一页有内容已损坏，没有显示' }).waitFor();
  await page.locator('[data-page="1"]', { hasText: '这一页无法显示' }).waitFor();
});

it('says that a scan has no text to search', async () => {
  const page = await app.open(write('plain scan.pdf', scanOf(1, 200)));
  await page.locator('canvas.pdf-page').waitFor();
  await page.keyboard.press('Control+f');
  await page.keyboard.type('租金');
  await page.locator('#pdf-search-count', { hasText: '文件里没有文字，可能是扫描件' }).waitFor();
});

it('opens no file without pages', async () => {
  const page = await app.open(write('empty.pdf', makePdf([])));
  await page.getByText('无法打开《empty.pdf》：文件里一页也没有').waitFor();
});
