import { closeSync, mkdtempSync, openSync, rmSync, truncateSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, it, onTestFinished, vi } from 'vitest';
import { type ReadVersion, readVersionOf } from '../../bigfile/file-version.ts';
import { ReplacedFiles } from './replaced-files.ts';

/** As a system answers about a file whose disk is gone. */
const LOST = 2 ** 30;

function setUp() {
  const folder = mkdtempSync(join(tmpdir(), 'kovi-replaced-'));
  onTestFinished(() => rmSync(folder, { recursive: true }));
  const path = join(folder, 'a.log');
  writeFileSync(path, 'a\n');
  const fd = openSync(path, 'r');
  onTestFinished(() => closeSync(fd));
  const saved = readVersionOf(fd, 2);
  const files = new ReplacedFiles();

  /** A save has replaced this file just now. */
  function replace(old: number, before: ReadVersion, isOpen: boolean) {
    const giveBack = vi.fn();
    const takeOver = files.watch({
      ...{ path, before, saved, aside: null },
      old: { fd: old, size: before.size, giveBack },
      writerOf: async () => null,
      isOpen: () => isOpen,
      onWritten() {},
    });
    return { giveBack, takeOver };
  }
  return { folder, fd, saved, replace };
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

it('keeps no large file once the one in its place has been replaced as well', async () => {
  const { folder, fd, saved, replace } = setUp();
  const path = join(folder, 'large');
  writeFileSync(path, '');
  truncateSync(path, 1024 ** 3 + 1);
  const old = openSync(path, 'r');
  onTestFinished(() => closeSync(old));
  const small = replace(fd, saved, true);
  const large = replace(old, readVersionOf(old, 1024 ** 3 + 1), true);
  await large.takeOver();
  expect(large.giveBack).not.toHaveBeenCalled();
  replace(fd, saved, true);
  await expect.poll(() => large.giveBack.mock.calls.length).toBe(1);
  expect(small.giveBack).not.toHaveBeenCalled();
});
