/*
 * Checks which names in a command line are opened or compared, with a fixed list in place of the
 * disk. Most cases put `app` first, because one leading argument is skipped by default. The last
 * test passes no `isFile`, so there the name's extension alone decides.
 */
import { describe, expect, it } from 'vitest';
import { filePathsFromArgv, initialIntentFromArgv, type OpenArgsOptions } from './open-args.ts';

const DISK = [
  'notes.txt',
  'access',
  '.gitignore',
  'a.csv',
  'b.csv',
  'c.csv',
  'old notes.md',
  'setup.EXE',
  'x.MJS',
];
/**
 * `src` and `gone` are not in the list, so folders and missing files look the same to the code:
 * neither is a file.
 */
const fromShell: OpenArgsOptions = { allowAny: true, isFile: (path) => DISK.includes(path) };

describe('initialIntentFromArgv', () => {
  // `setup.EXE` is on the disk, yet its extension rules it out. The repeated `a.csv` counts once,
  // which leaves no pair, so the ordinary search for one file takes over.
  it.each([
    ['the first file, whatever stands around it', ['.', 'notes.txt', '--no-sandbox'], 'notes.txt'],
    ['a name with blanks, without those around it', ['  old notes.md '], 'old notes.md'],
    ['a file without an extension', ['access'], 'access'],
    ['a hidden file', ['.gitignore'], '.gitignore'],
    ['a script', ['x.MJS'], 'x.MJS'],
    [
      'a file before folders, missing files and programs',
      ['src', 'gone.txt', 'setup.EXE', 'access'],
      'access',
    ],
    ['the first name where none is that of a file', ['--no-sandbox', 'gone', 'src', 'gone.txt'], 'gone'],
    ['nothing from switches', ['--user-data-dir=notes.txt', '-notes.txt'], null],
    ['one file where two to compare were wanted', ['--diff', 'a.csv', 'a.csv'], 'a.csv'],
  ])('opens %s', (_, argv, path) => {
    expect(initialIntentFromArgv(['app', ...argv], fromShell)).toEqual(
      path === null ? { kind: 'restore' } : { kind: 'file', path },
    );
  });

  // Words before the switch don't count, and `src` is passed over because two real files follow
  // it.
  it.each([
    [['--diff', 'a.csv', 'b.csv', 'c.csv']],
    [['notes.txt', '--DIFF', '--no-sandbox', 'a.csv', '-x', 'b.csv']],
    [['-diff', 'src', 'a.csv', 'b.csv']],
  ])('compares the first two files behind the switch: %j', (argv) => {
    const pair = { kind: 'diff', pathA: 'a.csv', pathB: 'b.csv' };
    expect(initialIntentFromArgv(['app', ...argv], fromShell)).toEqual(pair);
  });

  // With fewer than two files found, the pair is taken from all names behind the switch, so `gone`
  // keeps its place.
  it('leaves it to the comparison to tell that one of them is missing', () => {
    const intent = initialIntentFromArgv(['app', '--diff', 'a.csv', 'gone'], fromShell);
    expect(intent).toEqual({ kind: 'diff', pathA: 'a.csv', pathB: 'gone' });
  });

  // `--diff` stands at index 0, inside the skipped part, so no pair is sought; null and 7 are
  // filtered out before any trimming.
  it('sees no switch among the words it skips, and survives words that are no text', () => {
    const argv = ['--diff', null, 'a.csv', 7, 'b.csv'];
    expect(initialIntentFromArgv(argv, fromShell)).toEqual({ kind: 'file', path: 'a.csv' });
  });
});

// Names are compared as exact text: `a.TXT` and `a.txt` both stay, the repeat goes. `allowAny`
// adds `b.tar`, but not `access`, which has no extension, nor `c.dll`.
it('takes only featured types by itself, and without a look at the disk no name that may be a folder', () => {
  const argv = ['app', 'a.TXT', 'a.txt', 'a.txt', 'access', 'b.tar', 'c.dll'];
  expect(filePathsFromArgv(argv)).toEqual(['a.TXT', 'a.txt']);
  expect(filePathsFromArgv(argv, { allowAny: true })).toEqual(['a.TXT', 'a.txt', 'b.tar']);
});
