/**
 * How long the next file takes to open while the file tree shows its folder: until the text and the file's row in the tree
 * are painted, in a folder of 100,000 files against one of 20.
 */

import { mkdirSync, mkdtempSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import path from 'node:path';
import type { Page } from 'playwright-core';
import { launchApp, removeFolder } from '../test/launch.ts';
import { openIn, type ShellWindow } from '../test/shell/window.ts';

declare const window: ShellWindow;

export const name = 'The next file in a folder of 100,000';

const FOLDERS = { few: 20, many: 100_000 } as const;
const FILES_OPENED = 15;

const nameOf = (n: number) => `第 ${n} 封信.txt`;

export async function run(): Promise<void> {
  const folder = mkdtempSync(path.join(tmpdir(), 'next-file-'));
  for (const [name, files] of Object.entries(FOLDERS)) {
    mkdirSync(path.join(folder, name));
    for (let n = 0; n < files; n++) writeFileSync(path.join(folder, name, nameOf(n)), `见字如面 ${n}\n`);
  }
  const app = await launchApp({ main: path.resolve('dist/main.js') });
  try {
    const page = await app.nextPage();
    const few = await openingMs(page, path.join(folder, 'few'));
    const many = await openingMs(page, path.join(folder, 'many'));
    const again = await openingMs(page, path.join(folder, 'few'));
    const ratio = (2 * many) / (few + again);
    console.log(
      `  ${ratio.toFixed(1)} times as long as in one of 20 (aim: at most 2); ${many.toFixed(0)} ms`,
    );
  } finally {
    await app.stop();
    await removeFolder(folder);
  }
}

/** The median of many files, each opened after the one before it in the list. */
async function openingMs(page: Page, folder: string): Promise<number> {
  await openIn(page, path.join(folder, nameOf(0)));
  await page.evaluate((folder) => window.__fileTree.openProject(folder), folder);
  await page.locator('#file-tree-list').getByText(nameOf(0)).waitFor({ timeout: 120_000 });
  const times: number[] = [];
  for (let n = 1; n <= FILES_OPENED; n++) times.push(await openMs(page, folder, nameOf(n)));
  return times.sort((a, b) => a - b)[FILES_OPENED >> 1]!;
}

function openMs(page: Page, folder: string, name: string): Promise<number> {
  return page.evaluate(
    async ([file, name]) => {
      const frame = () => new Promise(requestAnimationFrame);
      const started = performance.now();
      await window.__openByPath(file!);
      const row = () => document.querySelector('#file-tree-list [aria-selected="true"]');
      while (!row()?.textContent.includes(name!)) await frame();
      // The frame after the one in which it is painted.
      await frame();
      await frame();
      return performance.now() - started;
    },
    [path.join(folder, name), name],
  );
}
