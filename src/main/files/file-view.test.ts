import { appendFileSync, readFileSync, renameSync } from 'node:fs';
import { expect, it, onTestFinished } from 'vitest';
import type { PageId } from '../../bridge/transport.ts';
import { setPlatformCaseInsensitive } from '../../core/project/paths.ts';
import { workHere } from '../table/test-support.ts';
import type { FileView } from './file-view.ts';
import { testFiles } from './test-support.ts';

const TABLE = { delim: ',', headerDepth: 1, work: workHere };

function open(content: string | Uint8Array): FileView {
  const test = testFiles();
  const path = test.write('table.csv', content);
  test.files.registry.openBigFile(path, 1 as PageId);
  return test.files.registry.viewOf(1 as PageId, path);
}

const texts = async (view: FileView) => (await view.readLines(0, 100)).lines;

it('sorts and filters the data lines, header apart, by whole cells', async () => {
  const view = open('name,group\n"c,1",x\na,y\nb,x\nd,\n');
  expect(await view.sortByColumn({ ...TABLE, col: 0, dir: 'desc' })).toEqual({
    active: true,
    sorted: true,
    filtered: false,
    matched: 4,
    total: 5,
  });
  expect(await texts(view)).toEqual(['d,', '"c,1",x', 'b,x', 'a,y']);
  expect([view.toOriginalLine(1), view.toFilteredIndex(3), view.toFilteredIndex(0)]).toEqual([1, 2, 0]);

  await view.setColumnFilter({ ...TABLE, col: 1, keep: ['x', 'y'] });
  await view.setColumnFilter({ ...TABLE, col: 0, keep: ['c,1', 'a'] });
  expect(await texts(view)).toEqual(['"c,1",x', 'a,y']);
  expect(await view.facetOfColumn({ ...TABLE, col: 0 })).toMatchObject({
    values: ['a', 'b', 'c,1'].map((value) => ({ value, count: 1 })),
  });
  expect(await view.setColumnFilter({ ...TABLE, col: 1, keep: [] })).toMatchObject({
    filtered: true,
    matched: 0,
  });

  for (const col of [0, 1]) await view.setColumnFilter({ ...TABLE, col, keep: null });
  expect(await view.sortByColumn({ ...TABLE, col: 0, dir: 'none' })).toEqual({
    active: false,
    sorted: false,
    filtered: false,
    total: 5,
  });
  expect(await texts(view)).toHaveLength(5);
});

it('applies changes in the order sent, and answers each with what they led to', async () => {
  const view = open('name\nb\na\nc\n');
  const replies = await Promise.all([
    view.sortByColumn({ ...TABLE, col: 0, dir: 'desc' }),
    view.setColumnFilter({ ...TABLE, col: 0, keep: ['a', 'b'] }),
  ]);
  expect(replies).toEqual(
    Array(2).fill({ active: true, sorted: true, filtered: true, matched: 2, total: 4 }),
  );
  expect(await texts(view)).toEqual(['b', 'a']);

  const sorted = view.sortByColumn({ ...TABLE, col: 0, dir: 'asc' });
  view.resetTableView();
  expect(await sorted).toMatchObject({ active: false, sorted: false });
  expect(await texts(view)).toHaveLength(4);
});

it('adds what was appended to rows that the same text filters, and looks at the last line again', async () => {
  const view = open('a1\nb\na');
  const query = { text: 'a\\d?$', mode: 'regex' };
  await view.applyFilter(query);
  const { id } = view.rows;
  expect(await texts(view)).toEqual(['a1', 'a']);
  appendFileSync(view.path, 'bc\nb\na2');
  expect(await view.applyFilter(query)).toMatchObject({ active: true, matched: 2, total: 5 });
  expect([await texts(view), view.rows.id]).toEqual([['a1', 'a2'], id]);
  expect(await view.applyFilter('b')).toMatchObject({ matched: 3 });
});

