/** A part of the page alone, on the application's own markup, in the real browser: the test answers for everything else. */
import { readFileSync } from 'node:fs';
import path from 'node:path';
import { build } from 'esbuild';
import type { Page } from 'playwright-core';
import { barePages } from './browser.ts';
import { ROOT } from './launch.ts';

export interface Markup {
  /** There is only the one opened last. */
  open(): Promise<Page>;
  close(): Promise<void>;
}

/** What the entry exports is there in the page under the global name. */
export async function startMarkup(entry: string, globalName: string): Promise<Markup> {
  const built = await build({
    entryPoints: [entry],
    bundle: true,
    format: 'iife',
    globalName,
    // Workers stand beside a script, and this one has no place of its own.
    define: { 'import.meta.url': 'location.href' },
    write: false,
  });
  const html = readFileSync(path.join(ROOT, 'src/renderer/index.html'), 'utf8');
  const pages = barePages();
  return {
    close: pages.close,
    async open() {
      const page = await pages.take();
      await page.goto('about:blank');
      await page.setContent(html.replace(/<(script|link)[^>]*>(<\/script>)?/g, ''));
      await page.addScriptTag({ content: built.outputFiles[0]!.text });
      return page;
    },
  };
}
