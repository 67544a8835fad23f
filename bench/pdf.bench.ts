/**
 * From the choice of a PDF file of 50 MB to its first page on the screen, against the browser's own viewer. Both have shown
 * it before, and they take turns.
 */
import { mkdtempSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import path from 'node:path';
import { setTimeout as sleep } from 'node:timers/promises';
import { pathToFileURL } from 'node:url';
import { chromium } from 'playwright-core';
import { findBrowser } from '../src/platform/find-browser.ts';
import { launchApp, removeFolder } from '../test/launch.ts';
import { makePdf } from '../test/pdf/make-pdf.ts';
import type { ShellWindow } from '../test/shell/window.ts';
import { type WatchedScreen, watchScreen } from './screen.ts';

export const name = 'First page of a 50 MB PDF file';

const PAGES = 300;
const BYTES = 50e6;
/**
 * The odd number gives the median a true middle: of seven sorted times it takes index 3, the
 * fourth.
 */
const ROUNDS = 7;
const LONGEST_MS = 30_000;
const RED = 'ff0000';

export async function run(): Promise<void> {
  const folder = mkdtempSync(path.join(tmpdir(), 'pdf-'));
  const pdf = path.join(folder, 'large.pdf');
  const text = path.join(folder, 'note.txt');
  const lines = Array.from({ length: 25 }, () => '雪落在渡口的第三天，船家终于把灯点上了。');
  // Each page asks for an equal share of the bytes as its picture, 50e6 / 300 or about 166,667,
  // and for the red that `timed` looks for.
  const pages = Array.from({ length: PAGES }, () => ({ lines, red: true, picture: BYTES / PAGES }));
  writeFileSync(pdf, makePdf(pages));
  writeFileSync(text, 'between two rounds');
  const viewer = await showInViewer(pdf, text);
  const reader = await showInReader(pdf, text);
  try {
    const times: [number, number][] = [];
    // The `<=` makes eight rounds of seven counted ones: round 0 is the first sight of the file
    // for both and falls to `slice(1)` below. The awaits inside the pair run one after the other,
    // so the two never load at the same time.
    for (let round = 0; round <= ROUNDS; round++) times.push([await viewer.show(), await reader.show()]);
    const [viewerMs, readerMs] = [0, 1].map((side) => median(times.slice(1).map((each) => each[side]!)));
    const ratio = (readerMs! / viewerMs!).toFixed(2);
    console.log(
      `  ${ratio} × the browser's own viewer (aim: at most 1), which takes ${Math.round(viewerMs!)} ms`,
    );
  } finally {
    await Promise.all([viewer.stop(), reader.stop()]);
    await removeFolder(folder);
  }
}

/**
 * Reduces the browser and the reader to the same two calls, so that `run` times both through
 * `timed` in the same way.
 */
interface Program {
  /** Chooses the file; answers the ms until its first page is on the screen. */
  show(): Promise<number>;
  stop(): Promise<void>;
}

async function showInViewer(pdf: string, text: string): Promise<Program> {
  // Each program has a screen to itself; on a shared one, the window of one could cover the pixel
  // watched for the other.
  const screen = await watchScreen();
  const browser = await chromium.launch({
    executablePath: findBrowser()!,
    headless: false,
    args: ['--no-sandbox', '--window-position=0,0', '--window-size=1200,900'],
    env: { ...process.env, DISPLAY: screen.name },
  });
  // Without a fixed viewport the page fills the window of 1200 × 900 at the corner of the screen,
  // which holds the watched point (500, 600).
  const page = await browser.newPage({ viewport: null });
  return {
    show: () =>
      timed(
        screen,
        () => page.goto(pathToFileURL(text).href),
        () => page.goto(pathToFileURL(pdf).href),
      ),
    async stop() {
      await browser.close();
      screen.stop();
    },
  };
}

async function showInReader(pdf: string, text: string): Promise<Program> {
  const screen = await watchScreen();
  const app = await launchApp({
    args: [text],
    main: path.resolve('dist/main.js'),
    env: { DISPLAY: screen.name },
  });
  const page = await app.nextPage();
  const open = (file: string) =>
    page.evaluate((file) => (window as unknown as ShellWindow).__openByPath(file), file);
  return {
    show: () =>
      timed(
        screen,
        () => open(text),
        () => open(pdf),
      ),
    async stop() {
      await app.stop();
      screen.stop();
    },
  };
}

async function timed(
  screen: WatchedScreen,
  reset: () => Promise<unknown>,
  choose: () => Promise<unknown>,
): Promise<number> {
  const isRed = () => screen.pixels(500, 600, 1)[0] === RED;
  await reset();
  // The red page of the round before must be gone first, or the loop below would end at once and
  // report almost no time.
  while (isRed()) await sleep(10);
  // Lets what the change to the text file set off die down before the clock starts.
  await sleep(500);
  const started = performance.now();
  // A viewer may answer before or after it has drawn, or never.
  choose().catch(() => {});
  // The pixel alone ends the measurement, not the promise of `choose`. Looking every 2 ms or so
  // bounds how finely times can be told apart.
  while (!isRed()) {
    if (performance.now() - started > LONGEST_MS) throw new Error('The first page did not show');
    await sleep(2);
  }
  return performance.now() - started;
}

const median = (values: readonly number[]) => values.toSorted((a, b) => a - b)[values.length >> 1]!;
