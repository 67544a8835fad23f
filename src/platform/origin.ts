/**
 * The one origin of every page, answered by this process from the built files: no server, no port. It is a secure
 * context and the same in every run, so that page storage lasts. No other document ever loads into a window of ours:
 * it would find the bridge there.
 */
import { readFile } from 'node:fs/promises';
import path from 'node:path';
import type { PageFacts } from '../bridge/transport.ts';
import { FACTS_META } from '../bridge/wire/messages.ts';
import type { Session } from './browser/connection.ts';
import type { Events } from './browser/protocol.ts';
import type { Desktop, OriginRequest, OriginResponse } from './types.ts';

export const ORIGIN = 'https://kovi-reader.localhost';

/**
 * Remote pictures are allowed, since a person may ask for one: that none loads unasked is up to those who build
 * page content from documents.
 */
const CONTENT_POLICY = Object.entries({
  'default-src': "'none'",
  'script-src': "'self' 'wasm-unsafe-eval'",
  'worker-src': "'self'",
  'style-src': "'self' 'unsafe-inline'",
  'img-src': "'self' blob: data: https: http:",
  'font-src': "'self' blob: data:",
  'media-src': "'self' blob:",
  'connect-src': "'self' blob:",
  'base-uri': "'none'",
  'form-action': "'none'",
  'frame-ancestors': "'none'",
})
  .map((rule) => rule.join(' '))
  .join('; ');

const CONTENT_TYPES: Readonly<Record<string, string>> = {
  '.html': 'text/html; charset=utf-8',
  '.js': 'text/javascript; charset=utf-8',
  '.mjs': 'text/javascript; charset=utf-8',
  '.css': 'text/css; charset=utf-8',
  '.json': 'application/json; charset=utf-8',
  '.map': 'application/json; charset=utf-8',
  '.svg': 'image/svg+xml',
  '.png': 'image/png',
  '.woff2': 'font/woff2',
  '.wasm': 'application/wasm',
};

export interface OriginOptions {
  readonly pageDir: string;
  readonly facts: PageFacts;
  readonly pageOfFrame: (frameId: string) => OriginRequest['page'];
  /** No page loads before. */
  readonly ready: Promise<void>;
}

export interface Origin {
  /** From here on every document passes through this process. */
  guard(browser: Session): Promise<void>;
  readonly serve: Desktop['serve'];
}

export function createOrigin({ pageDir, facts, pageOfFrame, ready }: OriginOptions): Origin {
  const routes = new Map<string, Parameters<Desktop['serve']>[1]>();

  async function answer({
    request,
    resourceType,
    frameId,
  }: Events['Fetch.requestPaused']): Promise<OriginResponse | null> {
    const url = new URL(request.url);
    if (url.origin !== ORIGIN || (resourceType === 'Document' && url.pathname !== '/')) return null;
    for (const [prefix, route] of routes) {
      if (url.pathname.startsWith(prefix)) return route({ url, page: pageOfFrame(frameId) });
    }
    if (url.pathname !== '/') return builtFile(pageDir, url.pathname);
    await ready;
    return page(pageDir, facts);
  }

  async function respond(browser: Session, paused: Events['Fetch.requestPaused']): Promise<void> {
    const { requestId } = paused;
    const response = await answer(paused).catch(() => null);
    if (!response)
      return void (await browser.call('Fetch.failRequest', { requestId, errorReason: 'Aborted' }));
    await browser.call('Fetch.fulfillRequest', {
      requestId,
      responseCode: 200,
      responseHeaders: [
        { name: 'content-type', value: response.contentType },
        { name: 'content-security-policy', value: CONTENT_POLICY },
        { name: 'x-content-type-options', value: 'nosniff' },
      ],
      body: Buffer.from(response.body).toString('base64'),
    });
  }

  return {
    async guard(browser) {
      // A page that goes away takes its requests with it.
      browser.on('Fetch.requestPaused', (paused) => void respond(browser, paused).catch(() => {}));
      await browser.call('Fetch.enable', {
        patterns: [{ urlPattern: `${ORIGIN}/*` }, { urlPattern: '*', resourceType: 'Document' }],
      });
    },
    serve(prefix, route) {
      routes.set(prefix, route);
      return () => routes.delete(prefix);
    },
  };
}

/** The page's document with the facts that its first script reads. */
async function page(pageDir: string, facts: PageFacts): Promise<OriginResponse> {
  const html = await readFile(path.join(pageDir, 'index.html'), 'utf8');
  const content = JSON.stringify(facts).replaceAll('&', '&amp;').replaceAll('"', '&quot;');
  const withFacts = html.replace('<head>', () => `<head><meta name="${FACTS_META}" content="${content}">`);
  return { body: Buffer.from(withFacts), contentType: CONTENT_TYPES['.html']! };
}

async function builtFile(pageDir: string, pathname: string): Promise<OriginResponse | null> {
  // `URL` has resolved dots; an encoded separator would still climb out of the folder.
  const file = path.join(pageDir, decodeURIComponent(pathname));
  const contentType = CONTENT_TYPES[path.extname(file)];
  if (!file.startsWith(pageDir + path.sep) || !contentType) return null;
  return { body: await readFile(file), contentType };
}
