/**
 * Measures nothing: thousands of random steps of two windows and another program on one file, after each of which the disk must
 * hold what a plain model says.
 */
import { mkdtempSync } from 'node:fs';
import { tmpdir } from 'node:os';
import path from 'node:path';
import type { Page } from 'playwright-core';
import { launchWithWindow, removeFolder } from '../test/launch.ts';
import { type FileKind, walk } from '../test/one-truth/walk.ts';

export const name = 'Two windows and another program on one file';

const WALKS = 8;
const STEPS = 250;

export async function run(): Promise<void> {
  const folder = mkdtempSync(path.join(tmpdir(), 'truth-'));
  const [app, first] = await launchWithWindow({ main: path.resolve('dist/main.js') });
  const open = async (): Promise<Page> => {
    await first.evaluate(() => window.koviReader.window.open({ kind: 'empty' }));
    return app.nextPage();
  };
  try {
    const from = Date.now() % 1e6;
    for (let seed = from; seed < from + WALKS; seed++) {
      for (const kind of ['text', 'table'] satisfies FileKind[]) {
        const pages = [await open(), await open()] as const;
        await walk({ kind, isLarge: seed % 2 === 1, folder, pages, steps: STEPS, seed });
        for (const page of pages) await page.close();
      }
    }
    console.log(`  ${2 * WALKS * STEPS} steps, and no line lost`);
  } finally {
    await app.stop();
    await removeFolder(folder);
  }
}
