/** What is kept about a folder's files: saved through the pages of the real application, checked on the disk. */
import { chmodSync, mkdtempSync, readdirSync, readFileSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import path from 'node:path';
import type { Page } from 'playwright-core';
import { afterAll, beforeAll, beforeEach, expect, it, onTestFinished } from 'vitest';
import type { ViewEntry } from '../../src/core/view/presets.ts';
import { type App, removeFolder, startApp } from '../harness.ts';
import { processesOf } from '../platform/processes.ts';
import { closeWindow, openIn, type ShellWindow, settled } from '../shell/window.ts';

let folder: string;
let books: string;
let userDataDir: string;
let novel: string;
let proto: string;

beforeAll(() => {
  folder = mkdtempSync(path.join(tmpdir(), 'kovi-kept-'));
});
beforeEach(() => {
  books = mkdtempSync(path.join(folder, '书架-'));
  userDataDir = mkdtempSync(path.join(folder, 'user-'));
  [novel, proto] = [path.join(books, '长夜.txt'), path.join(books, '__proto__')];
  const text = Array.from({ length: 3000 }, (_, i) => `第${i + 1}行`).join('\n');
  for (const file of [novel, proto]) writeFileSync(file, text);
});
afterAll(() => removeFolder(folder));

/** Every file below a folder, by its name. */
function filesIn(dir: string): Record<string, string> {
  const entries = readdirSync(dir, { recursive: true, withFileTypes: true });
  const files = entries.filter((entry) => entry.isFile());
  return Object.fromEntries(
    files.map(({ name, parentPath }) => [name, readFileSync(path.join(parentPath, name), 'utf8')]),
  );
}

const readingState = () => filesIn(path.join(userDataDir, 'state'));

async function start(): Promise<[App, Page]> {
  const app = await startApp({ args: [novel], userDataDir });
  const page = await app.nextPage();
  await settled(page);
  return [app, page];
}

const choose = (page: Page, density: string) =>
  page.evaluate((value) => (window as unknown as ShellWindow).__setOption('density', value), density);
const look = (page: Page) => page.locator('#text-view').getAttribute('data-density');

/** Two windows on one folder, each with a file of its own. */
async function startTwo(): Promise<[App, Page, Page]> {
  const [app, left] = await start();
  await left.evaluate((path) => window.koviReader.window.open({ kind: 'file', path }), proto);
  const right = await app.nextPage();
  await settled(right);
  return [app, left, right];
}

it('stores the places of two windows that save and close at once', async () => {
  const [app, left, right] = await startTwo();
  const saveAndClose = (page: Page, file: string, line: number) =>
    page.evaluate(
      ([file, line]) => {
        void window.koviReader.project.savePosition(file, { kind: 'text', line });
        void window.koviReader.window.close();
      },
      [file, line] as const,
    );
  await Promise.all([saveAndClose(left, novel, 1200), saveAndClose(right, proto, 2100)]);
  expect(await app.ended).toBe(0);
  const { 'positions.json': positions, ...others } = readingState();
  expect(Object.keys(others)).toEqual(['root.json']);
  expect(Object.entries(JSON.parse(positions!).positions)).toEqual([
    ['__proto__', { kind: 'text', line: 2100 }],
    ['长夜.txt', { kind: 'text', line: 1200 }],
  ]);
});

it('keeps the display options that two windows choose for two files of one folder', async () => {
  const [, left, right] = await startTwo();
  const storedDensities = () => {
    const entries = Object.entries<ViewEntry>(JSON.parse(filesIn(books)['views.json'] ?? '{}'));
    return entries.map(([name, { diff }]) => `${name} ${diff.density}`).sort();
  };
  await choose(left, 'loose');
  await expect.poll(storedDensities).toEqual(['长夜.txt loose']);
  await choose(right, 'normal');
  await expect.poll(storedDensities).toEqual(['__proto__ normal', '长夜.txt loose']);
});

it('shows the look that another window has chosen once a person takes it, and asks no second time', async () => {
  const [, left, right] = await startTwo();
  await openIn(right, novel);
  await settled(right);
  await choose(left, 'loose');
  await expect.poll(() => filesIn(books)['views.json']).toContain('loose');
  await choose(right, 'normal');
  await right.getByText('显示设置在其他窗口被修改，本地改动尚未落盘').waitFor();
  await right.locator('#conflict-reload').click();
  await expect.poll(() => look(right)).toBe('loose');
  expect(await right.locator('#btn-conflict').isVisible()).toBe(false);
  expect(filesIn(books)['views.json']).toContain('loose');
});

it('keeps a look that the folder refuses for the next start, and tells it once', async () => {
  // Stands for a folder without the right to write, which no folder is to an administrator.
  writeFileSync(path.join(books, '.kovi-reader'), '');
  const [app, page] = await start();
  const told = page.getByText('显示设置未落盘（项目拒绝或越界），本地已保留');
  await choose(page, 'normal');
  await told.waitFor();
  expect(await page.locator('#conflict-banner button:visible').allTextContents()).toEqual(['稍后处理']);
  await page.locator('#conflict-dismiss').click();
  await choose(page, 'loose');
  await settled(page);
  expect(await told.isVisible()).toBe(false);
  await closeWindow(page);
  await app.ended;
  const [, next] = await start();
  expect(await look(next)).toBe('loose');
});

it('writes nothing into a folder that is only read, and needs no right to', async () => {
  chmodSync(books, 0o555);
  onTestFinished(() => chmodSync(books, 0o755));
  const before = readdirSync(books);
  const [app, page] = await start();
  const top = await settled(page);
  await page.mouse.move(400, 400);
  await page.mouse.wheel(0, 9000);
  expect(await settled(page)).not.toBe(top);
  await closeWindow(page);
  expect(await app.ended).toBe(0);
  expect(readdirSync(books)).toEqual(before);
  expect(Object.keys(readingState()).sort()).toEqual(['positions.json', 'root.json']);
  expect(app.output()).not.toContain('写入失败');
});

it.runIf(process.platform === 'linux')('writes what pages have said when the browser dies', async () => {
  const [app, page] = await start();
  const main = app.process.pid!;
  const browser = processesOf(userDataDir).filter((pid) => pid !== main);
  // The reply to the last request comes when the main process has heard them all, long before they are written.
  await page.evaluate(async (folder) => {
    const { project, window: own } = window.koviReader;
    for (let n = 0; n < 40; n++) void project.savePosition(`${folder}/${n}.txt`, { kind: 'text', line: n });
    await own.isMaximized();
  }, books);
  for (const pid of browser) process.kill(pid, 'SIGKILL');
  expect(await app.ended).toBe(1);
  const { positions } = JSON.parse(readingState()['positions.json']!);
  expect(Object.keys(positions).filter((name) => /^\d+\.txt$/.test(name))).toHaveLength(40);
});

it('leaves each file whole when the application is killed while pages save', async () => {
  const [app, page] = await start();
  await page.evaluate(async (file) => {
    const { project } = window.koviReader;
    const rows = Array.from({ length: 50_000 }, (_, line) => [line, 0, 9]);
    const save = (n: number) =>
      Promise.all([
        project.savePosition(file, { kind: 'text', line: n }),
        project.saveFog(file, [...rows, [n, 0, 1]]),
        project.saveView(file, { preset: 'read', diff: { fogRadius: `${n}` } }),
      ]);
    await save(1);
    const saveOn = (n: number): Promise<unknown> => save(n).then(() => saveOn(n + 1));
    void saveOn(2);
  }, novel);
  await page.waitForTimeout(100);
  app.process.kill('SIGKILL');
  await app.ended;
  const files = { ...readingState(), ...filesIn(books) };
  for (const name of ['positions.json', 'fog.json', 'views.json']) {
    expect(files[name]).toMatch(/\}\n$/);
    JSON.parse(files[name]!);
  }
});
