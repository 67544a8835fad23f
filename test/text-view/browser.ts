// The page of the text view in the real browser, at any device scale.
import { mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import path from 'node:path';
import { pathToFileURL } from 'node:url';
import { build } from 'esbuild';
import type { Page } from 'playwright-core';
import { startBrowser } from '../browser.ts';
import type { Harness } from './page.ts';

declare global {
  /** Of the page: only functions handed to `evaluate` see it. */
  var harness: Harness;
}

const folder = import.meta.dirname;

export interface TestWindow {
  open(query: string, scale?: number): Promise<Page>;
  close(): Promise<void>;
}

export async function startWindow(): Promise<TestWindow> {
  const built = mkdtempSync(path.join(tmpdir(), 'kovi-text-view-'));
  await build({
    entryPoints: [path.join(folder, 'page.ts'), path.join(folder, 'page.css')],
    outdir: path.join(built, 'out'),
    bundle: true,
    logLevel: 'warning',
  });
  const document = '<!doctype html><meta charset="utf-8"><link rel="stylesheet" href="out/page.css">';
  const body = '<div id="text-view"></div><script src="out/page.js"></script>';
  writeFileSync(path.join(built, 'index.html'), `${document}${body}`);

  const browser = await startBrowser();
  return {
    async open(query, scale = 1) {
      const page = await browser.newPage({
        viewport: { width: 1280, height: 820 },
        deviceScaleFactor: scale,
      });
      page.on('pageerror', (error) => console.error(error));
      await page.goto(`${pathToFileURL(path.join(built, 'index.html'))}?${query}`);
      return page;
    },
    async close() {
      await browser.close();
      rmSync(built, { recursive: true, force: true });
    },
  };
}
