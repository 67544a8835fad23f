// A page that hosts one view, in the real browser at any device scale.
import { copyFileSync, mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import path from 'node:path';
import { pathToFileURL } from 'node:url';
import { build } from 'esbuild';
import type { Page } from 'playwright-core';
import { barePages } from '../browser.ts';
import type { Harness } from './page.ts';

declare global {
  /** Of the page: only functions handed to `evaluate` see it. */
  var harness: Harness;
}

export interface TestWindow {
  /** Of the pages with one scale there is only the one opened last. */
  open(query: string, scale?: number): Promise<Page>;
  close(): Promise<void>;
}

/** `folder` holds the page: its document, `page.ts` and `page.css`. */
export async function startWindow(folder = import.meta.dirname): Promise<TestWindow> {
  const built = mkdtempSync(path.join(tmpdir(), 'kovi-view-'));
  await build({
    entryPoints: [path.join(folder, 'page.ts'), path.join(folder, 'page.css')],
    outdir: path.join(built, 'out'),
    bundle: true,
    logLevel: 'warning',
  });
  copyFileSync(path.join(folder, 'index.html'), path.join(built, 'index.html'));

  const pages = barePages();
  return {
    async open(query, scale = 1) {
      const page = await pages.take({ height: 820, scale });
      page.on('pageerror', (error) => console.error(error));
      await page.goto(`${pathToFileURL(path.join(built, 'index.html'))}?${query}`);
      return page;
    },
    async close() {
      await pages.close();
      rmSync(built, { recursive: true, force: true });
    },
  };
}
