/*
 * Pins down how an update manifest and its source are read, by feeding small literal inputs to the
 * parser, the version comparison and the source lookup. Nothing touches the network or the disk,
 * and no case shares state with another.
 */
import { expect, it } from 'vitest';
import { isNewerVersion, parseManifest } from './manifest.ts';
import { findUpdateSource, isUpdateSourceSet } from './source.ts';

/**
 * Each field sits at an edge that must still pass: capitals in the digest and in the .EXE ending,
 * a query after the path, and exactly the largest size allowed.
 */
const valid = {
  version: '1.10.0',
  url: 'https://example.org/Setup.EXE?a=1',
  sha256: 'AB'.repeat(32),
  size: 2 ** 31,
};

it('accepts a manifest in order and brings it into one form', () => {
  expect(parseManifest(JSON.stringify({ ...valid, size: '5', notes: 7, other: 1 }))).toEqual({
    ok: true,
    manifest: { ...valid, notes: '', sha256: 'ab'.repeat(32), size: 5 },
  });
  expect(parseManifest({ ...valid, url: 'http://127.0.0.1/a.exe' }, true)).toMatchObject({ ok: true });
});

// Checks run in the order version, sha256, size, url, and the first failure is the one reported:
// the row with a bad version and an empty digest names the version. An array passes as an object
// but has no version.
it.each([
  ['{', '清单不是合法 JSON'],
  ['7', '清单不是对象'],
  [[valid], '版本号不合法：(空)'],
  [{ ...valid, version: '1.2.3-beta', sha256: '' }, '版本号不合法：1.2.3-beta'],
  [{ ...valid, sha256: 'ab', size: 0 }, 'sha256 缺失或格式不对'],
  [{ ...valid, size: 2 ** 31 + 1 }, 'size 缺失或不是合理字节数'],
  [{ ...valid, size: 1.5 }, 'size 缺失或不是合理字节数'],
  [{ ...valid, url: '/Setup.exe' }, '下载地址不是合法 URL'],
  [{ ...valid, url: 'http://example.org/Setup.exe' }, '下载地址必须是 https'],
  [{ ...valid, url: 'https://example.org/Setup?f=a.exe' }, '下载地址必须指向 .exe 安装包'],
])('refuses %j', (input, error) => {
  expect(parseManifest(input)).toEqual({ ok: false, error });
});

// Parts compare as numbers: 10 beats 9, and 02 equals 2.
it.each([
  ['0.1.10', '0.1.9', true],
  ['1.0.0', '0.9.9', true],
  ['1.02.3', '1.2.3', false],
  ['0.9.9', '1.0.0', false],
  ['1.2.3-beta', '1.0.0', false],
  ['2.0.0', '1.0', false],
])('%s is newer than %s: %s', (a, b, isNewer) => {
  expect(isNewerVersion(a, b)).toBe(isNewer);
});

// The switch wins over the environment. Plain http needs a port, a slash or the end right after
// the loopback name.
it.each([
  [['--update-base=https://a.org//'], { KOVI_UPDATE_BASE: 'https://b.org' }, 'https://a.org', false],
  [[], { KOVI_UPDATE_BASE: 'http://localhost:80/x/' }, 'http://localhost:80/x', true],
  [['--update-base=http://127.0.0.1.evil.org'], {}, 'http://127.0.0.1.evil.org', false],
])('takes updates as %j and %j say', (argv, env, base, allowHttp) => {
  expect(findUpdateSource(argv, env)).toEqual({ base, allowHttp });
});

it('knows that no source has been set', () => {
  const sources = [findUpdateSource([], {}), findUpdateSource(['--update-base='], {})];
  expect(sources.map(isUpdateSourceSet)).toEqual([false, false]);
});
