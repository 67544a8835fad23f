import { afterAll, beforeEach, expect, it } from 'vitest';
import type { PageId } from '../../bridge/transport.ts';
import { setPlatformCaseInsensitive } from '../../core/project/paths.ts';
import { createWorkspaces, storeCacheKey, type Workspaces } from './workspaces.ts';

const [one, two] = [1, 2] as PageId[] as [PageId, PageId];
let spaces: Workspaces;
beforeEach(() => {
  setPlatformCaseInsensitive('linux');
  spaces = createWorkspaces({ userDataDir: '/user' });
});
afterAll(() => setPlatformCaseInsensitive(process.platform));

it.each([
  ['/data/books', '/data/books/deep/a.txt', '/data/books'],
  ['/data/books', '/data/books2/a.txt', '/data/books2'],
  ['/data/books', '/data/Books/a.txt', '/data/Books'],
  ['/', '/data/a.txt', '/data'],
  [null, '/data/a.txt', '/data'],
  ['/data', null, '/data'],
  [null, null, null],
])('a window on %s that opens %s is on %s', (root, path, after) => {
  if (root) spaces.windowProjectRoot.set(one, root);
  if (path) expect(spaces.projectStoreForWindow(one, path).root).toBe(after);
  expect(spaces.windowProjectRoot.get(one) ?? null).toBe(root);
  expect(spaces.ensureWorkspaceRootFor(one, path)).toBe(after);
  expect(spaces.effectiveRootFor(one, path)).toBe(after);
});

it('keeps what belongs to a file directly in "/" apart from every folder', () => {
  const store = spaces.projectStoreForWindow(one, '/a.txt');
  expect([store.root, store.viewKeyFor('/a.txt')]).toEqual([null, expect.stringMatching(/^a\.txt__/)]);
});

it('shares a store between windows until the last one closes', () => {
  const store = spaces.projectStoreForWindow(one, '/data/a.txt');
  expect(spaces.projectStoreForWindow(one, '/data/b.txt')).toBe(store);
  expect(spaces.projectStoreForWindow(two, '/data/b.txt')).toBe(store);
  spaces.releaseWindowStores(one);
  expect([...spaces.projectStores.get('/data')!.windows.keys()]).toEqual([two]);
  expect(spaces.projectStoreForWindow(one, '/data/a.txt')).toBe(store);
  spaces.releaseWindowStores(two);
  spaces.projectStoreForWindow(one, '/data/a.txt');
  expect(spaces.projectStores.size).toBe(0);
});

it('forgets the store of a folder that the window has left', () => {
  const open = (path: string) => {
    spaces.ensureWorkspaceRootFor(one, path);
    return spaces.projectStoreForWindow(one, path);
  };
  const store = open('/data/a.txt');
  expect(open('/data/b.txt')).toBe(store);
  open('/else/a.txt');
  // The place in the file before is saved when the next one is there.
  expect(spaces.projectStoreForWindow(one, '/data/b.txt')).toBe(store);
  for (const name of ['b', 'c']) open(`/else/${name}.txt`);
  expect([...spaces.projectStores.keys()]).toEqual(['/else']);
});

it('folds only the drive letter of a root', () => {
  expect(['C:\\Books', 'c:\\Books', '/Data', null].map(storeCacheKey)).toEqual([
    'c:\\Books',
    'c:\\Books',
    '/Data',
    '__loose__',
  ]);
});
