/*
 * Checks path containment and path identity on texts alone, with no files behind them. The
 * platform's case rule is a setting that outlives a call, so it is reset before each test and
 * individual cases override it.
 */
import { afterAll, beforeEach, describe, expect, it } from 'vitest';
import { isSameFilePath, pathIdentityKey } from './identity.ts';
import { isPathSafelyInside, isPathWithin, relativeInProject, setPlatformCaseInsensitive } from './paths.ts';

beforeEach(() => setPlatformCaseInsensitive('linux'));
// Leaves the rule matching the real platform once these tests are done.
afterAll(() => setPlatformCaseInsensitive(process.platform));

describe('relativeInProject', () => {
  // `/data/books2` shares the root's text but not its folder. A root of `/` holds nothing here,
  // although `isPathWithin` accepts it below.
  it.each([
    ['linux', '/data/books', '/data/books/a/b.md', 'a/b.md'],
    ['linux', '/data/books/', '/data/books/a.md', 'a.md'],
    ['linux', '/data/books', '/data/books', ''],
    ['linux', '/data/books', '/data/books2/a.txt', null],
    ['linux', '/', '/a.txt', null],
    ['linux', 'C:\\Proj', 'c:\\proj\\Docs\\A.md', null],
    ['win32', 'C:\\Proj', 'c:\\proj\\Docs\\A.md', 'Docs/A.md'],
    ['darwin', 'C:/Proj/', 'C:\\Proj\\A.md', 'A.md'],
  ])('%s: %s holds %s as %s', (platform, root, path, key) => {
    setPlatformCaseInsensitive(platform);
    expect(relativeInProject(root, path)).toBe(key);
  });
});

describe('isPathSafelyInside', () => {
  // Dot segments are resolved before comparing: the first path starts with the root's text yet
  // ends in `/data/secret`, and the third climbs to `/` and comes back in.
  it.each([
    ['/data/books/../secret/a.txt', false],
    ['/data/books/./a/../b.txt', true],
    ['/data/books/../../../data/books/x', true],
    ['/data/books2/x', false],
  ])('%s: %s', (path, inside) => expect(isPathSafelyInside('/data/books', path)).toBe(inside));
});

describe('isPathWithin', () => {
  // The drive paths match despite their letter case even under the linux rule, unlike in
  // `relativeInProject`.
  it.each([
    ['c:\\books\\a.txt', 'C:\\Books', true],
    ['/data/books/a.txt', '/data/books/', true],
    ['/data/books2/a.txt', '/data/books', false],
    ['/a.txt', '/', true],
    ['', '/data', false],
  ])('%s in %s: %s', (path, root, within) => expect(isPathWithin(path, root)).toBe(within));
});

describe('path identity', () => {
  // Device prefixes, slash direction, repeated separators and a trailing separator leave no trace
  // in the key, and `..` at an absolute root is dropped.
  it.each([
    ['C:\\Books\\', 'c:/Books'],
    ['\\\\?\\C:\\Books\\a.txt', 'C:\\Books\\a.txt'],
    ['\\\\.\\C:\\Books\\a.txt', 'C:\\Books\\a.txt'],
    ['\\\\?\\unc\\server\\share\\a', '//server/share/a'],
    ['C:', 'c:\\'],
    ['/a/./b/../c', '/a//c/'],
    ['/..', '/'],
  ])('%s is %s', (a, b) => expect(isSameFilePath(a, b)).toBe(true));

  // Paths without identity don't even equal themselves. `C:a.txt` has no separator after the
  // colon, so it isn't treated as an absolute drive path.
  it.each([
    ['', ''],
    [null, null],
    ['../x', 'x'],
    ['/Books/a.txt', '/books/a.txt'],
    ['C:\\Books\\a.txt', 'C:\\books\\a.txt'],
    ['C:a.txt', 'C:\\a.txt'],
    ['\\a\\b', '/a/b'],
  ])('%s is not %s', (a, b) => expect(isSameFilePath(a, b)).toBe(false));

  it('folds letter case where the platform does', () => {
    setPlatformCaseInsensitive('darwin');
    expect(pathIdentityKey('/Books/A.txt')).toBe('/books/a.txt');
  });
});
