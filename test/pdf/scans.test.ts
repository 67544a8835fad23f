/** PDF files whose pages are pictures: zooming them, searching them, and what is said of damaged ones. */
import { mkdtempSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import path from 'node:path';
import type { Page } from 'playwright-core';
import { afterAll, beforeAll, expect, it } from 'vitest';
import type { PdfView } from '../../src/renderer/pdf/pdf-view.ts';
import { removeFolder, shareApp } from '../harness.ts';
import type { ShellWindow } from '../shell/window.ts';
import { makePdf } from './make-pdf.ts';

type PdfWindow = ShellWindow & { readonly __pdfView: PdfView };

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

/** Counts the large pictures that the renderer decodes from now on. */
async function countDecoded(page: Page): Promise<() => Promise<number>> {
  const workers = page.workers().filter((worker) => worker.url().endsWith('/pdf.worker.js'));
  const counts = await Promise.all(
    workers.map((worker) =>
      worker.evaluateHandle(() => {
        const count = { decoded: 0 };
        const post = self.postMessage.bind(self) as (...message: readonly unknown[]) => void;
        self.postMessage = (...message: readonly unknown[]) => {
          if ((message[0] as { pictureBytes?: number }).pictureBytes) count.decoded++;
          post(...message);
        };
        return count;
      }),
    ),
  );
  return async () => {
    const values = await Promise.all(counts.map((count) => count.jsonValue()));
    return values.reduce((sum, { decoded }) => sum + decoded, 0);
  };
}

it('zooms with the pictures that were decoded, and keeps none of pages that were turned', async () => {
  const page = await app.open(write('scan.pdf', scanOf(6, 1100)));
  await expect.poll(() => page.locator('canvas.pdf-page').count()).toBe(2);
  const decoded = await countDecoded(page);
  const go = (act: (view: PdfView) => unknown) =>
    page.evaluate(
      (act) => new Function('view', `return (${act})(view)`)((window as unknown as PdfWindow).__pdfView),
      act.toString(),
    );
  await go((view) => view.setZoom(1.2));
  // The first of the two is cancelled.
  await go((view) => Promise.all([view.zoomIn(), view.zoomIn()]));
  expect(await decoded()).toBe(0);
  await go((view) => view.gotoPage(6));
  expect(await decoded()).toBe(2);
  await go((view) => view.gotoPage(1));
  expect(await decoded()).toBe(4);
});

it('shows a grey picture with a colour profile for coloured ones', async () => {
  const grey = { lines: [], picture: 4e4 };
  const page = await app.open(write('profile.pdf', makePdf([grey, { ...grey, profiled: true }])));
  await expect.poll(() => page.locator('canvas.pdf-page').count()).toBe(2);
  const [plain, profiled] = await page
    .locator('canvas.pdf-page')
    .evaluateAll((canvases) => canvases.map((canvas) => (canvas as HTMLCanvasElement).toDataURL()));
  expect(profiled === plain).toBe(true);
});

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
