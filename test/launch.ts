/**
 * Starts the application as a person would, with a user-data folder of its own, and attaches a test driver to the very
 * windows a person would see. Whoever launches it stops it; the end of the test process does so too.
 */
import { type ChildProcess, spawn } from 'node:child_process';
import { once } from 'node:events';
import { existsSync, mkdtempSync, readFileSync, rmSync } from 'node:fs';
import os from 'node:os';
import path from 'node:path';
import type { Readable } from 'node:stream';
import { setTimeout as sleep } from 'node:timers/promises';
import { type Browser, chromium, type Page } from 'playwright-core';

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

export interface App {
  readonly userDataDir: string;
  readonly process: ChildProcess;
  /** The exit code, once the application has ended; null after a signal. */
  readonly ended: Promise<number | null>;
  /** What the main process has printed so far. */
  output(): string;
  /** The page of a window not asked for before, once it has loaded: the windows in the order they opened. */
  nextPage(): Promise<Page>;
  stop(): Promise<void>;
}

const OUR_PAGES = 'https://kovi-reader.localhost/';
const LONGEST_START_MS = 20_000;
const LONGEST_STOP_MS = 5_000;

export async function launchApp(options: LaunchOptions = {}): Promise<App> {
  const userDataDir = options.userDataDir ?? mkdtempSync(path.join(os.tmpdir(), 'kovi-test-'));
  const portFile = path.join(userDataDir, 'browser', 'DevToolsActivePort');
  rmSync(portFile, { force: true });

  const screen = options.display === 'xvfb' ? await startScreen() : null;
  const main = options.main ?? path.join(ROOT, 'dist/main.js');
  const child = spawn(process.execPath, [main, `--user-data-dir=${userDataDir}`, ...(options.args ?? [])], {
    cwd: options.cwd,
    stdio: ['ignore', 'pipe', 'pipe'],
    env: environment(options, screen?.name),
  });
  const output: string[] = [];
  for (const stream of [child.stdout, child.stderr]) {
    stream.setEncoding('utf8').on('data', (text: string) => output.push(text));
  }
  const ended = once(child, 'exit').then(([code]) => code as number | null);
  const kill = () => void child.kill('SIGKILL');
  process.once('exit', kill);

  let driver: Promise<Browser> | undefined;
  const seen = new Set<Page>();

  async function attach(): Promise<Browser> {
    await until(
      () => existsSync(portFile) && readFileSync(portFile, 'utf8').includes('\n'),
      'open its test door',
    );
    const port = readFileSync(portFile, 'utf8').split('\n')[0];
    // As it is: without the driver's own idea of focus, colours and downloads.
    const browser = await chromium.connectOverCDP(`http://127.0.0.1:${port}`, { noDefaults: true });
    // The driver would otherwise agree to every close that a page refuses.
    for (const context of browser.contexts()) {
      for (const page of context.pages()) page.on('dialog', () => {});
      context.on('page', (page) => page.on('dialog', () => {}));
    }
    return browser;
  }

  async function until(done: () => unknown, what: string): Promise<void> {
    for (const start = Date.now(); !done(); await sleep(20)) {
      if (child.exitCode !== null || Date.now() - start > LONGEST_START_MS) {
        const end = child.exitCode ?? child.signalCode;
        throw new Error(`The application did not ${what} (ended: ${end}). It printed:\n${output.join('')}`);
      }
    }
  }

  return {
    userDataDir,
    process: child,
    ended,
    output: () => output.join(''),
    async nextPage() {
      driver ??= attach();
      const contexts = (await driver).contexts();
      const fresh = () =>
        contexts
          .flatMap((context) => context.pages())
          .find((page) => !seen.has(page) && page.url().startsWith(OUR_PAGES));
      await until(fresh, 'open a window');
      const page = fresh()!;
      seen.add(page);
      await page.waitForFunction(() => 'koviReader' in window);
      return page;
    },
    async stop() {
      child.kill('SIGTERM');
      await Promise.race([ended, sleep(LONGEST_STOP_MS, null, { ref: false })]);
      kill();
      await ended;
      process.off('exit', kill);
      await (await driver?.catch(() => null))?.close();
      screen?.stop();
      if (!options.userDataDir) await removeFolder(userDataDir);
    },
  };
}

/**
 * The application with its first window, for a hook. A test that fails is tried again, but no hook is, and the browser's
 * engine crashes once in a thousand starts.
 */
export async function launchWithWindow(options?: LaunchOptions): Promise<[App, Page]> {
  const app = await launchApp(options);
  try {
    return [app, await app.nextPage()];
  } catch (failure) {
    console.warn(failure);
    await app.stop();
    const next = await launchApp(options);
    return [next, await next.nextPage()];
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
