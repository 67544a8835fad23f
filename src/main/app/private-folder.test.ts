/*
 * Prepares a data folder for each case, empty of it or with one file inside, calls keepPrivate and
 * compares the permission bits that the folder has afterwards.
 */
import { chmodSync, mkdirSync, mkdtempSync, rmSync, statSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import path from 'node:path';
import { afterAll, expect, it } from 'vitest';
import { keepPrivate } from './private-folder.ts';

const folder = mkdtempSync(path.join(tmpdir(), 'kovi-private-'));
afterAll(() => rmSync(folder, { recursive: true }));

// Left out on Windows, where folders don't have these permission bits.
it.runIf(process.platform !== 'win32').each([
  ['a new one', null, false, 0o700],
  ['one of an earlier version', 'prefs.json', false, 0o700],
  ['one that is named and new', null, true, 0o700],
  ['one that is named and ours', 'state', true, 0o700],
  ['one that is named and holds other things', 'letter.txt', true, 0o755],
])('closes the data folder to others: %s', (name, content, isNamed, mode) => {
  const data = path.join(folder, name);
  if (content) {
    mkdirSync(data);
    // The mode given to mkdir would be cut by the umask; chmod sets it exactly.
    chmodSync(data, 0o755);
    writeFileSync(path.join(data, content), '');
  }
  keepPrivate(data, isNamed);
  // The mask drops the bits that tell the file type.
  expect(statSync(data).mode & 0o777).toBe(mode);
});
