/** One process of the application, and a test driver attached to the very windows that a person would see. */
import { type ChildProcess, spawn } from 'node:child_process';
import { once } from 'node:events';
import { existsSync, readFileSync, rmSync } from 'node:fs';
import path from 'node:path';
import { setTimeout as sleep } from 'node:timers/promises';
import { type Browser, chromium, type Page } from 'playwright-core';
import { LONGEST_WAIT_MS } from './patience.ts';

export interface AppProcess {
  readonly process: ChildProcess;
  /** The exit code, once the application has ended; null after a signal. */
  readonly ended: Promise<number | null>;
  /** What the main process has printed so far. */
  output(): string;
  /** The page of a window not asked for before, once it has loaded: the windows in the order they opened. */
  nextPage(): Promise<Page>;
}

export interface DrivenProcess extends AppProcess {
  /** The windows that are open now. */
  pages(): readonly Page[];
  end(): Promise<void>;
}

import { listenForFaults } from './running-apps.ts';

const OUR_PAGES = 'https://kovi-reader.localhost/';
/** A driver never sees a window whose page crashed while it attached, though another page shows there by now. */
const ATTACH_AGAIN_MS = 4_000;
export const LONGEST_STOP_MS = 5_000;

export function startProcess(
  args: readonly string[],
  options: { readonly cwd?: string; readonly env: NodeJS.ProcessEnv; readonly userDataDir: string },
): DrivenProcess {
  const portFile = path.join(options.userDataDir, 'browser', 'DevToolsActivePort');
  rmSync(portFile, { force: true });
  const child = spawn(process.execPath, args, { ...options, stdio: ['ignore', 'pipe', 'pipe'] });
  const output: string[] = [];
  for (const stream of [child.stdout, child.stderr]) {
    stream.setEncoding('utf8').on('data', (text: string) => {
      output.push(text);
      listenForFaults(text);
    });
  }
  const ended = once(child, 'exit').then(([code]) => code as number | null);
  const kill = () => void child.kill('SIGKILL');
  process.once('exit', kill);

  let driver: Promise<void> | undefined;
  let browser: Browser | undefined;
  let pages: () => readonly Page[] = () => [];
  const seen = new Set<Page>();

  async function attach(): Promise<void> {
    await until(
      () => existsSync(portFile) && readFileSync(portFile, 'utf8').includes('\n'),
      'open its test door',
    );
    const [port, address] = readFileSync(portFile, 'utf8').split('\n');
    await browser?.close();
    // As it is: without the driver's own idea of focus, colours and downloads.
    browser = await chromium.connectOverCDP(`ws://127.0.0.1:${port}${address}`, { noDefaults: true });
    const contexts = browser.contexts();
    // The driver would otherwise agree to every close that a page refuses.
    for (const context of contexts) {
      context.setDefaultTimeout(LONGEST_WAIT_MS);
      for (const page of context.pages()) page.on('dialog', () => {});
      context.on('page', (page) => page.on('dialog', () => {}));
    }
    pages = () =>
      contexts.flatMap((context) => context.pages()).filter((page) => page.url().startsWith(OUR_PAGES));
  }

  async function until(done: () => unknown, what: string): Promise<void> {
    for (const start = Date.now(); !done(); await sleep(10)) {
      if (child.exitCode !== null || child.signalCode !== null || Date.now() - start > LONGEST_WAIT_MS) {
        fail(what);
      }
    }
  }

  function fail(what: string): never {
    const end = child.exitCode ?? child.signalCode;
    throw new Error(`The application did not ${what} (ended: ${end}). It printed:\n${output.join('')}`);
  }

  async function findPage(): Promise<Page> {
    driver ??= attach();
    await driver;
    const fresh = () => pages().find((page) => !seen.has(page));
    const again = setInterval(() => {
      if (seen.size === 0) void attach().catch(() => {});
    }, ATTACH_AGAIN_MS);
    await until(fresh, 'open a window').finally(() => clearInterval(again));
    const page = fresh()!;
    seen.add(page);
    // The application's own page, which can be driven, shows first what its window was made for.
    await page.waitForFunction(() => {
      if (document.readyState === 'loading' || !('koviReader' in window)) return false;
      const isDriven = document.querySelector('#text-view') !== null && window.koviReader.testMode;
      return !isDriven || document.querySelector('#drop-hint[hidden]') === null;
    });
    return page;
  }

  return {
    process: child,
    ended,
    output: () => output.join(''),
    pages: () => pages(),
    // What is left of a crashed browser keeps the driver waiting.
    nextPage: () => Promise.race([findPage(), ended.then(() => fail('show its window'))]),
    async end() {
      child.kill('SIGTERM');
      await Promise.race([ended, sleep(LONGEST_STOP_MS, null, { ref: false })]);
      kill();
      await ended;
      process.off('exit', kill);
      await browser?.close();
    },
  };
}
