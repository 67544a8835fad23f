/**
 * From `npm start` to the first painted frame, against the bare browser that shows an empty page. Both have run before
 * in their profile, and they take turns, so that what else the machine does meets both.
 */
import { type ChildProcess, spawn } from 'node:child_process';
import { once } from 'node:events';
import { existsSync, mkdtempSync, readFileSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import path from 'node:path';
import { setTimeout as sleep } from 'node:timers/promises';
import { chromium } from 'playwright-core';
import { findBrowser } from '../src/platform/find-browser.ts';

export const name = 'Start to the first painted frame';

const ROUNDS = 5;
const LONGEST_START_MS = 20_000;
const LONGEST_END_MS = 10_000;
/** From the browser's start on: longer than a page takes to paint. */
const QUIET_MS = 2000;
const EMPTY_PAGE = 'data:text/html,<body bgcolor=F1E7D3>';

interface Start {
  readonly command: readonly string[];
  /** Where the browser keeps its profile. */
  readonly profile: string;
}

export async function run(): Promise<void> {
  const folder = mkdtempSync(path.join(tmpdir(), 'start-'));
  const userData = path.join(folder, 'reader');
  const reader = (...command: string[]): Start => ({
    command: [...command, `--user-data-dir=${userData}`],
    profile: path.join(userData, 'browser'),
  });
  const bare = path.join(folder, 'bare');
  const starts: readonly Start[] = [
    { command: [findBrowser()!, ...flags(bare), `--app=${EMPTY_PAGE}`], profile: bare },
    reader('npm', 'start', '--'),
    reader(process.execPath, 'scripts/kovi-reader.mjs'),
  ];
  const screen = await startScreen();
  try {
    for (const start of starts) await firstFrameMs(start, screen.display);
    // The fastest of several starts is the one that the rest of the machine disturbed least.
    const fastest = starts.map(() => Number.POSITIVE_INFINITY);
    for (let round = 0; round < ROUNDS; round++) {
      for (const [index, start] of starts.entries()) {
        fastest[index] = Math.min(fastest[index]!, await firstFrameMs(start, screen.display));
      }
    }
    const [browser, npm, command] = fastest as [number, number, number];
    const against = (ms: number) =>
      `${(ms / browser).toFixed(2)} × the bare browser, ${Math.round(ms - browser)} ms more`;
    console.log(`  npm start    ${against(npm)} (aim: at most 300)`);
    console.log(`  kovi-reader  ${against(command)}`);
  } finally {
    screen.end();
    rmSync(folder, { recursive: true, force: true, maxRetries: 5, retryDelay: 100 });
  }
}

function flags(profile: string): string[] {
  const asRoot = process.getuid?.() === 0 ? ['--no-sandbox', '--test-type'] : [];
  const quiet = [
    '--no-first-run',
    '--no-default-browser-check',
    '--password-store=basic',
    '--use-mock-keychain',
  ];
  return [`--user-data-dir=${profile}`, '--remote-debugging-port=0', ...quiet, ...asRoot];
}

/** The page itself knows when it was painted: asked once all is quiet, the question disturbs nothing. */
async function firstFrameMs({ command, profile }: Start, display: string): Promise<number> {
  const portFile = path.join(profile, 'DevToolsActivePort');
  rmSync(portFile, { force: true });
  const env = { ...process.env, DISPLAY: display, KOVI_SMOKE: '1' };
  const started = Date.now();
  const child = spawn(command[0]!, command.slice(1), { env, stdio: 'ignore', detached: true });
  try {
    for (let waited = 0; !existsSync(portFile) && waited < LONGEST_START_MS; waited += 100) await sleep(100);
    await sleep(QUIET_MS);
    const port = readFileSync(portFile, 'utf8').split('\n')[0];
    const browser = await chromium.connectOverCDP(`http://127.0.0.1:${port}`);
    const page = browser.contexts()[0]!.pages()[0]!;
    const frame = await page.waitForFunction(() => {
      const paint = performance.getEntriesByType('paint')[0];
      return paint && performance.timeOrigin + paint.startTime;
    });
    const painted = Number(await frame.jsonValue());
    await browser.close();
    return painted - started;
  } finally {
    await end(child);
  }
}

/** Waits for all that the command started: the next start would otherwise meet it. */
async function end(child: ChildProcess): Promise<void> {
  const group = -child.pid!;
  const send = (signal: NodeJS.Signals | 0) => {
    try {
      return process.kill(group, signal);
    } catch {
      return false;
    }
  };
  send('SIGTERM');
  for (let waited = 0; send(0) && waited < LONGEST_END_MS; waited += 50) await sleep(50);
  send('SIGKILL');
}

/** The display of the session, or a virtual one where there is none. */
async function startScreen(): Promise<{ display: string; end: () => void }> {
  if (process.env.DISPLAY) return { display: process.env.DISPLAY, end: () => {} };
  const server = spawn('Xvfb', ['-displayfd', '3', '-screen', '0', '1600x1000x24'], {
    stdio: ['ignore', 'ignore', 'ignore', 'pipe'],
  });
  const [number] = await once(server.stdio[3]!, 'data');
  return { display: `:${String(number).trim()}`, end: () => void server.kill() };
}
