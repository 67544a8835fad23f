/**
 * The one origin of every page, answered by this process from the built files: no server, no port. It is a secure
 * context and the same in every run, so that page storage lasts. No other document ever loads into a window of ours:
 * it would find the bridge there.
 */

import { readFile } from 'node:fs/promises';
import path from 'node:path';
import type { PageFacts } from '../bridge/transport.ts';
import { type AnswersAhead, type PageStart, START_ELEMENT } from '../bridge/wire/messages.ts';
import { createValueCodec } from '../bridge/wire/values.ts';
import { mayFail } from '../core/app/faults.ts';
import type { Session } from './browser/connection.ts';
import type { Events } from './browser/protocol.ts';
import { byteText } from './page/byte-text.ts';
import type { Desktop, OriginRequest, OriginResponse } from './types.ts';

export const ORIGIN = 'https://kovi-reader.localhost';

/**
 * Where the browser's first window begins. Docks group windows by a name that the browser makes of host and path of such an
 * address, so they are those of all windows. Nobody answers there: the window is led on before that shows.
 */
export const FIRST_ADDRESS = 'http://kovi-reader.localhost/';

/** Speaks to this process through a binding, which has to be there before the script runs. */
const FIRST_SCRIPT = '/bridge.js';

/** Nothing comes from anywhere else, whatever a document says. */
const CONTENT_POLICY = Object.entries({
  'default-src': "'none'",
  'script-src': "'self' 'wasm-unsafe-eval'",
  'worker-src': "'self'",
  'style-src': "'self' 'unsafe-inline'",
  'img-src': "'self' blob: data:",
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
  '.ttf': 'font/ttf',
  '.wasm': 'application/wasm',
  // Fonts, character maps and colours of the PDF renderer.
  '.pfb': 'application/octet-stream',
  '.bcmap': 'application/octet-stream',
  '.icc': 'application/vnd.iccprofile',
};

const codec = createValueCodec(byteText);

export interface OriginOptions {
  readonly pageDir: string;
  readonly facts: PageFacts;
  readonly paper: () => string;
  /** What the document at this address brings along. */
  readonly answersAheadFor: (url: URL) => AnswersAhead;
  readonly pageOfFrame: (frameId: string) => OriginRequest['page'];
  /** Settles when the page in this frame can be spoken to: none of its scripts runs before. */
  readonly attached: (frameId: string) => Promise<void>;
}

export interface Origin {
  /** From here on every document passes through this process. */
  guard(browser: Session): Promise<void>;
  readonly serve: Desktop['serve'];
}

export function createOrigin(options: OriginOptions): Origin {
  const { pageDir, facts, pageOfFrame } = options;
  const routes = new Map<string, Parameters<Desktop['serve']>[1]>();
  const read = createReader(pageDir);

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
    if (url.pathname === '/') {
      const start = { facts, answers: options.answersAheadFor(url).filter(canTravel) };
      return page(await read(path.join(pageDir, 'index.html')), options.paper(), start);
    }
    // Only this script has to wait: the page's others run after it.
    if (url.pathname === FIRST_SCRIPT) await options.attached(frameId);
    // `URL` has resolved dots; an encoded separator would still climb out of the folder.
    const file = path.join(pageDir, decodeURIComponent(url.pathname));
    const contentType = CONTENT_TYPES[path.extname(file)];
    if (!file.startsWith(pageDir + path.sep) || !contentType) return null;
    return { body: await read(file), contentType };
  }

  async function respond(browser: Session, paused: Events['Fetch.requestPaused']): Promise<void> {
    const { requestId } = paused;
    const response = await answer(paused).catch(mayFail);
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
      browser.on('Fetch.requestPaused', (paused) => void respond(browser, paused).catch(mayFail));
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

/** An answer that has no text is left out: the page asks for it and is told why. */
function canTravel(answer: AnswersAhead[number]): boolean {
  try {
    codec.encode(answer);
    return true;
  } catch {
    return false;
  }
}

/** The page's document with its colour, and with what its first script reads. */
function page(html: Buffer, paper: string, start: PageStart): OriginResponse {
  // As data the text stands as it is, but for what would end the element.
  const data = codec.encode(start).replaceAll('<', '\\u003c');
  const whole = html
    .toString()
    .replace('<html', () => `<html style="--paper: ${paper}; background: ${paper}"`)
    .replace('<head>', () => `<head><script type="application/json" id="${START_ELEMENT}">${data}</script>`);
  return { body: Buffer.from(whole), contentType: CONTENT_TYPES['.html']! };
}

/** Reads built files. The first window finds its own in memory: they are read while the browser starts. */
function createReader(pageDir: string): (file: string) => Promise<Buffer> {
  const ahead = new Map<string, Buffer>();
  const readAhead = async (name: string) => {
    const file = path.join(pageDir, name);
    const content = await readFile(file);
    ahead.set(file, content);
    return content.toString();
  };
  // What is missing here is read when it is asked for, and fails there.
  readAhead('index.html')
    .then((html) =>
      Promise.all([...html.matchAll(/(?:src|href)="([^"#]+)"/g)].map(([, name]) => readAhead(name!))),
    )
    .catch(mayFail);
  return async (file) => {
    const early = ahead.get(file);
    ahead.delete(file);
    return early ?? readFile(file);
  };
}