it('waits for the index, so that no row is missing and the limit is the real one', async () => {
  // Longer than a slice of the index, and most lines at the end: an estimate misses them.
  const view = open(`${`${'9'.repeat(10_000)}\n`.repeat(1700)}${'1\n'.repeat(10_000)}`);
  expect(view.lineCount().exact).toBe(false);
  const table = { ...TABLE, headerDepth: 0, col: 0 };
  const all = 11_700;
  expect(await view.sortByColumn({ ...table, dir: 'asc', maxRows: all })).toMatchObject({
    matched: all,
    total: all,
  });
  expect(view.toOriginalLine(0)).toBe(1700);

  const refusal = { error: '行数过多（11700），暂不支持排序与筛选' };
  const maxRows = all - 1;
  expect(await view.sortByColumn({ ...table, dir: 'desc', maxRows })).toEqual({ ...refusal, active: true });
  // What was refused is no part of what comes next.
  await view.setColumnFilter({ ...table, keep: ['1'], maxRows: all });
  expect(view.rows).toMatchObject({ sort: { dir: 'asc' }, filters: [{ col: 0 }] });
  await expect(view.facetOfColumn({ ...table, maxRows })).rejects.toThrow(refusal.error);
});

it('goes on with a sort while another window reads the same file anew', async () => {
  const test = testFiles();
  const page = test.window();
  const path = test.write('table.csv', `${'9,x\n'.repeat(30_000)}1,y\n`);
  await page.reopen(path);
  const view = test.files.registry.viewOf(page.page, path);
  // The other window comes first.
  const work = (async (name, ...args) => {
    test.files.registry.rebuildSession(path);
    return workHere(name, ...args);
  }) as typeof workHere;
  const sorted = view.sortByColumn({ ...TABLE, work, headerDepth: 0, col: 0, dir: 'asc' });
  expect(await sorted).toMatchObject({ active: true, matched: 30_001 });
  expect((await view.readLines(0, 2)).lines).toEqual(['1,y', '9,x']);
});

it.each([1, 200_000])('shows its %d lines while another window has the file read anew', async (count) => {
  const test = testFiles();
  const [one, two] = [test.window(), test.window()];
  const path = test.write('a.log', 'a line of a hundred letters'.padEnd(100).concat('\n').repeat(count));
  for (const page of [one, two]) await page.reopen(path);
  test.files.registry.rebuildSession(path, { reader: one.page });
  expect((await two.bigfile.readLines(path, count - 1, 5)).lines).toHaveLength(1);
});

it('shares one session of a file, however each window writes its path', () => {
  setPlatformCaseInsensitive('win32');
  onTestFinished(() => setPlatformCaseInsensitive(process.platform));
  const test = testFiles();
  const path = test.write('a.txt', 'a\n');
  const { registry } = test.files;
  const [one, two] = [1 as PageId, 2 as PageId];
  registry.openBigFile(path, one);
  registry.openBigFile(path.toUpperCase(), two);
  registry.sendToViewsOf(path.toUpperCase(), 'bigfile:replaced', { path, linesMoved: true });
  const told = test.pushes.filter(({ channel }) => channel === 'bigfile:replaced');
  expect(told.map(({ page }) => page)).toEqual([one, two]);
  registry.dropViews(one, path.toUpperCase());
  expect(registry.isOpen(path)).toBe(true);
  registry.dropViews(two, path);
  expect(registry.isOpen(path)).toBe(false);
});

it('ends with the file: nobody waits for its index any more', async () => {
  const view = open('9'.repeat(20_000_000));
  const facet = view.facetOfColumn({ ...TABLE, col: 0 });
  view.session.close();
  await expect(facet).rejects.toThrow('文件已关闭');
});

it.runIf(process.platform === 'win32')('lets other programs replace what is no longer shown', async () => {
  const test = testFiles();
  const [a, b] = [test.write('a.txt', 'a\n'), test.write('b.txt', 'b\n')];
  const { reopen } = test.window();
  await reopen(a);
  await reopen(b);
  renameSync(test.write('c.txt', 'c\n'), a);
  expect(readFileSync(a, 'utf8')).toBe('c\n');
});

it('goes on reading a file that was opened while another one was being read anew', async () => {
  const test = testFiles();
  const page = test.window();
  const [old, next] = [test.write('a.txt', 'a\n'), test.write('b.txt', 'b\n')];
  await page.reopen(old);
  const reloading = page.reload(old);
  await page.reopen(next);
  await reloading;
  expect((await page.bigfile.readLines(next, 0, 1)).lines).toEqual(['b']);
  expect(test.ctx.watchFileFor).toHaveBeenLastCalledWith(page.page, next, expect.anything());
});
