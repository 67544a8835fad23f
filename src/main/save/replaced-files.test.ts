import { closeSync, mkdtempSync, openSync, rmSync, writeFileSync } from 'node:fs';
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
  function replace(old: number, before: ReadVersion) {
    const giveBack = vi.fn();
    const takeOver = files.watch({
      ...{ path, before, saved, aside: null },
      old: { fd: old, size: before.size, giveBack },
      writerOf: async () => null,
      onWritten() {},
    });
    return { giveBack, takeOver };
  }
  return { saved, replace };
}

it('ends with the disk, and fails no save', async () => {
  const { saved, replace } = setUp();
  const { giveBack, takeOver } = replace(LOST, saved);
  await takeOver();
  expect(giveBack).toHaveBeenCalledOnce();
});
