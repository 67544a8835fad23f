import { existsSync, readdirSync, readFileSync, renameSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { beforeEach, expect, it, onTestFinished } from 'vitest';
import { putBack, replaceFile } from './replace-file.ts';
import { temporaryFolder } from './test-support.ts';

let folder: string;
let from: string;
let to: string;
beforeEach(() => {
  folder = temporaryFolder();
  from = join(folder, 'new.tmp');
  to = join(folder, 'a.txt');
  writeFileSync(from, 'new');
  writeFileSync(to, 'old');
});

const text = () => readFileSync(to, 'utf8');

/** Renames as Windows makes them: nothing takes the place of an open file, and a locked one stays where it is. */
function renameOnWindows({ open = '', isLocked = (_: string) => false }) {
  return (source: string, target: string) => {
    const isReplaced = source !== target && existsSync(target);
    if (isLocked(source) || (isReplaced && (target === open || isLocked(target)))) {
      throw Object.assign(new Error('refused'), { code: 'EPERM' });
    }
    renameSync(source, target);
  };
}

it('moves an open file aside, in the turn of the check, and leaves nothing of it', async () => {
  let turns = 0;
  const turn = setInterval(() => turns++, 0);
  onTestFinished(() => clearInterval(turn));
  await replaceFile(from, to, { rename: renameOnWindows({ open: to }), check: () => void (turns = 0) });
  expect([turns, text()]).toEqual([0, 'new']);
  await expect.poll(() => readdirSync(folder)).toEqual(['a.txt']);
});

it.each(['new.tmp', 'a.txt'])(
  'waits for a scanner that holds %s, with the old file in its place',
  async (name) => {
    const seen: string[] = [];
    const isLocked = (path: string) => path === join(folder, name) && seen.length < 3;
    const rename = renameOnWindows({ open: to, isLocked });
    await replaceFile(from, to, { rename, check: () => void seen.push(text()) });
    expect([seen, text()]).toEqual([['old', 'old', 'old'], 'new']);
  },
);

it('puts the old file back when the new one can\u2019t follow, at once or when its path is opened', async () => {
  /** Renames that bring a file to the path fail as long as there are codes. */
  const failing = (...codes: string[]) => ({
    rename(source: string, target: string) {
      const code = target === to ? codes.shift() : undefined;
      if (code) throw Object.assign(new Error('refused'), { code });
      renameSync(source, target);
    },
  });
  await expect(replaceFile(from, to, failing('EPERM', 'EIO'))).rejects.toThrow('refused');
  expect([text(), readdirSync(folder)]).toEqual(['old', ['a.txt', 'new.tmp']]);
  // As if the process had ended in between.
  await expect(replaceFile(from, to, failing('EPERM', 'EIO', 'EIO'))).rejects.toThrow('refused');
  expect(existsSync(to)).toBe(false);
  expect([putBack(to), text(), putBack(to)]).toEqual([true, 'old', false]);
  expect(readdirSync(folder)).toEqual(['a.txt', 'new.tmp']);
});
