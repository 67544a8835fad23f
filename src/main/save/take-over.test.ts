import { closeSync, mkdtempSync, openSync, rmSync, writeFileSync } from 'node:fs';
import type { FileHandle } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, it, onTestFinished } from 'vitest';
import { readVersionOf } from '../../bigfile/file-version.ts';
import { appendRest } from './take-over.ts';

it('appends no byte twice when the disk is full for a moment', async () => {
  const folder = mkdtempSync(join(tmpdir(), 'kovi-take-over-'));
  const path = join(folder, 'old.log');
  writeFileSync(path, 'a\nfirst\nsecond\n');
  const old = openSync(path, 'r');
  onTestFinished(() => {
    closeSync(old);
    rmSync(folder, { recursive: true });
  });

  let text = '';
  let room = 4;
  const write = async (bytes: Uint8Array, at: number, length: number) => {
    if (room === 0) throw Object.assign(new Error('no space left on device'), { code: 'ENOSPC' });
    const part = bytes.subarray(at, at + Math.min(length, room));
    text += Buffer.from(part).toString();
    room -= part.length;
    return { bytesWritten: part.length };
  };
  const file = { write } as unknown as Pick<FileHandle, 'write'>;
  expect(await appendRest(file, old, readVersionOf(old, 2))).toBe(6);
  room = 100;
  expect(await appendRest(file, old, readVersionOf(old, 6))).toBe(15);
  expect(text).toBe('first\nsecond\n');
});
