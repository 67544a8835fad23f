import {
  appendFileSync,
  closeSync,
  existsSync,
  linkSync,
  mkdtempSync,
  openSync,
  readFileSync,
  rmSync,
  truncateSync,
  utimesSync,
  writeFileSync,
} from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { setTimeout as pause } from 'node:timers/promises';
import { expect, it, onTestFinished, vi } from 'vitest';
import { type ReadVersion, readVersionOf } from '../../bigfile/file-version.ts';
import { hasLinks, isWindows } from '../../bigfile/test-system.ts';
import { ReplacedFiles } from './replaced-files.ts';

/** As a system answers about a file whose disk is gone. */
const LOST = 2 ** 30;

const open = (path: string) => {
  const fd = openSync(path, 'r');
  onTestFinished(() => closeSync(fd));
  return fd;
};

function setUp({ path: target }: { readonly path?: string } = {}) {
  const folder = mkdtempSync(join(tmpdir(), 'kovi-replaced-'));
  onTestFinished(() => rmSync(folder, { recursive: true }));
  const path = target ?? join(folder, 'a.log');
  if (!target) writeFileSync(path, 'a\n');
  const fd = open(path);
  const saved = readVersionOf(fd, target ? 0 : 2);
  const files = new ReplacedFiles();

  /** A save has replaced this file just now. */
  function replace(old: number, before: ReadVersion, isOpen: boolean | (() => boolean)) {
    const [giveBack, onWritten] = [vi.fn(), vi.fn()];
    const takeOver = files.watch({
      ...{ path, before, saved, aside: null, onWritten },
      old: { fd: old, size: before.size, giveBack },
      writerOf: async () => null,
      isOpen: () => (typeof isOpen === 'function' ? isOpen() : isOpen),
    });
    return { giveBack, onWritten, takeOver };
  }
  /** A file of one line that was copied for the save. */
  function oldFile(name: string) {
    const old = join(folder, name);
    writeFileSync(old, 'a\n');
    const fd = open(old);
    return { path: old, fd, before: readVersionOf(fd, 2) };
  }
  return { files, folder, path, fd, saved, replace, oldFile };
}

it('ends with the disk, and fails no save', async () => {
  const { saved, replace } = setUp();
  const { giveBack, takeOver } = replace(LOST, saved, true);
  await takeOver();
  expect(giveBack).toHaveBeenCalledOnce();
});

it('leaves the disk once no window has the file open', async () => {
  const { fd, saved, replace } = setUp();
  const shown = replace(fd, saved, true);
  const closed = replace(fd, saved, false);
  await expect.poll(() => closed.giveBack.mock.calls.length).toBe(1);
  expect(shown.giveBack).not.toHaveBeenCalled();
});

it.each<[string, (before: ReadVersion) => Partial<ReadVersion>, boolean]>([
  ['was written to before the save', () => ({ made: 0n }), true],
  ['was only made before the save, as a copy is', () => ({}), false],
  ['was written to long ago', ({ modified }) => ({ made: 0n, modified: modified - 61_000_000_000n }), false],
])('knows whether it is waited for without a window: a file that %s', async (_, change, isKept) => {
  const { replace, oldFile } = setUp();
  const { fd, before } = oldFile('old.log');
  const { giveBack } = replace(fd, { ...before, ...change(before) }, false);
  // It looks once a second.
  await pause(1200);
  expect(giveBack).toHaveBeenCalledTimes(isKept ? 0 : 1);
});

it.runIf(hasLinks)(
  'waits for whoever has written to a saved file, until a newer one is written to',
  async () => {
    const { folder, path, fd, saved, replace, oldFile } = setUp();
    const old = oldFile('old.log');
    replace(old.fd, old.before, true);
    // It is the file that the last save has made, and it has grown.
    const grown = { ...saved, size: 3 };
    const written = replace(fd, grown, false);
    await pause(1200);
    expect(written.giveBack).not.toHaveBeenCalled();
    linkSync(path, join(folder, '.nfs0000000100000001'));
    const newer = replace(fd, grown, false);
    await expect.poll(() => written.giveBack.mock.calls.length).toBe(1);
    expect(newer.giveBack).not.toHaveBeenCalled();
  },
);

it.runIf(hasLinks)(
  'leaves one hidden copy beside a program that opens the path for each line, though a share tells of it late',
  async () => {
    const { folder, saved, replace, oldFile } = setUp();
    const [first, last] = ['first.log', 'last.log'].map((name) => {
      const old = oldFile(name);
      appendFileSync(old.path, 'b\n');
      utimesSync(old.path, 1e9, 1e9);
      linkSync(old.path, join(folder, `.nfs${name}`));
      return old;
    });
    const another = oldFile('a');
    replace(another.fd, another.before, true);
    const ours = { inode: saved.inode };
    const one = replace(first!.fd, { ...first!.before, ...ours }, true);
    await one.takeOver();
    const other = replace(last!.fd, { ...last!.before, ...ours }, true);
    await expect.poll(() => one.giveBack.mock.calls.length).toBe(1);
    expect(other.giveBack).not.toHaveBeenCalled();
  },
);

