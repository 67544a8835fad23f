/** Where n, p and Enter lead in a comparison, something to see is: however wide its rows are. */
import { mkdtempSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import path from 'node:path';
import type { Page } from 'playwright-core';
import { afterAll, beforeAll, expect, it } from 'vitest';
import { removeFolder, shareApp } from '../harness.ts';
import type { ShellWindow } from '../shell/window.ts';

declare const window: ShellWindow;

const running = shareApp();
let folder: string;
beforeAll(() => {
  folder = mkdtempSync(path.join(tmpdir(), 'kovi 对比 '));
});
afterAll(() => removeFolder(folder));

async function compare(page: Page, name: string, a: readonly string[], b: readonly string[]): Promise<void> {
  const pair = [a, b].map((lines, side) => {
    const file = path.join(folder, `${side} ${name}`);
    writeFileSync(file, `${lines.join('\n')}\n`);
    return file;
  });
  await page.evaluate(([a, b]) => window.__diff.enter(a!, b!), pair);
  await page.waitForFunction(() => window.__diff.hunksReady);
}

/** The texts of the marks that nothing covers, of those that a selector finds. */
const inSight = (page: Page, marks: string) =>
  page.locator('#diff-view').evaluate(
    (_, marks) =>
      [...document.querySelectorAll(marks)].flatMap((mark) => {
        const { left, top, right, bottom } = mark.getBoundingClientRect();
        const isSeen = [left + 1, Math.min(right, left + 40) - 3].every((x) => {
          const there = document.elementFromPoint(x, (top + bottom) / 2);
          return there !== null && (mark.contains(there) || there.contains(mark));
        });
        return isSeen ? [mark.textContent] : [];
      }),
    marks,
  );

const CHANGE = ['[data-cell-diff="changed"]', '.diff-inline-del', '.diff-inline-ins']
  .map((mark) => `[data-diff-active="1"] ${mark}`)
  .join();

it.each(['unified', 'split'])('leads through a table of 60 columns (%s)', async (layout) => {
  const names = Array.from({ length: 60 }, (_, column) => (column === 0 ? 'id' : `column ${column}`));
  const rows = Array.from({ length: 400 }, (_, row) => names.map((_, column) => `${1000 * row + column}`));
  const changed = rows.map((row) => [...row]);
  const places = [59, 1, 30, 58, 2, 45].map((column, at) => [50 * at + 20, column] as const);
  for (const [row, column] of places) changed[row]![column] = `new ${column}`;
  const table = (body: readonly (readonly string[])[]) => [names, ...body].map((row) => row.join(','));
  const page = await running.open();
  await compare(page, 'wide.csv', table(rows), table(changed));
  if (layout === 'split') await page.click('#diff-layout-toggle');
  await expect.poll(() => inSight(page, CHANGE)).toContainEqual(expect.stringContaining('new 59'));

  for (const [, column] of [...places.slice(1), places[0]!]) {
    await page.keyboard.press('n');
    await expect.poll(() => inSight(page, CHANGE)).toContainEqual(expect.stringContaining(`new ${column}`));
  }
  await page.keyboard.press('Control+f');
  // Across two cells, and in the separator alone.
  for (const [query, key] of [
    ['9,1', 'Enter'],
    [',', 'Shift+Enter'],
  ] as const) {
    await page.fill('#diff-find-input', query);
    await expect.poll(() => inSight(page, '.diff-hit-cur')).not.toEqual([]);
    for (let step = 0; step < 4; step++) {
      const before = await page.textContent('#diff-find-count');
      await page.keyboard.press(key);
      await expect.poll(() => page.textContent('#diff-find-count')).not.toBe(before);
      await expect.poll(() => inSight(page, '.diff-hit-cur')).not.toEqual([]);
    }
  }
});

it.each(['unified', 'split'])(
  'shows every changed cell of a run of rows before the next change (%s)',
  async (layout) => {
    const names = Array.from({ length: 60 }, (_, column) => (column === 0 ? 'id' : `column ${column}`));
    const rows = Array.from({ length: 200 }, (_, row) => names.map((_, column) => `${1000 * row + column}`));
    const changed = rows.map((row) => [...row]);
    const places = [40, 3, 59, 10, 25, 58].map((column, at) => [100 + Math.floor(at / 2), column] as const);
    for (const [row, column] of [...places, [190, 5]] as const) changed[row]![column] = `n${column}`;
    const table = (body: readonly (readonly string[])[]) => [names, ...body].map((row) => row.join(','));
    const page = await running.open();
    await compare(page, 'run.csv', table(rows), table(changed));
    if (layout === 'split') await page.click('#diff-layout-toggle');

    const position = () => page.textContent('#diff-pos');
    const sight = async () => [await position(), ...(await inSight(page, CHANGE))];
    const news = (texts: readonly (string | null)[]) => texts.flatMap((text) => text?.match(/n\d+/) ?? []);
    /** What a key shows on the way to the other change. */
    async function walk(key: string, from: string): Promise<Set<string>> {
      await expect.poll(async () => news(await sight())).not.toEqual([]);
      const seen = new Set<string>();
      while ((await position()) === from) {
        const before = await sight();
        for (const text of news(before)) seen.add(text);
        await page.keyboard.press(key);
        await expect.poll(sight).not.toEqual(before);
      }
      return seen;
    }
    const all = places.map(([, column]) => `n${column}`).sort();
    expect([...(await walk('n', '第 1/2 处'))].sort()).toEqual(all);
    expect([...(await walk('n', '第 2/2 处'))]).toEqual(['n5']);
    expect([...(await walk('n', '第 1/2 处'))].sort()).toEqual(all);
    await walk('p', '第 2/2 处');
    expect([...(await walk('p', '第 1/2 处'))].sort()).toEqual(all);
  },
);

it.each(['unified', 'split'])('leads through lines that are wider than the window (%s)', async (layout) => {
  const line = (row: number) => `${row} `.padEnd(3_000, `word ${row} `);
  const lines = Array.from({ length: 300 }, (_, row) => line(row));
  const changed = lines.map((text, row) => {
    const at = [2_900, 10, 1_500][(row / 10) % 3];
    return row % 10 || at === undefined ? text : `${text.slice(0, at)}CHANGED${text.slice(at)}`;
  });
  const page = await running.open();
  await compare(page, 'wide.txt', lines, changed);
  if (layout === 'split') await page.click('#diff-layout-toggle');
  for (let step = 0; step < 4; step++) {
    await page.keyboard.press('n');
    await expect.poll(() => inSight(page, CHANGE)).toContainEqual(expect.stringContaining('CHANGED'));
  }
  await page.keyboard.press('Control+f');
  await page.fill('#diff-find-input', 'changed');
  for (let step = 0; step < 5; step++) {
    await expect.poll(() => inSight(page, '.diff-hit-cur')).toEqual(['CHANGED']);
    const before = await page.textContent('#diff-find-count');
    await page.keyboard.press('Enter');
    await expect.poll(() => page.textContent('#diff-find-count')).not.toBe(before);
  }
});

it.each(['unified', 'split'])('leads through lines of three million characters (%s)', async (layout) => {
  const words = (from: number) => Array.from({ length: 100_000 }, (_, at) => `"k${from + at}":1,`).join('');
  const [first, second, third] = [words(1e6), words(2e6), words(3e6)];
  const line = (...edits: readonly string[]) =>
    `{${first}${edits[0]}${second}${edits[1]}${third}${edits[2]}}`;
  const a = ['short', line('old', 'gone', 'same'), 'between', line('a', 'b', 'c')];
  const b = ['short', line('new', 'here', 'same'), 'between', line('a', 'b', 'changed')];
  const page = await running.open();
  await compare(page, 'minified.txt', a, b);
  if (layout === 'split') await page.click('#diff-layout-toggle');
  const seen = () => inSight(page, CHANGE);
  await expect.poll(seen).toEqual(['old', 'new']);
  for (const [key, marks, position] of [
    ['n', ['gone', 'here'], '第 1/2 处'],
    ['n', ['c', 'changed'], '第 2/2 处'],
    ['p', ['gone', 'here'], '第 1/2 处'],
    ['p', ['old', 'new'], '第 1/2 处'],
    ['p', ['c', 'changed'], '第 2/2 处'],
  ] as const) {
    await page.keyboard.press(key);
    await expect.poll(seen).toEqual(marks);
    expect(await page.textContent('#diff-pos')).toBe(position);
  }
  expect(await page.locator('.diff-line').first().textContent()).not.toContain('…');
  await page.keyboard.press('Control+f');
  await page.fill('#diff-find-input', 'k3099999');
  for (let step = 0; step < 4; step++) {
    await expect.poll(() => inSight(page, '.diff-hit-cur')).toEqual(['k3099999']);
    const before = await page.textContent('#diff-find-count');
    await page.keyboard.press('Enter');
    await expect.poll(() => page.textContent('#diff-find-count')).not.toBe(before);
  }
});
