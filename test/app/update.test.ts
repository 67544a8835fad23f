/*
 * Runs an application bundled from a test entry against a local server that plays the update
 * source. The installer is a small shell script, and a script named zenity catches the message
 * boxes; both leave files behind that the tests read. The server looks at manifest and cutAt on
 * each request, so a test can change what is offered while the application runs, and beforeEach
 * puts both back.
 */
import { spawn } from 'node:child_process';
import { createHash } from 'node:crypto';
import { once } from 'node:events';
import { chmodSync, existsSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { createServer, type Server } from 'node:http';
import type { AddressInfo } from 'node:net';
import { tmpdir } from 'node:os';
import path from 'node:path';
import { build } from 'esbuild';
import type { Page } from 'playwright-core';
import { afterAll, beforeAll, beforeEach, expect, it } from 'vitest';
import { watForBundler } from '../../scripts/wat.mjs';
import { removeFolder, startApp } from '../harness.ts';
import { ROOT } from '../launch.ts';

/**
 * Writes its arguments to a file named ran beside itself. The long comment after it makes the
 * download large enough to be cut in the middle.
 */
const INSTALLER = Buffer.from(`echo "$@" > "$(dirname "$0")/ran"\n${'#'.repeat(200_000)}`);

let folder: string;
let server: Server;
let base: string;
let manifest: Record<string, unknown>;
/** How many bytes of the installer arrive before the connection breaks. */
let cutAt: number;

beforeAll(async () => {
  folder = mkdtempSync(path.join(tmpdir(), 'kovi-update-'));
  // The bundle is an ES module, which has no require of its own; the banner supplies one for
  // bundled code that still calls it.
  await build({
    bundle: true,
    format: 'esm',
    platform: 'node',
    target: 'es2023',
    absWorkingDir: ROOT,
    entryPoints: ['test/fixtures/update-main.ts'],
    outfile: path.join(folder, 'main.mjs'),
    plugins: [watForBundler],
    banner: {
      js: "import { createRequire as __createRequire } from 'node:module'; const require = __createRequire(import.meta.url);",
    },
  });
  // Stands before the system's own: writes down what it shows and presses the first button.
  writeFileSync(path.join(folder, 'zenity'), `#!/bin/sh\necho "$@" >> ${folder}/boxes\n`);
  // Without the right to execute it, the search through PATH would pass this script over.
  chmodSync(path.join(folder, 'zenity'), 0o755);

  server = createServer((request, response) => {
    if (request.url!.startsWith('/latest.json?t=')) return response.end(JSON.stringify(manifest));
    // Announces the full length even when less is sent, so the client can tell a broken connection
    // from a short file.
    response.setHeader('content-length', INSTALLER.length);
    if (cutAt >= INSTALLER.length) return response.end(INSTALLER);
    // Breaks the connection only after the first part has been written out.
    return response.write(INSTALLER.subarray(0, cutAt), () => response.destroy());
  });
  // Port 0 lets the system choose a free one, which is known only once the server listens.
  await once(server.listen(0, '127.0.0.1'), 'listening');
  base = `http://127.0.0.1:${(server.address() as AddressInfo).port}`;
});
afterAll(async () => {
  server.close();
  await removeFolder(folder);
});

beforeEach(() => {
  const sha256 = createHash('sha256').update(INSTALLER).digest('hex');
  // The running version is 1.9.0. Compared as text, 1.10.0 would come before it, so the offer also
  // checks that the parts are compared as numbers.
  manifest = { version: '1.10.0', notes: '更快', url: `${base}/Setup.exe`, sha256, size: INSTALLER.length };
  cutAt = INSTALLER.length;
  rmSync(path.join(folder, 'boxes'), { force: true });
});

/**
 * TMPDIR points to the test's folder, so the update is unpacked below it and the script's trace
 * can be found.
 */
const installed = () => path.join(folder, 'kovi-reader-update', 'ran');
const boxes = () => readFileSync(path.join(folder, 'boxes'), 'utf8');

const start = () =>
  startApp({
    main: path.join(folder, 'main.mjs'),
    cwd: ROOT,
    args: [`--update-base=${base}/`],
    env: { PATH: `${folder}:${process.env.PATH}`, TMPDIR: folder },
  });

/** Asks for an update in a page that, as ours do, refuses its close at first. */
const update = (page: Page) =>
  page.evaluate(async () => {
    const phases: string[] = [];
    // Notes a phase only when it changes: download, download, ready becomes download, ready. Each
    // call has its own list, so several updates on one page do not mix.
    window.koviReader.update.onProgress(({ phase }) => phases.at(-1) !== phase && phases.push(phase));
    addEventListener('beforeunload', (event) => {
      if (document.title !== 'agreed') event.preventDefault();
    });
    const { status, version, error } = await window.koviReader.update.check();
    return { status, version, error, phases };
  });

const agreeToClose = (page: Page) =>
  page.evaluate(() => {
    document.title = 'agreed';
    // Closes in a later task, so that evaluate can still answer before the page goes.
    setTimeout(() => window.close());
  });

it('installs a new version once the last window has gone', async () => {
  const app = await start();
  const page = await app.nextPage();
  // The error is undefined here, which toEqual treats like a missing key.
  expect(await update(page)).toEqual({
    status: 'installing',
    version: '1.10.0',
    phases: ['download', 'ready'],
  });
  expect(existsSync(installed())).toBe(false);
  await agreeToClose(page);
  expect(await app.ended).toBe(0);
  await expect
    .poll(() => existsSync(installed()) && readFileSync(installed(), 'utf8'))
    .toBe('/S --updated\n');
  expect(boxes()).toMatch(/发现新版本 1\.10\.0（当前 1\.9\.0）[\s\S]*更快/);
});

it('installs nothing that is not whole, and nothing while a window stays open', async () => {
  const app = await start();
  const page = await app.nextPage();
  const failed = (error: string) => ({
    status: 'error',
    version: '1.10.0',
    error,
    phases: ['download', 'error'],
  });

  const whole = manifest;
  // All bytes arrive, but their digest differs from the one in the manifest.
  manifest = { ...whole, sha256: '0'.repeat(64) };
  expect(await update(page)).toEqual(failed('安装包 sha256 与清单不一致，已丢弃'));
  manifest = whole;
  cutAt = 70_000;
  expect(await update(page)).toEqual(failed(expect.stringMatching(/^安装包下载中断：./)));
  expect(existsSync(path.join(folder, 'kovi-reader-update', 'Kovi-Reader-Setup-1.10.0.exe'))).toBe(false);

  cutAt = INSTALLER.length;
  expect(await update(page)).toMatchObject({ status: 'installing' });
  // The box must appear before the page agrees to close. Closing after that comes too late: the
  // application ends and the installer stays unused.
  await expect.poll(boxes).toContain('有窗口没有关闭');
  await agreeToClose(page);
  expect(await app.ended).toBe(0);
  expect(existsSync(installed())).toBe(false);
});

it('writes a report without opening a window', async () => {
  const report = path.join(folder, 'report.json');
  // Both runs write to the same report, so each has to replace what the one before left there.
  const run = async (...args: string[]) => {
    const command = [path.join(ROOT, 'dist/main.js'), `--user-data-dir=${folder}/data`, ...args];
    const child = spawn(process.execPath, [...command, `--update-report=${report}`], { stdio: 'ignore' });
    const [status] = await once(child, 'exit');
    return { status, report: JSON.parse(readFileSync(report, 'utf8')) };
  };
  expect(await run(`--update-base=${base}`)).toMatchObject({
    status: 0,
    report: { baseUrl: base, status: 'available', manifest: { version: '1.10.0' } },
  });
  expect(await run()).toMatchObject({ status: 2, report: { status: 'error', error: '尚未设置更新源' } });
});
