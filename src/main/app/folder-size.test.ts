/*
 * Measures small real folders whose sums are known, and sets a low cap to see where the count
 * ends.
 */
import { mkdirSync, mkdtempSync, rmSync, symlinkSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import path from 'node:path';
import { afterEach, beforeEach, expect, it } from 'vitest';
import { hasLinks } from '../../bigfile/test-system.ts';
import { dirSize } from './folder-size.ts';

let folder: string;
beforeEach(() => {
  folder = mkdtempSync(path.join(tmpdir(), 'kovi-size-'));
});
afterEach(() => rmSync(folder, { recursive: true }));

it('adds up the files of all folders below and follows no link', async () => {
  mkdirSync(path.join(folder, 'a/b'), { recursive: true });
  writeFileSync(path.join(folder, 'a/b/one'), 'x'.repeat(10));
  writeFileSync(path.join(folder, 'two'), 'x'.repeat(5));
  // A link back to the top: following it would count the same files over and over.
  if (hasLinks) symlinkSync(folder, path.join(folder, 'a/again'));
  expect(await dirSize(folder)).toEqual({ bytes: 15, truncated: false });
  // A folder that can't be listed counts as empty.
  expect(await dirSize(path.join(folder, 'gone'))).toEqual({ bytes: 0, truncated: false });
});

it('stops when it has met too many entries, without measuring the last', async () => {
  for (const name of ['a', 'b', 'c']) writeFileSync(path.join(folder, name), 'x');
  expect(await dirSize(folder, 4)).toEqual({ bytes: 3, truncated: false });
  // The third entry reaches the cap before its size is added, so two of the three bytes are
  // counted.
  expect(await dirSize(folder, 3)).toEqual({ bytes: 2, truncated: true });
});
