// The next start goes on where reading stopped.
import { chmodSync, mkdtempSync, readFileSync, writeFileSync } from 'node:fs';
import path from 'node:path';
import { expect, it } from 'vitest';
import { findBrowser } from '../../src/platform/find-browser.ts';
import { startApp } from '../harness.ts';
import { readingFiles, readOn } from './reading-on.ts';
import { closeWindow, comesTo } from './window.ts';

const { folder, novel } = readingFiles();

/** A browser on a screen that shows everything larger. */
function scaledBrowser(): string {
  const program = path.join(folder, 'browser');
  writeFileSync(program, `#!/bin/sh\nexec "${findBrowser()}" --force-device-scale-factor=1.25 "$@"\n`);
  chmodSync(program, 0o755);
  return program;
}

it.each<[name: string, environment: () => Record<string, string>, scale: number]>([
  ['as it stands', () => ({}), 1],
  ['on a screen at 125 %', () => ({ KOVI_BROWSER: scaledBrowser() }), 1.25],
])('shows the line at which the window was closed, %s', async (_, environment, scale) => {
  const userDataDir = mkdtempSync(path.join(folder, 'user-'));
  const env = environment();
  const first = await startApp({ args: [novel], userDataDir, env });
  const page = await first.nextPage();
  const line = await readOn(page, 30_000);
  expect(await page.evaluate(() => devicePixelRatio)).toBe(scale);
  await closeWindow(page);
  expect(await first.ended).toBe(0);

  const again = await (await startApp({ userDataDir, env })).nextPage();
  await comesTo(again, line);
  expect(await again.title()).toBe('长夜.txt — Kovi Reader');
});

it('loses at most a moment of reading when the process is killed', async () => {
  const userDataDir = mkdtempSync(path.join(folder, 'user-'));
  const first = await startApp({ args: [novel], userDataDir });
  const page = await first.nextPage();
  const mark = path.join(userDataDir, 'start.json');
  // Killed earlier, it would ask whether the file was to blame.
  await expect.poll(() => readFileSync(mark, 'utf8')).toContain('null');
  const line = await readOn(page, 30_000);
  await page.waitForTimeout(1000);
  first.process.kill('SIGKILL');
  await first.ended;
  const second = await startApp({ args: [novel], userDataDir });
  await comesTo(await second.nextPage(), line);
});
