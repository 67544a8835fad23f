/**
 * Reading on for 20 s in a folder of which 20,000 files have been read: the processor time that the main process and the page
 * take, against that in a folder where this file is the first one. Linux alone tells it.
 */

import { mkdirSync, mkdtempSync, readFileSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import path from 'node:path';
import type { Page } from 'playwright-core';
import { FOG_FILENAME, POSITIONS_FILENAME, STATE_DIR } from '../src/core/project/stored-files.ts';
import { fileText } from '../src/core/project/stored-json.ts';
import { workspaceStateId } from '../src/main/project/frame.ts';
import { launchApp, removeFolder } from '../test/launch.ts';
import { settled } from '../test/shell/window.ts';

export const name = 'Reading on where 20,000 files have been read';

const READ_FILES = 20_000;
const READING_MS = 20_000;
/** Between two steps of the wheel, or two lines that the pointer passes: each time there is something new to be saved. */
const STEP_MS = 800;
/** In this unit Linux counts the time of processes. */
const TICK_MS = 10;

const WAYS = { scrolling: scroll, 'clearing fog': clearFog } as const;

export async function run(): Promise<void> {
  for (const [way, read] of Object.entries(WAYS)) {
    const first = await secondsOfReading(0, read);
    const many = await secondsOfReading(READ_FILES, read);
    const [more, all] = [many - first, many].map((seconds) => seconds.toFixed(1));
    console.log(
      `  ${way}: ${all} s of processor time (aim: at most 2), ${more} s more than with no other file`,
    );
  }
}

async function secondsOfReading(files: number, read: (page: Page) => Promise<void>): Promise<number> {
  const folder = mkdtempSync(path.join(tmpdir(), 'reading-state-'));
  const [books, userDataDir] = [path.join(folder, 'books'), path.join(folder, 'user-data')];
  const novel = path.join(books, '长夜.txt');
  mkdirSync(books);
  writeFileSync(novel, '雪下了一夜，灯火未眠，远处传来钟声。\n'.repeat(20_000));
  writeReadingState(path.join(userDataDir, STATE_DIR, workspaceStateId(books)), files);
  const app = await launchApp({ args: [novel], userDataDir, main: path.resolve('dist/main.js') });
  try {
    const page = await app.nextPage();
    if (read === clearFog) {
      await page.getByText('阅读▾').click();
      await page.getByRole('menuitem', { name: '迷雾' }).click();
      await page.locator('.fog-veil').first().waitFor();
    }
    await settled(page);
    const session = await page.context().browser()!.newBrowserCDPSession();
    const { processInfo } = await session.send('SystemInfo.getProcessInfo');
    const pages = processInfo.filter(({ type }) => type === 'renderer').map(({ id }) => id);
    const spent = () => [app.process.pid!, ...pages].reduce((sum, pid) => sum + processorSeconds(pid), 0);
    const before = spent();
    await read(page);
    return spent() - before;
  } finally {
    await app.stop();
    await removeFolder(folder);
  }
}

/** As the application itself writes it. */
function writeReadingState(folder: string, files: number): void {
  const nameOf = (n: number) => `丛书/第${n % 100}辑/${String(n).padStart(5, '0')}.txt`;
  const keys = Array.from({ length: files }, (_, n) => nameOf(n)).sort();
  const cleared = Array.from({ length: 9 }, (_, line) => [line, 0, 30 + line]);
  const kept = (what: unknown) => Object.fromEntries(keys.map((key) => [key, what]));
  const positions = kept({ kind: 'text', line: 1234 });
  mkdirSync(folder, { recursive: true });
  writeFileSync(path.join(folder, POSITIONS_FILENAME), fileText({ version: 1, positions }));
  writeFileSync(path.join(folder, FOG_FILENAME), fileText({ version: 1, fogs: kept(cleared) }));
}

async function scroll(page: Page): Promise<void> {
  await page.mouse.move(400, 300);
  for (const end = Date.now() + READING_MS; Date.now() < end; ) {
    await page.mouse.wheel(0, 100);
    await page.waitForTimeout(STEP_MS);
  }
}

/** Line by line, and on to the next screen. */
async function clearFog(page: Page): Promise<void> {
  for (const end = Date.now() + READING_MS; Date.now() < end; await page.mouse.wheel(0, 500)) {
    for (let y = 100; y < 600 && Date.now() < end; y += 20) {
      await page.mouse.move(y % 40 === 0 ? 200 : 600, y, { steps: 4 });
      await page.waitForTimeout(STEP_MS);
    }
  }
}

/** Of all threads of a process. */
function processorSeconds(pid: number): number {
  const fields = readFileSync(`/proc/${pid}/stat`, 'utf8').split(') ')[1]!.split(' ');
  return ((Number(fields[11]) + Number(fields[12])) * TICK_MS) / 1000;
}
