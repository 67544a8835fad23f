/** Scrolling a table of 250 columns, whose cells are elements of their own, against a static page of plain rows. */

import { mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import path from 'node:path';
import { launchApp } from '../test/launch.ts';
import type { ShellWindow } from '../test/shell/window.ts';
import { framesPerSecond, launchPlainBrowser, openStaticPage } from './scrolling.ts';

export const name = 'Scrolling a table of 250 columns';

const ROWS = 6000;
const COLUMNS = 250;
const ROUNDS = 3;
/** Thirty notches of a wheel. */
const PX_PER_SECOND = 3000;

const row = (line: number) => Array.from({ length: COLUMNS }, (_, col) => (line * col) % 9973).join();

export async function run(): Promise<void> {
  const folder = mkdtempSync(path.join(tmpdir(), 'wide-'));
  const file = path.join(folder, 'wide.csv');
  const names = Array.from({ length: COLUMNS }, (_, col) => `column ${col}`).join();
  writeFileSync(file, [names, ...Array.from({ length: ROWS }, (_, line) => row(line))].join('\n'));
  const app = await launchApp({ args: [file], main: path.resolve('dist/main.js') });
  const browser = await launchPlainBrowser();
  try {
    const reader = await app.nextPage();
    await reader.evaluate(() => (window as unknown as ShellWindow).__setOption('schema', 'on'));
    await reader.locator('#table-head.on').waitFor();
    await reader.evaluate(() => {
      const { host, list } = __textView;
      const leap = () => __textView.gotoLine(Math.floor(list.totalLines / 2));
      globalThis.measured = { scroller: host, leap, shown: () => list.win.firstElementChild };
    });
    // As much of a row as shows.
    const plain = await openStaticPage(browser, reader, folder, (line) => row(line).slice(0, 160));

    // They take turns, and the best round of each counts: what else the machine does meets both.
    let [plainFrames, frames] = [0, 0];
    for (let round = 0; round < ROUNDS; round++) {
      plainFrames = Math.max(plainFrames, await framesPerSecond(plain, PX_PER_SECOND));
      frames = Math.max(frames, await framesPerSecond(reader, PX_PER_SECOND));
    }
    console.log(`  ${Math.round((100 * frames) / plainFrames)} % of the frames of a static page (aim: 100)`);
  } finally {
    await browser.close();
    await app.stop();
    rmSync(folder, { recursive: true, force: true });
  }
}
