import {
  appendFileSync,
  closeSync,
  copyFileSync,
  mkdtempSync,
  rmSync,
  utimesSync,
  writeFileSync,
} from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, it, onTestFinished } from 'vitest';
import { type Fate, fateInTurn, fateOf, readVersionOf } from './file-version.ts';
import { openToRead } from './opened-file.ts';
import { replaceAsOthersDo } from './test-system.ts';

const empty = (rows: number) => ',,,\n'.repeat(rows);
/** Two empty rows are as long as one of these: behind an insertion the end reads as before. */
const table = (rows: number) => Array.from({ length: rows }, (_, n) => `${n + 1e6}\n`).join('');
const SMALL = table(9) + empty(5000);

const write = (text: string) => (path: string) => writeFileSync(path, text);
/** As programs do that write another file first. */
const putCopy = (more: string) => (path: string) => {
  copyFileSync(path, `${path}~`);
  appendFileSync(`${path}~`, more);
  // Some give it the time of the old one as well.
  utimesSync(`${path}~`, 1, 1);
  replaceAsOthersDo(`${path}~`, path);
};

it.each<[string, string, (path: string) => void, Fate, inTurn?: Fate]>([
  ['left alone', SMALL, () => {}, 'same'],
  ['appended to', SMALL, (path) => appendFileSync(path, empty(1)), 'grown'],
  ['given another time', SMALL, (path) => utimesSync(path, 2, 2), 'touched'],
  ['written again as it was', SMALL, write(SMALL), 'touched'],
  ['replaced by a copy', SMALL, putCopy(''), 'touched', 'replaced'],
  ['replaced by a longer copy', SMALL, putCopy(empty(1)), 'replaced'],
  ['given another row before equal ones', SMALL, write(`${table(10)}${empty(5000)}`), 'replaced'],
  [
    'given another row in the middle of a large one',
    table(99_000) + empty(1100),
    write(`${table(50_000)}1234567\n${table(99_000).slice(table(50_000).length)}${empty(1100)}`),
    'replaced',
  ],
])('a file that is %s', async (_, before, change, fate, inTurn = fate) => {
  const folder = mkdtempSync(join(tmpdir(), 'kovi-version-'));
  onTestFinished(() => rmSync(folder, { recursive: true }));
  const path = join(folder, 'a.csv');
  writeFileSync(path, before);
  utimesSync(path, 1, 1);
  const fd = openToRead(path);
  onTestFinished(() => closeSync(fd));
  const version = readVersionOf(fd, before.length);
  change(path);
  expect(await fateOf(path, fd, version)).toBe(fate);
  expect(fateInTurn(path, fd, version)).toBe(inTurn);
});
