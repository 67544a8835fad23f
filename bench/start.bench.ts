/**
 * From `npm start -- novel.txt` to the first frame, a window of paper, and to a text that can be read, against the first
 * frame of the bare browser with an empty page. All have run before in their profile, and they take turns, so that what
 * else the machine does meets each of them. The times are those at which the pixels change on the screen.
 */
import { type ChildProcess, spawn } from 'node:child_process';
import { mkdtempSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import path from 'node:path';
import { setTimeout as sleep } from 'node:timers/promises';
import { findBrowser } from '../src/platform/find-browser.ts';
import { removeFolder } from '../test/launch.ts';
import { type WatchedScreen, watchScreen } from './screen.ts';

export const name = 'Start to a readable text';

const ROUNDS = 9;
const AIM_MS = 300;
const LONGEST_START_MS = 20_000;
const LONGEST_END_MS = 10_000;
/** For what a start does after its first frames. */
const SETTLE_MS = 1000;
const PAPER = 'f1e7d3';

interface Start {
  readonly command: readonly string[];
  readonly hasText: boolean;
}

/** In ms from the command on. */
interface Shown {
  readonly frame: number;
  /** Where there is a text. */
  readonly text: number;
}

export async function run(): Promise<void> {
  const folder = mkdtempSync(path.join(tmpdir(), 'start-'));
  const novel = path.join(folder, 'novel.txt');
  writeFileSync(novel, '雪落在渡口的第三天，船家终于把灯点上了。\n'.repeat(20_000));
  const reader = (...command: string[]): Start => ({
    command: [...command, `--user-data-dir=${path.join(folder, 'reader')}`, novel],
    hasText: true,
  });
  const bare = [findBrowser()!, ...flags(path.join(folder, 'bare'))];
  const starts: readonly Start[] = [
    { command: [...bare, `--app=data:text/html,<body bgcolor=${PAPER}>`], hasText: false },
    reader('npm', 'start', '--'),
    reader(process.execPath, 'scripts/kovi-reader.cjs'),
  ];
  const screen = await watchScreen();
  try {
    const times = starts.map((): Shown[] => []);
    for (let round = -1; round < ROUNDS; round++) {
      for (const [index, start] of starts.entries()) {
        const shown = await startOnce(start, screen);
        if (round >= 0) times[index]!.push(shown);
      }
    }
    const [browser, npm, command] = times.map((each) => ({
      frame: median(each.map(({ frame }) => frame)),
      text: median(each.map(({ text }) => text)),
    })) as [Shown, Shown, Shown];
    const against = (ms: number) =>
      `${(ms / browser.frame).toFixed(2)} × the bare browser, ${Math.round(ms - browser.frame)} ms more`;
    console.log(`  npm start, first frame      ${against(npm.frame)} (aim: at most ${AIM_MS})`);
    console.log(`  npm start, readable text    ${against(npm.text)} (aim: at most ${AIM_MS})`);
    console.log(`  kovi-reader, readable text  ${against(command.text)}`);
  } finally {
    screen.stop();
    await removeFolder(folder);
  }
}

const median = (values: readonly number[]) => values.toSorted((a, b) => a - b)[values.length >> 1]!;

function flags(profile: string): string[] {
  const asRoot = process.getuid?.() === 0 ? ['--no-sandbox', '--test-type'] : [];
  const quiet = ['--no-first-run', '--no-default-browser-check', '--password-store=basic'];
  return [`--user-data-dir=${profile}`, '--use-mock-keychain', ...quiet, ...asRoot];
}

async function startOnce({ command, hasText }: Start, screen: WatchedScreen): Promise<Shown> {
  const isPaper = () => screen.pixels(640, 700, 1)[0] === PAPER;
  // Glyphs have many shades between ink and paper.
  const isText = () => new Set(screen.pixels(200, 300, 900)).size > 10;
  // A list of certificates that some machines name costs every Node.js process 40 ms, whatever it runs. Threads for the
  // disks, which all measurements have, are set by each start itself.
  const { NODE_EXTRA_CA_CERTS: _, UV_THREADPOOL_SIZE: __, ...env } = process.env;
  const started = performance.now();
  const child = spawn(command[0]!, command.slice(1), {
    env: { ...env, DISPLAY: screen.name },
    stdio: 'ignore',
    detached: true,
  });
  try {
    const frame = await since(started, isPaper);
    const text = hasText ? await since(started, isText) : frame;
    await sleep(SETTLE_MS);
    return { frame, text };
  } finally {
    await end(child);
    await since(performance.now(), () => !isPaper());
  }
}

/** Milliseconds until the screen looks so. */
async function since(started: number, isSo: () => boolean): Promise<number> {
  while (!isSo()) {
    if (performance.now() - started > LONGEST_START_MS)
      throw new Error('The screen does not change any more');
    await sleep(1);
  }
  return performance.now() - started;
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
