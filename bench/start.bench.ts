/**
 * From `npm start -- novel.txt` to the first painted frame and to a text that can be read, against the first frame of the
 * bare browser with an empty page. Both have run before in their profile, and they take turns, so that what else the
 * machine does meets both.
 */
import { type ChildProcess, spawn } from 'node:child_process';
import { once } from 'node:events';
import { existsSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import path from 'node:path';
import { setTimeout as sleep } from 'node:timers/promises';
import { chromium } from 'playwright-core';
import { findBrowser } from '../src/platform/find-browser.ts';
import { removeFolder } from '../test/launch.ts';

export const name = 'Start to a readable text';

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

/** In ms from the command on. */
interface Painted {
  readonly frame: number;
  /** Where there is a text. */
  readonly text: number;
}

export async function run(): Promise<void> {
  const folder = mkdtempSync(path.join(tmpdir(), 'start-'));
  const userData = path.join(folder, 'reader');
  const novel = path.join(folder, 'novel.txt');
  writeFileSync(novel, '雪落在渡口的第三天，船家终于把灯点上了。\n'.repeat(20_000));
  const reader = (...command: string[]): Start => ({
    command: [...command, `--user-data-dir=${userData}`, novel],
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
    for (const start of starts) await startOnce(start, screen.display);
    // The fastest of several starts is the one that the rest of the machine disturbed least.
    const fastest = starts.map((): Painted => ({ frame: Infinity, text: Infinity }));
    for (let round = 0; round < ROUNDS; round++) {
      for (const [index, start] of starts.entries()) {
        const { frame, text } = await startOnce(start, screen.display);
        const best = fastest[index]!;
        fastest[index] = { frame: Math.min(best.frame, frame), text: Math.min(best.text, text) };
      }
    }
    const [browser, npm, command] = fastest as [Painted, Painted, Painted];
    const against = (ms: number) =>
      `${(ms / browser.frame).toFixed(2)} × the bare browser, ${Math.round(ms - browser.frame)} ms more`;
    console.log(`  npm start, first frame      ${against(npm.frame)}`);
    console.log(`  npm start, readable text    ${against(npm.text)} (aim: at most 300)`);
    console.log(`  kovi-reader, readable text  ${against(command.text)}`);
  } finally {
    screen.end();
    await removeFolder(folder);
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
async function startOnce({ command, profile }: Start, display: string): Promise<Painted> {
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
    const { frame, text } = await page.evaluate(paintTimes);
    await browser.close();
    return { frame: frame - started, text: text - started };
  } finally {
    await end(child);
  }
}

/** Runs in the page. The largest piece of text that it has painted is a line of the novel. */
async function paintTimes(): Promise<Painted> {
  const largest = await new Promise<PerformanceEntry | undefined>((resolve) => {
    new PerformanceObserver((list) => resolve(list.getEntries().at(-1))).observe({
      type: 'largest-contentful-paint',
      buffered: true,
    });
    setTimeout(resolve, 200);
  });
  const { timeOrigin } = performance;
  const [first] = performance.getEntriesByType('paint');
  return {
    frame: timeOrigin + (first?.startTime ?? Infinity),
    text: timeOrigin + (largest?.startTime ?? Infinity),
  };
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
