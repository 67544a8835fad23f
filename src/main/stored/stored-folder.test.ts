/*
 * Drives a project's stored files through openProject, on real files, links and pipes. Before each
 * test a fresh project folder with its .kovi-reader is made, and beside it a second folder whose
 * one file, profile, must come through untouched. What a test needs in .kovi-reader is put there
 * before the project is opened; the outcome is then judged by the replies and by what lies on the
 * disk.
 */
import { execFileSync } from 'node:child_process';
import {
  chmodSync,
  existsSync,
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  rmSync,
  statSync,
  symlinkSync,
  truncateSync,
  writeFileSync,
} from 'node:fs';
import { tmpdir } from 'node:os';
import path from 'node:path';
import { afterEach, beforeEach, describe, expect, it, vi } from 'vitest';
import { openProject } from '../project/store.ts';

let folder: string;
let root: string;
let elsewhere: string;
beforeEach(() => {
  folder = mkdtempSync(path.join(tmpdir(), 'kovi-stored-'));
  root = path.join(folder, 'cloned');
  elsewhere = path.join(folder, 'elsewhere');
  mkdirSync(path.join(root, '.kovi-reader'), { recursive: true });
  mkdirSync(elsewhere);
  writeFileSync(path.join(elsewhere, 'profile'), '{}');
});
afterEach(() => rmSync(folder, { recursive: true, force: true }));

const config = () => path.join(root, '.kovi-reader');
const own = (name: string) => path.join(config(), name);
const open = () => openProject(root, { userDataDir: path.join(folder, 'user'), logError: vi.fn() });
const book = () => path.join(root, 'a.txt');

// mkfifo is a POSIX command, and Windows restricts who may make symbolic links.
describe.runIf(process.platform !== 'win32')('a folder from a stranger', () => {
  it.each<[string, () => void]>([
    ['a link in place of a file', () => symlinkSync(path.join(elsewhere, 'profile'), own('views.json'))],
    ['a pipe', () => void execFileSync('mkfifo', [own('views.json')])],
    ['a folder', () => mkdirSync(own('views.json'))],
    ['a file larger than any of its kind', () => largeFile(own('views.json'))],
    [
      'endless nesting',
      () => writeFileSync(own('views.json'), `{"a":${'['.repeat(5000)}${']'.repeat(5000)}}`),
    ],
    [
      'a link in place of the folder',
      () => {
        // The real folder has to go first: symlinkSync fails where something already stands.
        rmSync(config(), { recursive: true });
        symlinkSync(elsewhere, config());
      },
    ],
    [
      'a link that leads to itself',
      () => {
        rmSync(config(), { recursive: true });
        symlinkSync('.kovi-reader', config());
      },
    ],
    [
      'a link in place of the lock',
      () => {
        // views.json is missing here, so the read is empty anyway; it is the write that has to
        // refuse.
        symlinkSync(elsewhere, own('.lock'));
      },
    ],
  ])('with %s is read as empty, and nothing is written', async (_, prepare) => {
    prepare();
    const store = open();
    expect(await store.readView(book())).toBeNull();
    expect(await store.writeView(book(), { preset: 'read' })).toBe(false);
    expect(readdirSync(elsewhere)).toEqual(['profile']);
    expect(readFileSync(path.join(elsewhere, 'profile'), 'utf8')).toBe('{}');
  });

  it('leads no write to where a link of a guessed name points', async () => {
    const profile = path.join(elsewhere, 'profile');
    // The second is the very name that a write uses for its unfinished file, but in the room that
    // the lock hands out and not here.
    for (const name of ['views.json.tmp', 'new.tmp']) symlinkSync(profile, own(name));
    expect(await open().writeView(book(), { preset: 'read' })).toMatchObject({ ok: true });
    expect(readFileSync(profile, 'utf8')).toBe('{}');
  });
});

function largeFile(file: string): void {
  writeFileSync(file, '{}');
  // Grows the file to 5 MiB without writing that much.
  truncateSync(file, 5 * 1024 * 1024);
}

it('keeps the mode of a file that it rewrites, and leaves no trace of the lock', async () => {
  writeFileSync(own('views.json'), '{}');
  chmodSync(own('views.json'), 0o640);
  // The new file starts with a mode of its own; the old permission bits are put on it before the
  // rename.
  await open().writeView(book(), { preset: 'read' });
  // Windows knows only a read-only flag, so a writable file shows 0o666 there.
  expect(statSync(own('views.json')).mode & 0o777).toBe(process.platform === 'win32' ? 0o666 : 0o640);
  expect(readdirSync(config())).toEqual(['views.json']);
});

it('refuses to write more than it would read', async () => {
  const store = open();
  // The size is measured on the unfinished file, before the rename, so views.json doesn't appear.
  // The write after it shows that a failure doesn't block the queue.
  expect(await store.writeView(book(), { preset: 'x'.repeat(5 * 1024 * 1024) })).toBe(false);
  expect(existsSync(own('views.json'))).toBe(false);
  expect(await store.writeView(book(), { preset: 'read' })).toMatchObject({ ok: true });
});
