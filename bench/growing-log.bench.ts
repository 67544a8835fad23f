/**
 * Measures nothing: a person reads, searches and filters a log through thousands of random steps while a program writes to it.
 * The window must show what the file holds, find what a plain search finds, and tell no fault of its own.
 */
import { appendFileSync, mkdtempSync, readFileSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import path from 'node:path';
import type { Page } from 'playwright-core';
import type { TestHooks } from '../src/renderer/shell/test-hooks.script.ts';
import { launchWithWindow, removeFolder } from '../test/launch.ts';
import { randomFrom } from '../test/one-truth/walk.ts';
import { takeFaults } from '../test/running-apps.ts';

export const name = 'A person and a program on a growing log';

const WALKS = 4;
const STEPS = 300;
/** What is found is compared with the file after so many steps. */
const STEPS_A_LOOK = 20;
const LONGEST_MS = 15_000;

/** Drawn only around the viewport. */
const LONG = 'y'.repeat(2500);
/**
 * 'nothing such' is in no line that is written, and the empty word clears the search.
 */
const WORDS = ['FATAL', 'line', 'x', '中', 'nothing such', ''];

type Shell = Window & TestHooks;

export async function run(): Promise<void> {
  const folder = mkdtempSync(path.join(tmpdir(), 'growing-'));
  const [app, page] = await launchWithWindow({ main: path.resolve('dist/main.js') });
  try {
    // Seeds differ from run to run. A failure tells its seed; setting `from` to it draws the same
    // steps again, though not the same timing.
    const from = Date.now() % 1e6;
    for (let seed = from; seed < from + WALKS; seed++) {
      await walk(page, path.join(folder, `${seed}.log`), seed);
    }
    console.log(`  ${WALKS * STEPS} steps, and no fault told`);
  } finally {
    await app.stop();
    await removeFolder(folder);
  }
}

/**
 * Draws each choice from the one generator of the seed, texts and pauses included. One more or one
 * less call of `random` therefore changes all steps after it.
 */
async function walk(page: Page, file: string, seed: number): Promise<void> {
  const random = randomFrom(seed);
  const pick = <Item>(items: readonly Item[]) => items[Math.floor(random() * items.length)]!;
  // Goes on counting when the file is rewritten, so no two lines written by `line` have the same
  // number.
  let lines = 0;
  const line = () => `${pick(['info', 'FATAL', 'warn 中'])} line ${++lines} ${pick(['', 'x x x', LONG])}`;
  const someLines = (count: number) => Array.from({ length: count }, () => `${line()}\n`).join('');
  writeFileSync(file, someLines(300));
  await page.evaluate((file) => (window as unknown as Shell).__openByPath(file), file);
  // The field keeps its words from the file before, and looks for them only when it is told to.
  await page.evaluate(() => (window as unknown as Shell).__searchPanel.setQuery(''));

  // Sends the source of `act` and its argument as JSON. `act` can therefore use nothing from
  // around it, only the shell and a value that survives JSON.
  const inPage = <Arg>(act: (shell: Shell, arg: Arg) => unknown, arg: Arg) =>
    page.evaluate(`(${act})(window, ${JSON.stringify(arg)})`);
  // Half lines may join to a word across two writes: 'FAT' and then 'AL' make a hit that neither
  // has alone.
  const steps: Readonly<Record<string, () => unknown>> = {
    'appends lines': () => appendFileSync(file, someLines(pick([1, 5, 700]))),
    'appends half a line': () => appendFileSync(file, pick(['FAT', 'AL', ' li', 'ne'])),
    'ends a line': () => appendFileSync(file, '\n'),
    // Four times in five this does nothing. Otherwise it overwrites the file with fewer or other
    // lines, or with none.
    rotates: () => random() < 0.2 && writeFileSync(file, someLines(pick([0, 3, 900]))),
    searches: () => inPage((shell, word) => shell.__searchPanel.setQuery(word), pick(WORDS)),
    'goes to a hit': () => inPage((shell, by) => shell.__searchPanel.gotoHit(by), pick([1, 1, -1, 400])),
    // A filter that is rejected doesn't end the walk. The empty word is in the list twice, so two
    // draws in seven take the filter away.
    filters: () =>
      inPage((shell, word) => shell.__textView.applyFilter(word).catch(() => null), pick(['', ...WORDS])),
    'turns the wheel': () => page.mouse.wheel(0, (random() - 0.5) * pick([300, 9000])),
    'turns the wheel sideways': () => page.mouse.wheel(pick([4000, -900]), 0),
    'presses a key': () => page.keyboard.press(pick(['Home', 'End', 'Space', 'PageUp', 'ArrowDown'])),
    refreshes: () => inPage((shell) => shell.__fileChange.refresh(), null),
    'reacts otherwise': () =>
      inPage((shell, mode) => shell.__fileChange.setMode(mode), pick(['prompt', 'auto', 'tail'])),
    'wraps lines': () => inPage((shell, wrap) => void shell.__setOption('wrap', wrap), pick(['on', 'off'])),
    'looks at the minimap': () =>
      inPage((shell, is) => void shell.__setOption('minimap', is), pick(['on', 'off'])),
  };
  const names = Object.keys(steps);
  const taken: string[] = [];
  // The wheel turns whatever is under the mouse, so it has to be over the window's content first.
  await page.mouse.move(500, 400);
  try {
    for (let n = 1; n <= STEPS; n++) {
      const name = pick(names);
      // Noted before it is taken, so that a step that throws is the last one in the message.
      taken.push(name);
      await steps[name]!();
      await page.waitForTimeout(random() * 60);
      if (n % STEPS_A_LOOK === 0) await look(page, file);
      const [fault] = takeFaults();
      if (fault !== undefined) throw new Error(fault);
    }
  } catch (error) {
    const last = taken.slice(-25).join(', ');
    throw new Error(`Seed ${seed}, step ${taken.length}: ${(error as Error).message}\nAfter: ${last}`);
  }
}

/** In time, and where it doesn't look by itself once it is told to, the window shows the lines and has found all there is. */
async function look(page: Page, file: string): Promise<void> {
  let isRefreshed = false;
  // Read once: `walk` waits for this look before its next step, so nothing writes to the file
  // meanwhile.
  const text = readFileSync(file, 'utf8');
  const lines = text.split('\n');
  for (const deadline = Date.now() + LONGEST_MS; ; await page.waitForTimeout(50)) {
    const { word, count, rows, total, isFiltered, mode } = await page.evaluate(() => {
      const { __textView: view, __searchPanel: search, __fileChange } = window as unknown as Shell;
      const { top, bottom } = view.host.getBoundingClientRect();
      // Rows may be drawn outside the viewport as well; those that don't overlap it are left out.
      const seen = [...view.host.querySelectorAll<HTMLElement>('.line')].filter((row) => {
        const box = row.getBoundingClientRect();
        return box.bottom > top && box.top < bottom;
      });
      return {
        mode: __fileChange.mode(),
        word: search.currentQuery().text,
        count: search.hitCount(),
        total: view.list.totalLines,
        isFiltered: view.filterActive,
        rows: seen.map((row) => {
          // Of a long line a part may be drawn. `data-from`, on the body or on a part in it, tells
          // at which character the shown text begins; without it the text begins at 0.
          const body = row.querySelector<HTMLElement>('.line-body')!;
          const part = body.querySelector<HTMLElement>('[data-from]');
          const from = Number(body.dataset.from ?? part?.dataset.from ?? 0);
          return [Number(row.dataset.line) - 1, from, body.textContent.slice(0, 50)] as const;
        }),
      };
    });
    // Hits don't overlap: 'x x x' split at 'x' gives four pieces, so three hits. Splitting at an
    // empty word would count characters instead, hence the 0.
    const wanted = word === '' ? 0 : text.split(word).length - 1;
    // A row beyond the end of the file has no line to compare with, and counts as wrong too.
    const wrong = rows.find(([line, from, shown]) => !lines[line]?.startsWith(shown, from));
    // Without any rows, the page is right if a filter is on or the file is empty. With rows, at
    // least one has to be in sight.
    const isEmpty = total === 0 ? !isFiltered && text !== '' : rows.length === 0;
    if (count === wanted && !wrong && !isEmpty) return;
    // In this mode the window is told to refresh, once and after a first mismatch. The loop then
    // goes on waiting for the result.
    if (mode === 'prompt' && !isRefreshed) {
      isRefreshed = true;
      await page.evaluate(() => (window as unknown as Shell).__fileChange.refresh());
    }
    if (Date.now() < deadline) continue;
    if (isEmpty) throw new Error(`The page is empty, and has ${total} rows`);
    if (wrong) throw new Error(`It shows ${JSON.stringify(wrong)}, not ${lines[wrong[0]]?.slice(0, 50)}`);
    throw new Error(`${count} hits of ${JSON.stringify(word)}, not ${wanted}`);
  }
}
