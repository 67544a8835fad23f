import { appendFileSync, closeSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, it, onTestFinished } from 'vitest';
import { fateOfOpen, readVersionOf } from './file-version.ts';
import { openToRead } from './reads.ts';

const empty = (rows: number) => ',,,\n'.repeat(rows);
/** Two empty rows are as long as one of these: behind an insertion the end reads as before. */
const table = (rows: number) => Array.from({ length: rows }, (_, n) => `${n + 1e6}\n`).join('');

it.each<[string, string, string | null, 'grown' | 'replaced']>([
  ['appended to', table(9) + empty(5000), null, 'grown'],
  ['given another row before equal ones', table(9) + empty(5000), `${table(10)}${empty(5000)}`, 'replaced'],
  [
    'given another row in the middle of a large one',
    table(99_000) + empty(1100),
    `${table(50_000)}1234567\n${table(99_000).slice(table(50_000).length)}${empty(1100)}`,
    'replaced',
  ],
])('a file that is %s', (_, before, after, fate) => {
  const folder = mkdtempSync(join(tmpdir(), 'kovi-version-'));
  onTestFinished(() => rmSync(folder, { recursive: true }));
  const path = join(folder, 'a.csv');
  writeFileSync(path, before);
  const fd = openToRead(path);
  onTestFinished(() => closeSync(fd));
  const version = readVersionOf(fd, before.length);
  if (after === null) appendFileSync(path, empty(1));
  else writeFileSync(path, after);
  expect(fateOfOpen(fd, version)).toBe(fate);
});
