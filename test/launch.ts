/**
 * Starts the application as a person would, with a user-data folder of its own, and attaches a test driver to the very
 * windows a person would see. Whoever launches it stops it; the end of the test process does so too.
 */
import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { cpSync, mkdirSync, mkdtempSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import os from 'node:os';
import path from 'node:path';
import type { Readable } from 'node:stream';
import { setTimeout as sleep } from 'node:timers/promises';
import type { Page } from 'playwright-core';
import { type AppProcess, LONGEST_STOP_MS, startProcess } from './app-process.ts';
import { runningApps } from './running-apps.ts';

export const ROOT = path.resolve(import.meta.dirname, '..');

export interface LaunchOptions {
  /** The command line behind the program. */
  readonly args?: readonly string[];
  /** The folder from which the command line's paths count. */
  readonly cwd?: string;
  /** Stays when the application stops; the temporary folder taken instead does not. */
  readonly userDataDir?: string;
  readonly env?: Readonly<Record<string, string>>;
  /** "xvfb" for windows on a real screen. On both, the driver makes every page believe that it has the focus. */
  readonly display?: 'headless' | 'xvfb';
  /** The built entry of the main process. */
  readonly main?: string;
  /** False for an ordinary run, to which no driver can attach. */
  readonly testDoor?: boolean;
}

export interface App extends AppProcess {
  readonly userDataDir: string;
  stop(): Promise<void>;
}

/** The browser's engine crashes once in a thousand starts. That is no fault of the application, which starts anew then. */
export async function launchApp(options: LaunchOptions = {}): Promise<App> {
  const userDataDir = options.userDataDir ?? mkdtempSync(path.join(os.tmpdir(), 'kovi-test-'));
  const screen = options.display === 'xvfb' ? await startScreen() : null;
  const env = environment(options, screen?.name);
  const main = options.main ?? path.join(ROOT, 'dist/main.js');
  const args = [main, `--user-data-dir=${userDataDir}`, ...(options.args ?? [])];
  const start = () => startProcess(args, { cwd: options.cwd, env, userDataDir });

  const before = options.userDataDir === undefined ? null : copyOf(userDataDir);
  let app = start();
  let hasShown = false;

  async function firstPage(): Promise<Page> {
    try {
      return await app.nextPage();
    } catch (failure) {
      if (!(await isEngineCrash(failure, app))) throw failure;
      console.warn(failure);
      await app.end();
      await removeFolder(userDataDir);
      if (before) cpSync(before, userDataDir, { recursive: true });
      app = start();
      return app.nextPage();
    }
  }

  const launched = {
    userDataDir,
    get process() {
      return app.process;
    },
    get ended() {
      return app.ended;
    },
    output: () => app.output(),
    pages: () => app.pages(),
    async nextPage() {
      if (hasShown) return app.nextPage();
      const page = await firstPage();
      hasShown = true;
      return page;
    },
    async stop() {
      runningApps.delete(launched);
      await app.end();
      screen?.stop();
      await removeFolder(before ?? userDataDir);
    },
  };
  runningApps.add(launched);
  return launched;
}

/** The application with its first window, for a hook. */
export async function launchWithWindow(options?: LaunchOptions): Promise<[App, Page]> {
  const app = await launchApp(options);
  return [app, await app.nextPage()];
}

/** The whole browser, which ends the application, or only the page. No other failure counts. */
async function isEngineCrash(failure: unknown, { ended, output }: AppProcess): Promise<boolean> {
  if (/\bcrashed\b/.test(String(failure))) return true;
  await Promise.race([ended, sleep(LONGEST_STOP_MS, null, { ref: false })]);
  return output().includes('浏览器意外退出');
}

/** Of a folder as it is now, without the sockets and links of those who run in it. */
function copyOf(folder: string): string {
  const copy = mkdtempSync(path.join(os.tmpdir(), 'kovi-before-'));
  copyInto(copy, folder);
  return copy;
}

/**
 * The browser of an application that was just killed still removes and shortens files there. So each is read whole and then
 * written: a copy by length would wait for ever for the end that a file no longer has.
 */
function copyInto(copy: string, folder: string): void {
  for (const entry of unlessGone(() => readdirSync(folder, { withFileTypes: true })) ?? []) {
    const [from, to] = [path.join(folder, entry.name), path.join(copy, entry.name)];
    if (entry.isDirectory()) {
      mkdirSync(to);
      copyInto(to, from);
    } else if (entry.isFile()) {
      const bytes = unlessGone(() => readFileSync(from));
      if (bytes) writeFileSync(to, bytes);
    }
  }
}

function unlessGone<Found>(find: () => Found): Found | null {
  try {
    return find();
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code !== 'ENOENT') throw error;
    return null;
  }
}

/**
 * Removes a folder with what the application kept in it. The browser outlives a killed application for a moment and goes
 * on writing there.
 */
export async function removeFolder(folder: string): Promise<void> {
  for (const deadline = Date.now() + LONGEST_STOP_MS; ; await sleep(50)) {
    try {
      return rmSync(folder, { recursive: true, force: true });
    } catch (error) {
      if (Date.now() > deadline) throw error;
    }
  }
}

function environment(
  { env, testDoor = true }: LaunchOptions,
  display: string | undefined,
): NodeJS.ProcessEnv {
  const { DISPLAY: _, WAYLAND_DISPLAY: __, ...rest } = process.env;
  return { ...rest, ...(display && { DISPLAY: display }), ...(testDoor && { KOVI_SMOKE: '1' }), ...env };
}

/** A screen that nobody sees. Its name is what DISPLAY takes. */
export async function startScreen(
  ...options: readonly string[]
): Promise<{ readonly name: string; stop(): void }> {
  const args = ['-displayfd', '3', '-screen', '0', '1600x1000x24', '-nolisten', 'tcp', ...options];
  const server = spawn('Xvfb', args, { stdio: ['ignore', 'ignore', 'ignore', 'pipe'] });
  const stop = () => void server.kill();
  process.once('exit', stop);
  const [number] = await once(server.stdio[3] as Readable, 'data');
  return { name: `:${String(number).trim()}`, stop };
}
