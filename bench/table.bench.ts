/**
 * Sorting a table of 200,000 rows, from the click on a column to the painted rows, against `sort` on the same file; and how
 * long another window waits for its lines meanwhile.
 */

import { execFileSync } from 'node:child_process';
import { mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import path from 'node:path';
import type { Page } from 'playwright-core';
import { launchApp } from '../test/launch.ts';
import type { ShellWindow } from '../test/shell/window.ts';

export const name = 'Sorting a table of 200,000 rows';

const ROWS = 199_999;
const ROUNDS = 5;
const COLUMNS = { amount: 3, name: 1 } as const;

export async function run(): Promise<void> {
  const folder = mkdtempSync(path.join(tmpdir(), 'table-'));
  const file = path.join(folder, 'table.csv');
  const rows = Array.from(
    { length: ROWS },
    (_, n) => `${n},n${(n * 31) % 9973},c${n % 50},${(n * 7919) % 100_003}`,
  );
  writeFileSync(file, `${['id,name,city,amount', ...rows].join('\n')}\n`);
  const other = path.join(folder, 'other.txt');
  writeFileSync(other, 'line\n'.repeat(10_000));
  const app = await launchApp({ args: [file], main: path.resolve('dist/main.js') });
  try {
    const page = await app.nextPage();
    await page.evaluate(() => (window as unknown as ShellWindow).__setOption('schema', 'on'));
    await page.locator('#table-head.on').waitFor();
    await page.evaluate((path) => window.koviReader.window.open({ kind: 'file', path }), other);
    const neighbour = await app.nextPage();
    await neighbour.locator('.line').first().waitFor();

    for (const [column, index] of Object.entries(COLUMNS)) {
      let [tool, ours, waited] = [Number.POSITIVE_INFINITY, Number.POSITIVE_INFINITY, 0];
      for (let round = 0; round < ROUNDS; round++) {
        const started = performance.now();
        execFileSync('sort', ['-t,', `-k${index + 1},${index + 1}${column === 'amount' ? 'n' : ''}`, file], {
          maxBuffer: 2 ** 26,
        });
        tool = Math.min(tool, performance.now() - started);
        const waits = longestWait(neighbour, other);
        ours = Math.min(ours, await sortAndPaint(page, index));
        await neighbour.evaluate(() => Object.assign(window, { isDone: true }));
        waited = Math.max(waited, await waits);
      }
      console.log(`  by ${column}: ${(ours / tool).toFixed(1)} × sort (aim: at most 5)`);
      console.log(`  another window waits ${waited.toFixed(0)} ms for its lines (aim: at most 50)`);
    }
  } finally {
    await app.stop();
    rmSync(folder, { recursive: true, force: true });
  }
}

/** Milliseconds until the frame that shows the rows in another order. */
function sortAndPaint(page: Page, col: number): Promise<number> {
  return page.evaluate(async (col) => {
    const shown = () => {
      const lines = [...document.querySelectorAll<HTMLElement>('#text-view .line')].slice(0, 10);
      return lines.map(({ dataset }) => dataset.line).join();
    };
    const until = async (done: () => boolean) => {
      while (!done()) await new Promise(requestAnimationFrame);
    };
    const badge = () => document.querySelector<HTMLElement>(`#table-head .col-sort[data-col="${col}"]`)!;
    // The third click leads back to the order of the file, which is no sort.
    if (badge().dataset.dir === 'desc') {
      badge().click();
      await until(() => shown().startsWith('2,3,4,5'));
    }
    const before = shown();
    const started = performance.now();
    badge().click();
    await until(() => shown() !== before);
    return performance.now() - started;
  }, col);
}

function longestWait(page: Page, path: string): Promise<number> {
  return page.evaluate(async (path) => {
    const state = window as unknown as { isDone: boolean };
    state.isDone = false;
    let longest = 0;
    while (!state.isDone) {
      const started = performance.now();
      await window.koviReader.bigfile.readLines(path, Math.floor(Math.random() * 9000), 100);
      longest = Math.max(longest, performance.now() - started);
      await new Promise((resolve) => setTimeout(resolve, 5));
    }
    return longest;
  }, path);
}
