/*
 * Checks the listing of folders against a small tree on the real disk: one level at a time, with
 * or without a root that must not be left, and all files below a root at once. The tree is built
 * once and shared, so the expected lists depend on every name in it. `secret` lies beside `root`
 * and stands for what must stay out of reach. Where the system can't make links, the cases that
 * need them are dropped.
 */
import { mkdir, mkdtemp, rm, symlink, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, beforeAll, describe, expect, it } from 'vitest';
import { hasLinks, isWindows } from '../../bigfile/test-system.ts';
import { LIST_MAX_FILES } from '../../core/project/shown-entries.ts';
import { listDirEntries, listInsideRoot, listProjectFiles } from './list-folders.ts';

let folder: string;
let root: string;

/**
 * A path that ends in a slash becomes a folder with all its parents, any other an empty file whose
 * folder must exist already.
 */
async function make(path: string): Promise<void> {
  if (!path.endsWith('/')) await writeFile(join(folder, path), '');
  else await mkdir(join(folder, path), { recursive: true });
}

beforeAll(async () => {
  folder = await mkdtemp(join(tmpdir(), 'kovi-list-'));
  root = join(folder, 'root');
  // The deep folder comes first because the files below are put into it at several levels.
  for (const path of ['secret/', 'secret/s.txt', 'root/1/2/3/4/5/6/7/', 'root/.git/', 'root/node_modules/']) {
    await make(path);
  }
  // `.txt` is a bare extension without a name and `x.exe` can't be opened: neither is expected in
  // any list. `b.TXT` is, so case doesn't matter.
  for (const name of ['b.TXT', 'a.log', '.notes.txt', '.txt', 'x.exe', '1/2/c.md', '1/2/3/4/5/6/d.md']) {
    await make(`root/${name}`);
  }
  // In the seventh folder down, one further than `d.md`, which is the deepest file still listed.
  await make('root/1/2/3/4/5/6/7/too-deep.md');
  for (const name of ['图 10.png', '图 2.png']) await make(`secret/${name}`);
  if (!hasLinks) return;
  // One link leads out of the root, one stays inside and one points to a single file outside.
  await symlink(join(folder, 'secret'), join(root, 'out'));
  await symlink(join(root, '1'), join(root, 'in'));
  await symlink(join(folder, 'secret/s.txt'), join(root, 's.txt'));
});
afterAll(() => rm(folder, { recursive: true }));

describe('one level', () => {
  it('shows folders first, then openable files, and follows no link', async () => {
    const { status, entries } = await listInsideRoot(root, '');
    expect([status, ...entries.map((entry) => entry.name)]).toEqual([
      'ok',
      '1',
      '.notes.txt',
      'a.log',
      'b.TXT',
    ]);
  });

  // Comparing character codes would put `s.txt` first and 10 before 2.
  it('counts by the numbers in the names', async () => {
    const { entries } = await listDirEntries(join(folder, 'secret'));
    expect(entries.map(({ name }) => name)).toEqual(['图 2.png', '图 10.png', 's.txt']);
  });

  // A link that stays inside can be opened when named, and its entries keep the link's name:
  // `in/2`, not `1/2`.
  const throughLinks: [string, string, string[]][] = [
    ['in', 'ok', ['in/2']],
    ['out', 'denied', []],
  ];
  it.each<[string, string, string[]]>([
    ...(hasLinks ? throughLinks : []),
    ['/1/2/', 'ok', ['1/2/3', '1/2/c.md']],
    ['..', 'denied', []],
    ['1/../../secret', 'denied', []],
    ['gone', 'error', []],
    ['a.log', 'error', []],
  ])('%s: %s', async (dir, status, rels) => {
    // Slashes around the folder are dropped, so `/1/2/` answers keys that begin with `1/2`.
    // Leaving the root is denied, while a missing folder or a file in its place is an error.
    const listing = await listInsideRoot(root, dir);
    expect([listing.status, listing.entries.map(({ rel }) => rel)]).toEqual([status, rels]);
  });

  // The absolute path of the test's root serves as the folder below `/`; the four entries are
  // those of the first test.
  it.skipIf(isWindows)('shows all of the root "/"', async () => {
    expect((await listInsideRoot('/', root)).entries).toHaveLength(4);
  });

  it('tells a refused folder from a broken one', async () => {
    const list = (code: string) => () => Promise.reject(Object.assign(new Error(), { code }));
    expect((await listDirEntries(root, { list: list('EACCES') })).status).toBe('denied');
    expect((await listDirEntries(root, { list: list('EIO') })).status).toBe('error');
  });
});

describe('all files', () => {
  // Here folders don't go first: `.notes.txt` precedes what lies in `1`. Within `1/2`, the folder
  // `3` sorts before `c.md`, so the deeper file comes earlier.
  it('come depth first down to the sixth level', async () => {
    const { items, truncated } = await listProjectFiles(root);
    expect(items.map(({ rel }) => rel)).toEqual([
      '.notes.txt',
      '1/2/3/4/5/6/d.md',
      '1/2/c.md',
      'a.log',
      'b.TXT',
    ]);
    // The last item is `b.TXT`: its extension is told in lower case and without the dot.
    expect([items.at(-1)?.ext, truncated]).toEqual(['txt', false]);
  });

  // Exactly as many files as the limit allows are a complete list; one more leaves the length as
  // it is and sets `truncated`.
  it('end at the limit', async () => {
    const many = join(folder, 'many');
    await mkdir(many);
    await Promise.all(
      Array.from({ length: LIST_MAX_FILES }, (_, i) => writeFile(join(many, `${i}.txt`), '')),
    );
    expect((await listProjectFiles(many)).truncated).toBe(false);
    await writeFile(join(many, 'one-more.txt'), '');
    const { items, truncated } = await listProjectFiles(many);
    expect([items.length, truncated]).toEqual([LIST_MAX_FILES, true]);
  });
});
