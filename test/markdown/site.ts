// Serves the Markdown page to an installed browser as the application does: pictures through the main process's own
// answer, and nothing from anywhere else. What the page asks of other hosts is written down and refused.
import { mkdtempSync, readFileSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import path from 'node:path';
import { build } from 'esbuild';
import type { Page, Request } from 'playwright-core';
import { answerLocalPicture } from '../../src/main/picture/local-pictures.ts';
import { LOCAL_PICTURE_PATH, REMOTE_PICTURE_PATH } from '../../src/parsers/markdown/pictures.ts';
import { barePages } from '../browser.ts';

const ORIGIN = 'https://kovi-reader.localhost';

export interface MarkdownSite {
  /** A folder of its own for the documents of the test. */
  readonly folder: string;
  readonly page: Page;
  readonly foreignRequests: Request[];
  /** The addresses for which the main process was asked, in vain. */
  readonly remotePictures: string[];
  close(): Promise<void>;
}

export async function startMarkdownSite(): Promise<MarkdownSite> {
  const { outputFiles } = await build({
    entryPoints: {
      page: path.join(import.meta.dirname, 'page.ts'),
      'markdown.worker': path.resolve(import.meta.dirname, '../../src/renderer/markdown/markdown.worker.ts'),
      markdown: path.resolve(import.meta.dirname, '../../src/renderer/markdown/markdown.css'),
    },
    bundle: true,
    format: 'esm',
    outdir: '/',
    write: false,
  });
  const bundled = (name: string) => outputFiles.find((file) => file.path.endsWith(name))!.text;
  const folder = mkdtempSync(path.join(tmpdir(), '文档 '));
  const pages = barePages();
  const page = await pages.take({ height: 900 });
  const foreignRequests: Request[] = [];
  const remotePictures: string[] = [];

  await page.route('**', async (route, request) => {
    const url = new URL(request.url());
    if (url.origin !== ORIGIN) {
      foreignRequests.push(request);
      return route.abort();
    }
    if (url.pathname === LOCAL_PICTURE_PATH) {
      const picture = await answerLocalPicture(url);
      if (!picture) return route.abort();
      return route.fulfill({ contentType: picture.contentType, body: Buffer.from(picture.body) });
    }
    if (url.pathname === REMOTE_PICTURE_PATH) {
      remotePictures.push(url.searchParams.get('address')!);
      return route.fulfill({ contentType: 'text/plain; charset=utf-8', body: '没有网络' });
    }
    if (url.pathname.endsWith('.js')) {
      return route.fulfill({ contentType: 'text/javascript', body: bundled(url.pathname) });
    }
    const style = `<style>body { position: relative; height: 100vh; margin: 0 } ${bundled('markdown.css')}</style>`;
    const body = `<!doctype html><html lang="zh-CN">${style}<body><script type="module" src="/page.js"></script>`;
    return route.fulfill({ contentType: 'text/html; charset=utf-8', body });
  });
  await page.exposeFunction('readLines', (file: string, start: number, count: number) => ({
    // Lines of a Windows file end with a carriage return, which may still stand there.
    lines: readFileSync(file, 'utf8')
      .split('\n')
      .slice(start, start + count),
  }));
  await page.goto(ORIGIN);
  await page.waitForFunction(() => 'markdownPage' in globalThis);

  return {
    folder,
    page,
    foreignRequests,
    remotePictures,
    async close() {
      await pages.close();
      rmSync(folder, { recursive: true, force: true });
    },
  };
}
