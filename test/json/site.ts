// Serves the JSON page with its worker to an installed browser.
import path from 'node:path';
import { build } from 'esbuild';
import type { Page } from 'playwright-core';
import { barePages } from '../browser.ts';

const SITE = 'http://json.localhost/';

/** `root` is the project's folder. */
export async function startJsonSite(root: string): Promise<{ page: Page; close: () => Promise<void> }> {
  // Nothing is written to disk. With "/" as the output folder the bundles are named "/page.js" and
  // "/json.worker.js", which match the path of a request.
  const { outputFiles } = await build({
    entryPoints: {
      page: path.join(root, 'test/json/page.ts'),
      'json.worker': path.join(root, 'src/renderer/json/json.worker.ts'),
    },
    bundle: true,
    format: 'esm',
    outdir: '/',
    write: false,
  });
  const pages = barePages();
  const page = await pages.take();
  // Must be in place before `goto`: the page, its script and its worker are all answered here,
  // without a server. Any path that matches no bundle gets the HTML.
  await page.route(`${SITE}**`, (route) => {
    const name = new URL(route.request().url()).pathname;
    const script = outputFiles.find((file) => name !== '/' && file.path.endsWith(name));
    if (script) return route.fulfill({ contentType: 'text/javascript', body: script.text });
    return route.fulfill({ contentType: 'text/html', body: '<script type="module" src="page.js"></script>' });
  });
  await page.goto(SITE);
  // The global is set at the very end of the page's script, after the large text has been built.
  await page.waitForFunction(() => 'jsonPage' in globalThis);
  return { page, close: () => pages.close() };
}
