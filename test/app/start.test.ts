/*
 * Starts the application in the ways a person can and checks which windows appear and what they
 * are asked to show. Tests about one instance share its user data folder: launchAgain runs a
 * second process on it, which is expected to hand its files over and exit with 0. Tests about
 * restarts end the first application before they start another on the same folder. The test then
 * reads a window's task with intentOf, or waits for the text on the page.
 */
import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { mkdirSync, mkdtempSync, readdirSync, readFileSync, symlinkSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import path from 'node:path';
import type { Page } from 'playwright-core';
import { afterAll, beforeAll, describe, expect, it, vi } from 'vitest';
import { hasLinks } from '../../src/bigfile/test-system.ts';
import { type App, removeFolder, startApp } from '../harness.ts';
import { ROOT } from '../launch.ts';
import { LONGEST_WAIT_MS } from '../patience.ts';
import type { ShellWindow } from '../shell/window.ts';

const PIXEL =
  'iVBORw0KGgoAAAANSUhEUgAAAAEAAAABCAYAAAAfFcSJAAAADUlEQVR42mNkYPhfDwAChwGA60e6kgAAAABJRU5ErkJggg==';

let folder: string;
let notes: string;
let other: string;
beforeAll(() => {
  folder = mkdtempSync(path.join(tmpdir(), 'kovi-start-'));
  mkdirSync(path.join(folder, '书'));
  notes = path.join(folder, '书', 'notes.txt');
  other = path.join(folder, 'other.txt');
  writeFileSync(notes, 'notes');
  writeFileSync(other, 'other');
  // The other name for the folder exists only where links can be made; the test of names falls
  // back to a doubled slash elsewhere.
  if (hasLinks) symlinkSync(path.join(folder, '书'), path.join(folder, 'link'));
});
afterAll(() => removeFolder(folder));

const intentOf = (page: Page) => page.evaluate(() => window.koviReader.window.takeIntent());

/** Launches the application once more, as from another terminal; answers its exit code. */
async function launchAgain({ userDataDir }: App, args: readonly string[], cwd: string): Promise<unknown> {
  const main = path.join(ROOT, 'dist/main.js');
  const child = spawn(process.execPath, [main, `--user-data-dir=${userDataDir}`, ...args], {
    cwd,
    stdio: 'ignore',
  });
  // The event carries the exit code and the signal. The code is null when a signal ended the
  // process, so comparing with 0 also rules that out.
  return (await once(child, 'exit'))[0];
}

it('opens the file of a launch, and that of a later one from its own folder, once each', async () => {
  const app = await startApp({ args: ['notes.txt'], cwd: path.dirname(notes) });
  const first = await app.nextPage();
  expect(await intentOf(first)).toEqual({ kind: 'file', path: notes });
  // The test took the intent out of the page's hands, so it opens the file itself before later
  // launches name it again.
  await first.evaluate((file) => window.koviReader.reopen(file), notes);

  // The same file by other names: no window of its own, so the next one is that of the last launch.
  expect(await launchAgain(app, [`${hasLinks ? 'link' : '书'}//notes.txt`], folder)).toBe(0);
  // Seen from inside 书, this path leads out and back to the same file. The switch after it must
  // not be taken for a second file.
  expect(await launchAgain(app, ['../书/./notes.txt', '--no-sandbox'], path.join(folder, '书'))).toBe(0);
  // Two files, but notes.txt already has its window. The next page must therefore belong to
  // other.txt, and an extra window from the launches above would show up here instead.
  expect(await launchAgain(app, ['other.txt', notes], folder)).toBe(0);
  expect(await intentOf(await app.nextPage())).toEqual({ kind: 'file', path: other });
});

it.runIf(process.platform === 'linux')('shows its file also when the page crashes as it loads', async () => {
  const app = await startApp({ args: [other] });
  const { pid } = app.process;
  process.kill(await pageProcess(app), 'SIGSEGV');
  const page = await app.nextPage();
  await page.locator('.line', { hasText: 'other' }).waitFor();
  expect(app.process.pid, 'the application that was started').toBe(pid);
});

/** Draws the page, which has not loaded yet. */
async function pageProcess({ userDataDir }: App): Promise<number> {
  // Entries of /proc that are no processes have no cmdline, and a process can end between the
  // listing and the read. Both throw and count as no match.
  const isIt = (pid: string) => {
    try {
      const commandLine = readFileSync(`/proc/${pid}/cmdline`, 'utf8');
      return commandLine.includes('--type=renderer') && commandLine.includes(userDataDir);
    } catch {
      return false;
    }
  };
  // Looks again after a millisecond, because the crash has to hit the page while it is still
  // loading.
  return vi.waitFor(
    () => {
      const found = readdirSync('/proc').find(isIt);
      expect(found, 'a process that draws the page').toBeDefined();
      return Number(found);
    },
    { timeout: LONGEST_WAIT_MS, interval: 1 },
  );
}

it('makes one window of two launches in the same moment', async () => {
  const userDataDir = path.join(folder, 'two launches');
  const both = await Promise.all([1, 2].map(() => startApp({ args: [notes], userDataDir })));
  // The race yields the application and not its exit code, so that the one still running can be
  // told apart by identity. Either of the two may win the start.
  const handedOver = await Promise.race(both.map((app) => app.ended.then(() => app)));
  expect(await handedOver.ended).toBe(0);
  const running = both.find((app) => app !== handedOver)!;
  expect(await intentOf(await running.nextPage())).toEqual({ kind: 'file', path: notes });
  await launchAgain(running, [other], folder);
  // This is also the proof that notes.txt got one window: a second one would have been the next
  // page and would have answered with notes.
  expect(await intentOf(await running.nextPage())).toEqual({ kind: 'file', path: other });
});

it('covers no window with that of another launch, also of launches in the same moment', async () => {
  const app = await startApp({ args: [notes], display: process.platform === 'linux' ? 'xvfb' : 'headless' });
  const pages = [await app.nextPage()];
  const more = ['one.txt', 'two.txt'].map((name) => path.join(folder, name));
  for (const file of more) writeFileSync(file, '');
  await Promise.all(more.map((file) => launchAgain(app, [file], folder)));
  // Windows can arrive in another order than their launches, so the pages are only known as a set.
  for (const _ of more) pages.push(await app.nextPage());
  const steps = async () => {
    const lefts = await Promise.all(pages.map((page) => page.evaluate(() => screenX)));
    // Distances from the first window, in order of size: left edges of 100, 196 and 148 give 0,
    // 96, 48 and then 0, 48, 96. Two windows in one place would give the same number twice, and
    // one left of the first a negative number.
    return lefts.map((left) => left - lefts[0]!).sort((a, b) => a - b);
  };
  await expect.poll(steps).toEqual([0, 48, 96]);
});

it('shows a file whatever its folder brings along', async () => {
  const cloned = path.join(folder, 'cloned');
  mkdirSync(path.join(cloned, '.kovi-reader'), { recursive: true });
  // Valid JSON, but an array nested 5000 deep, on which code that walks it by recursion can run
  // out of stack. It stands where settings for the file and the project are expected.
  const nested = `${'['.repeat(5000)}${']'.repeat(5000)}`;
  writeFileSync(path.join(cloned, '.kovi-reader/views.json'), `{"a.txt":{"preset":${nested}}}`);
  writeFileSync(path.join(cloned, '.kovi-reader/project.json'), `{"style":{"diff":{"fog":${nested}}}}`);
  writeFileSync(path.join(cloned, 'a.txt'), 'text of a stranger');
  const app = await startApp({ args: [path.join(cloned, 'a.txt')] });
  await (await app.nextPage()).locator('#text-view .line', { hasText: 'text of a stranger' }).waitFor();
});

it('shows a picture below a Chinese folder, and keeps what its page stores there, in a locale without Chinese', async () => {
  const picture = path.join(folder, '书', '图.png');
  writeFileSync(picture, Buffer.from(PIXEL, 'base64'));
  const userDataDir = path.join(folder, '家');
  const start = () => startApp({ args: [picture], userDataDir, env: { LC_ALL: 'C', LANG: '' } });

  const first = await start();
  const page = await first.nextPage();
  await page.locator('.image-page').waitFor();
  await page.evaluate(() => localStorage.setItem('kept', 'yes'));
  // The first application must be gone before the next start, which would otherwise be handed over
  // to it and open no application of its own.
  await first.stop();
  const second = await (await start()).nextPage();
  expect(await second.evaluate(() => localStorage.getItem('kept'))).toBe('yes');
});

describe('a file on which a window has hung', () => {
  /** The application ends as a person ends one that hangs, a moment after the first screen. */
  async function hangOn(app: App, page: Page): Promise<void> {
    await page.locator('#text-view .line', { hasText: 'notes' }).waitFor();
    await page.evaluate(() => window.koviReader.window.reportPosition({ kind: 'text', line: 0 }));
    // The path has to be on disk before the page hangs, since SIGKILL leaves no chance to write it
    // afterwards. It is compared in its JSON form because quoting can change characters such as
    // backslashes.
    await expect
      .poll(() => readFileSync(path.join(app.userDataDir, 'start.json'), 'utf8'))
      .toContain(JSON.stringify(notes));
    // Not awaited, as the loop never returns. The call fails once the process is killed, and the
    // empty catch keeps that from counting as an unhandled rejection.
    const hang = page.evaluate(() => {
      for (;;);
    });
    hang.catch(() => {});
    app.process.kill('SIGKILL');
    await app.stop();
  }
  const question = '上次打开「notes.txt」后程序没有正常结束';

  it('is only offered by the next start, and shown when asked', async () => {
    const userDataDir = path.join(folder, 'unshown');
    const before = await startApp({ args: [notes], userDataDir });
    await hangOn(before, await before.nextPage());

    const after = await startApp({ userDataDir });
    const page = await after.nextPage();
    await page.getByText(question).waitFor();
    // Counted only after the question is on the page, so an empty view means that the file was
    // held back and not that the page was still loading.
    expect(await page.locator('#text-view .line').count()).toBe(0);
    await page.keyboard.press('Enter');
    await page.locator('#text-view .line', { hasText: 'notes' }).waitFor();
    // Who closes the window at once has seen it all the same.
    await after.stop();
    expect(readFileSync(path.join(userDataDir, 'start.json'), 'utf8')).toContain('null');
  });

  it('never comes back by itself once it was declined, whichever way it was opened', async () => {
    const userDataDir = path.join(folder, 'declined');
    const before = await startApp({ args: [other], userDataDir });
    const hanging = await before.nextPage();
    // Opened from within the page and not by the command line, so the record has to follow the
    // file shown last, not the one of the launch.
    await hanging.evaluate((file) => (window as unknown as ShellWindow).__openByPath(file), notes);
    await hangOn(before, hanging);

    const declining = await startApp({ userDataDir });
    const page = await declining.nextPage();
    await page.getByText(question).waitFor();
    await page.keyboard.press('Escape');
    await page.getByText(question).waitFor({ state: 'hidden' });
    await declining.stop();

    const after = await startApp({ userDataDir });
    // Neither the file nor the question about it comes back: the third start restores a window
    // without a file.
    expect(await intentOf(await after.nextPage())).toMatchObject({ kind: 'restore', filePath: null });
  });
});

it('starts where the folder for temporary files is gone', async () => {
  // The folder named here is never created.
  const app = await startApp({ args: [notes], env: { TMPDIR: path.join(folder, 'gone') } });
  await (await app.nextPage()).locator('#text-view .line', { hasText: 'notes' }).waitFor();
});

it('goes on where reading stopped after the only window was closed', async () => {
  const userDataDir = path.join(folder, 'restart');
  const before = await startApp({ args: [notes], userDataDir });
  const page = await before.nextPage();
  await page.evaluate(async (file) => {
    await window.koviReader.reopen(file);
    // The file has a single line, yet 5000 must come back as it was reported: the position is
    // stored without a check against the text.
    await window.koviReader.window.reportPosition({ kind: 'text', line: 5000 });
    // Left without await, because the page may be gone before an answer arrives.
    void window.koviReader.window.close();
  }, notes);
  expect(await before.ended).toBe(0);

  const after = await startApp({ userDataDir });
  expect(await intentOf(await after.nextPage())).toEqual({
    kind: 'restore',
    root: path.dirname(notes),
    filePath: notes,
    position: { kind: 'text', line: 5000 },
  });
});
