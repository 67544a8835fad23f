import { mkdir, mkdtemp, readFile, rm, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import path from 'node:path';
import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import { RecentFolders } from './recent-folders.ts';

let folder: string;
let time: number;
beforeEach(async () => {
  folder = await mkdtemp(path.join(tmpdir(), 'kovi-recent-'));
  time = 0;
});
afterEach(() => rm(folder, { recursive: true }));

const open = () => new RecentFolders(folder, () => ++time);
const file = () => path.join(folder, 'session.json');
const stored = async () => JSON.parse(await readFile(file(), 'utf8'));
const roots = async (store = open()) => (await store.getRecent()).map((entry) => entry.root);

it('keeps the ten latest workspaces, one entry each, the last recorded first', async () => {
  const store = open();
  for (let n = 1; n <= 11; n++) void store.recordActivity({ root: `/${n}` });
  void store.recordActivity({ root: '/5', filePath: '/5/a.txt', position: { kind: 'text', line: 7 } });
  void store.recordActivity({ root: '' });
  await store.flush();
  expect(await roots()).toEqual(['/5', '/11', '/10', '/9', '/8', '/7', '/6', '/4', '/3', '/2']);
  expect(await open().getMostRecent()).toEqual({
    root: '/5',
    filePath: '/5/a.txt',
    position: { kind: 'text', line: 7 },
    lastActive: 12,
  });
  expect(await readFile(file(), 'utf8')).toMatch(/^\{\n {2}"version": 1,\n[\s\S]*\}\n$/);
});

it('forgets the position when a workspace is recorded without one', async () => {
  const store = open();
  void store.recordActivity({ root: '/a', filePath: '/a/b', position: { kind: 'pdf', page: 2 } });
  await store.recordActivity({ root: '/a', filePath: '/a/b' });
  expect(await store.getMostRecent()).toMatchObject({ position: null });
});

it('keeps what it reads in its order, passes over bad entries and goes on recording', async () => {
  const recent = [null, { root: '/old', lastActive: 1 }, { root: 5 }, 'x', { root: '/new', lastActive: 9 }];
  await writeFile(file(), JSON.stringify({ version: 2, recent, other: true }));
  const store = open();
  expect(await roots(store)).toEqual(['/old', '/new']);
  await store.recordActivity({ root: '/now' });
  expect(await stored()).toMatchObject({ version: 2, recent: [{ root: '/now' }, { root: '/old' }, {}] });
  expect(Object.keys(await stored())).toEqual(['version', 'recent']);
});

it.each(['not json', '{"recent":{}}', '[]'])('reads %j as nothing stored', async (text) => {
  await writeFile(file(), text);
  expect(await open().getMostRecent()).toBeNull();
});

it('goes on in memory while the disk refuses', async () => {
  const log = vi.spyOn(console, 'error').mockImplementation(() => {});
  await mkdir(file());
  const store = open();
  expect(await store.recordActivity({ root: '/a' })).toBe(true);
  expect(log.mock.calls[0]?.[0]).toMatch(/^\[session\] 保存失败：./);
  await rm(file(), { recursive: true });
  await store.recordActivity({ root: '/b' });
  expect(await roots()).toEqual(['/b', '/a']);
  log.mockRestore();
});
