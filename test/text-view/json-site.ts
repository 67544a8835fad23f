// Serves the page of the text view with its modes to the bare browser.
import path from 'node:path';
import { build } from 'esbuild';
import type { Page } from 'playwright-core';
import { barePages } from '../browser.ts';
import type { JsonFileName } from './json-files.ts';
import type { JsonHarness } from './json-page.ts';

declare global {
  /** Of the page: only functions handed to `evaluate` see it. */
  var jsonHarness: JsonHarness;
}

const SITE = 'http://text-view.localhost/';
/**
 * The names it asks for are the entry names of the build below with their endings; a renamed entry
 * must be renamed here too.
 */
const DOCUMENT = `<!doctype html><meta charset="utf-8">
  <link rel="stylesheet" href="page.css"><link rel="stylesheet" href="markdown.css">
  <div id="text-view" tabindex="0"></div><script type="module" src="json-page.js"></script>`;

export interface JsonSite {
  /** There is only the one opened last. */
  open(file: JsonFileName): Promise<Page>;
  close(): Promise<void>;
}

/**
 * Bundles the page, its two workers and its styles once; each page opened later is served from
 * that one result.
 */
export async function startJsonSite(): Promise<JsonSite> {
  const folder = import.meta.dirname;
  const source = path.resolve(folder, '../../src/renderer');
  // Nothing is written to disk. With the root as output folder, an output has a path such as
  // /json-page.js, which is what the route compares with the path of a request.
  const { outputFiles } = await build({
    entryPoints: {
      'json-page': `${folder}/json-page.ts`,
      'json.worker': `${source}/json/json.worker.ts`,
      'markdown.worker': `${source}/markdown/markdown.worker.ts`,
      page: `${folder}/page.css`,
      markdown: `${source}/markdown/markdown.css`,
    },
    bundle: true,
    format: 'esm',
    outdir: '/',
    write: false,
  });
  const pages = barePages();
  return {
    close: pages.close,
    async open(file) {
      const page = await pages.take({ width: 1100, height: 700 });
      // Has to be in place before `goto`, since no server stands behind the address and the route
      // answers everything under it.
      await page.route(`${SITE}**`, (route) => {
        const { pathname } = new URL(route.request().url());
        const body = outputFiles.find((output) => output.path === pathname)?.text;
        const contentType = pathname.endsWith('.css') ? 'text/css' : 'text/javascript';
        // A path without an output gets the HTML document, which is how the page itself is served.
        return route.fulfill(body ? { contentType, body } : { contentType: 'text/html', body: DOCUMENT });
      });
      await page.goto(`${SITE}?file=${file}`);
      // The harness is set by the last statement of the page's module; only after that can `rest`
      // be called, which lets the first reads finish before a test starts.
      await page.waitForFunction(() => 'jsonHarness' in window);
      await page.evaluate(() => jsonHarness.rest());
      return page;
    },
  };
}

/** What stands at the top of the screen: line number and text. */
export const topRow = (page: Page) =>
  page.evaluate(async () => {
    await jsonHarness.rest();
    return jsonHarness.rows()[0]!;
  });

/**
 * The promise is awaited in the page and its result is sent back, so tests can match on what the
 * switch reported.
 */
export const switchTo = (page: Page, mode: string) =>
  page.evaluate((mode) => jsonHarness.modes.setViewMode(mode), mode);
