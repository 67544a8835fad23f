/** What pages are told of the lines they show, and how what they ask of others is refused. */

import { appendFileSync, writeFileSync } from 'node:fs';
import { expect, it } from 'vitest';
import type { IndexedOpen } from '../../bridge/families/files.ts';
import { nameOf, type Rows } from '../../core/app/reading.ts';
import { setUp } from '../save/test-support.ts';
import type { TestFiles } from './test-support.ts';

type Window = ReturnType<TestFiles['window']>;

/**
 * A header and three rows that aren't sorted; "x" stands in the rows b and c but not in a, so
 * sorting and filtering each show in the lines.
 */
const LINES = 'name,group\nb,x\na,y\nc,x\n';

const rowsOf = (reply: { readonly rows?: Rows }) => reply.rows!;
const opened = async (page: Window, path: string) => rowsOf((await page.reopen(path)) as IndexedOpen);

/**
 * Leaves every earlier line at its number, whereas `insert` moves them all down by one.
 */
const append = (path: string) => appendFileSync(path, 'd,x\n');
const insert = (path: string) => writeFileSync(path, `d,x\n${LINES}`);

// Each case has a label, what the second window does, whether the first window's lines are others
// afterwards, and a change made to the file just before.
it.each<[string, (page: Window, path: string) => unknown, boolean, ((path: string) => void)?]>([
  ['reload the same file', (page, path) => page.reload(path), false],
  ['open it again', (page, path) => page.reopen(path), false],
  ['follow its growth', (page, path) => page.bigfile.extend(path), false, append],
  ['reload it grown', (page, path) => page.reload(path), false, append],
  ['choose the encoding it has', (page, path) => page.encoding.set(path, 'utf8'), false],
  ['choose another encoding', (page, path) => page.encoding.set(path, 'gbk'), true],
  ['reload another file', (page, path) => page.reload(path), true, insert],
  ['save cells', (page, path) => page.table.saveCells(path, [{ row: 1, line: 'b,z' }], null), true],
])('the lines are others when windows %s: %s', async (_, act, areOthers, change) => {
  const test = setUp();
  const path = test.write('a.csv', LINES);
  const [one, two] = [test.window(), test.window()];
  const before = await opened(one, path);
  await opened(two, path);
  // Comes after both windows have opened the file, so the first one still holds the name of rows
  // from before the change.
  change?.(path);
  await act(two, path);
  const reply = await one.bigfile.readLines(path, 0, 1, nameOf(before));
  // The old name must be refused exactly when the lines are others.
  expect(reply.error === undefined).toBe(!areOthers);
  if (!areOthers) return;
  const now = rowsOf(reply);
  // The refusal carries the rows now in force, and asking again by their name must work, so a page
  // can go on without opening the file anew.
  expect(now.reading.id).not.toBe(before.reading.id);
  expect(await one.bigfile.readLines(path, 0, 1, nameOf(now))).toMatchObject({ lines: { length: 1 } });
  // Where the page heard of it, it heard the same.
  const told = test.pushes.filter(({ page, payload }) => page === one.page && payload.rows).at(-1);
  expect(told?.payload.rows).toEqual(now);
});

it('tells the rows that are in force after each change of them, and after one that fails', async () => {
  const test = setUp();
  const path = test.write('a.csv', LINES);
  const page = test.window();
  const whole = await opened(page, path);
  const { table, bigfile } = page;
  expect(whole).toMatchObject({ query: null, sort: null, filters: [] });
  // Sorting changes the rows but not the reading: its id and the rest stay, while the name of the
  // unsorted rows is refused from then on.
  const sorted = rowsOf(await table.sort(path, 0, 'desc', ',', 1, nameOf(whole)));
  expect(sorted).toMatchObject({ sort: { col: 0, dir: 'desc' }, reading: whole.reading });
  expect(await bigfile.lineCount(path, nameOf(whole))).toMatchObject({ error: /./, rows: sorted });

  // Filtering a column keeps the sort. Of b, a and c, sorted downwards, the filter leaves b and
  // then a.
  const both = rowsOf(await table.filterColumn(path, 0, ['a', 'b'], ',', 1, nameOf(sorted)));
  expect(both).toMatchObject({ sort: { col: 0 }, filters: [{ col: 0 }] });
  expect(await bigfile.readLines(path, 0, 9, nameOf(both))).toMatchObject({ lines: ['b,x', 'a,y'] });
  // Filtering by a text starts over: the sort is gone.
  const matching = rowsOf(await bigfile.filter(path, 'x'));
  expect(matching).toMatchObject({ query: 'x', sort: null });
  // The file is overwritten behind the window's back, so the next sort fails, and its reply must
  // still name the rows that were in force.
  writeFileSync(path, 'others');
  expect(await table.sort(path, 0, 'asc', ',', 1)).toMatchObject({ error: /重新读取/, rows: matching });
});

it('keeps the rows of a window that goes on with its file after another could not be shown', async () => {
  const test = setUp();
  const path = test.write('a.csv', LINES);
  const page = test.window();
  await opened(page, path);
  const filtered = rowsOf(await page.bigfile.filter(path, 'x'));
  // Reopening with the name of the filtered rows keeps them; without a name, as below, the file
  // opens unfiltered.
  expect(await page.reopen(path, nameOf(filtered))).toMatchObject({ rows: filtered });
  expect(await opened(page, path)).toMatchObject({ query: null });
});
