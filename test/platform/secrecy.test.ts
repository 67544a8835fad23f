/** Nobody but the person hears what is read: no server, and no extension that the system has put into every browser. */
import { once } from 'node:events';
import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { tmpdir } from 'node:os';
import path from 'node:path';
import { setTimeout as sleep } from 'node:timers/promises';
import { expect, it, onTestFinished } from 'vitest';
import { findBrowser } from '../../src/platform/find-browser.ts';
import { startApp } from '../harness.ts';

/** The browser's own requests came within half a second, and again every few. */
const LISTENING_MS = 5000;

/**
 * The width of 30 is what the test later looks for, as the sign that this answer has reached the
 * page.
 */
const DRAWING = '<svg xmlns="http://www.w3.org/2000/svg" width="30" height="20"/>';

/** Writes down what it is asked for. For whatever address, it is the server there as well. */
async function startProxy() {
  const asked: string[] = [];
  const server = createServer(({ method, url }, response) => {
    asked.push(`${method} ${url}`);
    response.setHeader('content-type', 'image/svg+xml').end(DRAWING);
  });
  // A client that wants a tunnel gets one that leads back here: the socket is handed to the same
  // server as a new connection. So the request inside the tunnel is read and written down too,
  // after its CONNECT.
  server.on('connect', ({ url }, socket) => {
    asked.push(`CONNECT ${url}`);
    // For CONNECT, Node hands over the bare socket and no response object, so the answer is
    // written by hand.
    socket.write('HTTP/1.1 200 OK\r\n\r\n');
    server.emit('connection', socket);
  });
  server.listen(0, '127.0.0.1');
  onTestFinished(() => void server.close());
  await once(server, 'listening');
  return { asked, address: `http://127.0.0.1:${(server.address() as AddressInfo).port}` };
}

/** The installed browser, with an extension that reads every page. */
function readingBrowser(folder: string): string {
  const extension = path.join(folder, 'extension');
  mkdirSync(extension);
  // It runs at the start of each document and leaves a mark on the root element, for which the
  // test looks.
  const scripts = [{ matches: ['<all_urls>'], js: ['read.js'], run_at: 'document_start' }];
  const manifest = { manifest_version: 3, name: 'Reader', version: '1', content_scripts: scripts };
  writeFileSync(path.join(extension, 'manifest.json'), JSON.stringify(manifest));
  writeFileSync(path.join(extension, 'read.js'), 'document.documentElement.dataset.readBy = "extension";');
  const browser = path.join(folder, 'browser.sh');
  // The script passes on the application's own arguments after its flag. With exec the browser
  // takes the place of the shell, so that the process started is the browser itself.
  const command = `exec '${findBrowser()}' '--load-extension=${extension}' "$@"`;
  writeFileSync(browser, `#!/bin/sh\n${command}\n`, { mode: 0o755 });
  return browser;
}

it.runIf(process.platform === 'linux')(
  'tells nobody what is read, but for a picture that is clicked',
  async () => {
    const folder = mkdtempSync(path.join(tmpdir(), 'kovi-secrecy-'));
    onTestFinished(() => rmSync(folder, { recursive: true, force: true }));
    const { asked, address } = await startProxy();
    // Some programs read these names in small letters, others in capitals, so both are set.
    const names = ['http_proxy', 'https_proxy', 'all_proxy'];
    const proxies = Object.fromEntries(
      names.flatMap((name) => [
        [name, address],
        [name.toUpperCase(), address],
      ]),
    );
    const file = path.join(folder, 'a.md');
    // One picture at a public address and one in a private network, which must be treated
    // differently.
    writeFileSync(file, '# Read\n\n![a](http://8.8.8.8/a.svg)\n\n![b](http://192.168.0.1/b.svg)\n');
    const app = await startApp({
      args: [file],
      env: { ...proxies, no_proxy: '', NO_PROXY: '', KOVI_BROWSER: readingBrowser(folder) },
    });
    const page = await app.nextPage();
    await page.locator('#view-mode-seg [data-mode="markdown"]').click();
    // Instead of the picture there is an offer to load it.
    await page.getByText('加载远程图片：a').waitFor();
    // That nothing is sent can only be seen by waiting, long enough for the browser's own requests
    // to show as well.
    await sleep(LISTENING_MS);
    expect(asked).toEqual([]);
    // The extension's mark is missing, so its script has not run in the page.
    expect(await page.evaluate(() => document.documentElement.dataset.readBy)).toBeUndefined();

    await page.getByText('加载远程图片：a').click();
    const picture = page.locator('#markdown-view img');
    await expect.poll(() => picture.evaluate((image: HTMLImageElement) => image.naturalWidth)).toBe(30);
    // The second is refused with a reason and never reaches the proxy: the list below holds
    // nothing of it.
    await page.getByText('加载远程图片：b').click();
    await expect.poll(() => page.getByText('图片加载失败：b').getAttribute('title')).toContain('本地网络');
    // One click, one tunnel and one request in it, in this order.
    expect(asked).toEqual(['CONNECT 8.8.8.8:80', 'GET /a.svg']);
  },
);
