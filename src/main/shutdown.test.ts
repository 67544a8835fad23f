import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import type { PageId } from '../bridge/transport.ts';
import { createShutdown } from './shutdown.ts';
import { createFakeDesktop } from './test-support.ts';

let desktop: ReturnType<typeof createFakeDesktop>;
let log: string[];
let lastFocused: { page: PageId | null };
let saving: Promise<void>;

beforeEach(() => {
  vi.useFakeTimers();
  desktop = createFakeDesktop();
  log = [];
  lastFocused = { page: null };
  saving = Promise.resolve();
});
afterEach(() => void vi.useRealTimers());

function start(platform: NodeJS.Platform = 'linux') {
  return createShutdown({
    desktop: {
      ...desktop,
      exit: async () => {
        log.push('exit');
        return undefined as never;
      },
    },
    platform,
    lastFocused,
    save(lastUsed) {
      log.push(`save ${lastUsed}`);
      return saving;
    },
    release: async () => void log.push('release'),
  });
}

function open() {
  const window = desktop.openWindow();
  window.onFocus(() => {
    lastFocused.page = window.page;
  });
  window.gainFocus();
  return window;
}

const pass = (ms = 0) => vi.advanceTimersByTimeAsync(ms);

it('ends when the last window has gone and everything is written', async () => {
  start();
  const window = open();
  let written = () => {};
  saving = new Promise((resolve) => (written = resolve));
  window.end();
  await pass(1000);
  expect(log).toEqual(['save 101']);
  written();
  await pass();
  expect(log).toEqual(['save 101', 'release', 'exit']);
});

it('writes what is left when the windows are lost', async () => {
  start();
  open();
  let written = () => {};
  saving = new Promise((resolve) => (written = resolve));
  desktop.loseWindows();
  await pass(1000);
  expect(log).toEqual(['save 101']);
  written();
  await pass();
  expect(log).toEqual(['save 101', 'release', 'exit']);
});

it('does not wait for ever', async () => {
  start();
  saving = new Promise(() => {});
  open().end();
  await pass(30_000);
  expect(log.at(-1)).toBe('exit');
});

it('goes on with the window used last, though the others gain the focus as it closes', async () => {
  start();
  open();
  open();
  desktop.windows()[0]!.gainFocus();
  desktop.askToQuit();
  await pass();
  expect(log).toEqual(['save 101', 'save 101', 'release', 'exit']);
});

it('keeps everything for a window that stays, and ends with it later, also on macOS', async () => {
  const { quit } = start('darwin');
  open();
  const busy = open();
  busy.refuses = true;
  const answer = quit();
  await pass(3000);
  expect(await answer).toBe(false);
  expect(log).toEqual(['save 102']);
  busy.end();
  await pass();
  expect(log.slice(1)).toEqual(['save 102', 'release', 'exit']);
});

it('lives on without a window on macOS until it is told to quit', async () => {
  start('darwin');
  open().end();
  await pass(9000);
  expect(log).toEqual([]);
  desktop.askToQuit();
  await pass();
  expect(log.at(-1)).toBe('exit');
});

it('goes on when a launch opens a window at the last moment', async () => {
  start();
  open().end();
  const late = open();
  await pass(9000);
  expect(log).toEqual(['save 101']);
  late.end();
  await pass();
  expect(log.at(-1)).toBe('exit');
});