it('waits without a window for a program that was started anew between two saves and has written nothing yet', async () => {
  const { path, saved, replace, oldFile } = setUp();
  const old = oldFile('old.log');
  replace(old.fd, { ...old.before, made: 0n }, false);
  const newer = oldFile('newer.log');
  // As the last save has made it.
  const { giveBack } = replace(newer.fd, { ...newer.before, inode: saved.inode }, false);
  await pause(1200);
  expect(giveBack).not.toHaveBeenCalled();
  appendFileSync(newer.path, 'b\n');
  await expect.poll(() => readFileSync(path, 'utf8'), { timeout: 3000 }).toBe('a\nb\n');
});

it('frees the room that a save needs, but for files in which a program writes', async () => {
  const { files, saved, replace, oldFile } = setUp();
  const [quiet, log] = [oldFile('quiet'), oldFile('log')];
  const { giveBack } = replace(quiet.fd, quiet.before, true);
  const written = replace(log.fd, { ...log.before, made: 0n }, true);
  await files.letGo(saved.device);
  expect(giveBack).toHaveBeenCalledOnce();
  expect(written.giveBack).not.toHaveBeenCalled();
});

// On Windows it is gone once it is closed.
it.skipIf(isWindows)('frees the room once nothing is at the path any more', async () => {
  const { path, replace, oldFile } = setUp();
  const { fd, before } = oldFile('old.log');
  const { giveBack, onWritten } = replace(fd, { ...before, made: 0n }, true);
  rmSync(path);
  await expect.poll(() => giveBack.mock.calls.length, { timeout: 4000 }).toBe(1);
  expect(onWritten).not.toHaveBeenCalled();
});

it('stays without a window where a program has gone on writing', async () => {
  const { path, replace, oldFile } = setUp();
  const old = oldFile('old.log');
  let isOpen = true;
  const { giveBack } = replace(old.fd, old.before, () => isOpen);
  appendFileSync(old.path, 'b\n');
  const text = () => readFileSync(path, 'utf8');
  await expect.poll(text, { timeout: 3000 }).toBe('a\nb\n');
  isOpen = false;
  // It looks once a second.
  await pause(1100);
  appendFileSync(old.path, 'c\n');
  await expect.poll(text, { timeout: 3000 }).toBe('a\nb\nc\n');
  expect(giveBack).not.toHaveBeenCalled();
});

/** Where nothing can ever be written. */
const FULL = '/dev/full';
it.runIf(existsSync(FULL))('tells of lines that a full disk has no room for', async () => {
  const { replace, oldFile } = setUp({ path: FULL });
  const old = oldFile('old.log');
  appendFileSync(old.path, 'b\n');
  const { giveBack, onWritten } = replace(old.fd, old.before, false);
  await expect.poll(() => giveBack.mock.calls.length, { timeout: 3000 }).toBe(1);
  expect(onWritten).toHaveBeenCalledOnce();
});

it.runIf(hasLinks)('leaves one hidden copy in the folder, and those in which a program writes', async () => {
  const { folder, fd, saved, replace, oldFile } = setUp();
  const [quiet, log, linked] = [oldFile('quiet'), oldFile('log'), oldFile('linked')];
  const [first, second, third] = [quiet, log, linked].map((old) => replace(old.fd, old.before, true));
  // As some file systems do with what is deleted while it is open.
  linkSync(quiet.path, join(folder, '.fuse_hidden0000000100000001'));
  linkSync(log.path, join(folder, '.nfs0000000100000001'));
  linkSync(linked.path, join(folder, 'another name'));
  appendFileSync(log.path, 'b\n');
  const last = replace(fd, saved, true);
  await expect.poll(() => first!.giveBack.mock.calls.length).toBe(1);
  await last.takeOver();
  for (const each of [second, third, last]) expect(each!.giveBack).not.toHaveBeenCalled();
});

it('keeps no large file once the one in its place has been replaced as well', async () => {
  const { folder, fd, saved, replace } = setUp();
  const path = join(folder, 'large');
  writeFileSync(path, '');
  truncateSync(path, 1024 ** 3 + 1);
  const small = replace(fd, saved, true);
  const large = replace(open(path), readVersionOf(open(path), 1024 ** 3 + 1), true);
  await large.takeOver();
  expect(large.giveBack).not.toHaveBeenCalled();
  replace(fd, saved, true);
  await expect.poll(() => large.giveBack.mock.calls.length).toBe(1);
  expect(small.giveBack).not.toHaveBeenCalled();
});
