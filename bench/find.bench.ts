/**
 * Looking for a frequent word in a big log: how soon the first hits can be read, how long it takes to count all of them,
 * and what a person who goes on typing or scrolling notices of that.
 */

import { execFileSync } from 'node:child_process';
import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import path from 'node:path';
import type { Page } from 'playwright-core';
import type { TestHooks } from '../src/renderer/shell/test-hooks.script.ts';
import { launchApp } from '../test/launch.ts';
import { writeRows } from './big-log.ts';
import { pressToPaintMs } from './painted.ts';

export const name = 'Finding a word in a 1 GB log, in the window';

const LINES = 8_000_000;
const LONGEST_MS = 120_000;
const PRESSES = 30;

declare const window: Window & TestHooks;

const row = (line: number) => {
  const level = line % 5 === 0 ? 'ERROR' : 'INFO ';
  const end = line % 50 === 0 ? 'after ERROR' : 'in 12 steps';
  return `2026-03-10 12:10:${10 + (line % 50)}.123 [${level}] gateway request ${String(line).padStart(7, '0')} was answered with 1024 bytes, cost=123ms, retries=0, ${end}`;
};

export async function run(): Promise<void> {
  const folder = mkdtempSync(path.join(tmpdir(), 'find-'));
  const log = path.join(folder, 'big.log');
  writeRows(log, LINES, row);
  const app = await launchApp({ args: [log], main: path.resolve('dist/main.js') });
  try {
    const page = await app.nextPage();
    await page.waitForFunction(() => window.__textView.surface.count.isExact, null, {
      timeout: LONGEST_MS,
    });
    await page.evaluate(() => window.__searchPanel.setQuery(''));
    await page.keyboard.press('Control+f');
    const idle = await typeMs(page, '');

    const started = performance.now();
    const expected = Number(execFileSync('sh', ['-c', 'grep -o ERROR "$1" | wc -l', 'sh', log]));
    const grepMs = performance.now() - started;

    const first = await find(page, 'ERROR', () => document.querySelector('.hit-text:not(.waiting)'));
    console.log(`  the first hits can be read ${Math.round(first)} ms after the last key (aim: 1000)`);
    const busy = await typeMs(page, 'ERROR');
    console.log(
      `  a key typed while it counts is painted ${(busy - idle).toFixed(1)} ms later (aim: at most 16)`,
    );

    const all = await find(page, 'ERROR', () =>
      /^\d+ 条$/.test(document.querySelector('#side-hits')!.textContent),
    );
    const counted = await page.evaluate(() => window.__searchPanel.hitCount());
    if (counted !== expected) throw new Error(`Counted ${counted} hits of ${expected}`);
    console.log(`  all are counted in ${(all / grepMs).toFixed(1)} times what grep takes`);
  } finally {
    await app.stop();
    rmSync(folder, { recursive: true, force: true });
  }
}

/** Milliseconds from the last key of a word to what is waited for. */
async function find(page: Page, word: string, isThere: () => unknown): Promise<number> {
  await page.locator('#text-search').fill('');
  await page.waitForFunction(() => window.__searchPanel.hitCount() === 0);
  await page.locator('#text-search').fill(word);
  const started = performance.now();
  await page.waitForFunction(isThere, null, { polling: 10, timeout: LONGEST_MS });
  return performance.now() - started;
}

/** Each key is typed while what was typed before it is being looked for. */
function typeMs(page: Page, word: string): Promise<number> {
  return pressToPaintMs(page, 'x', PRESSES, async () => {
    await page.locator('#text-search').fill(word);
    await page.waitForTimeout(400 + Math.random() * 16);
  });
}
