import { appendFileSync, closeSync, mkdtempSync, openSync, rmSync, writeFileSync } from 'node:fs';
import type { FileHandle } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, it, onTestFinished } from 'vitest';
import { readVersionOf } from '../../bigfile/file-version.ts';
import { appendRest } from './take-over.ts';

/** An old file, and a new one that takes as many bytes as `write` answers. */
function setUp(write: (path: string, length: number) => number) {
  const folder = mkdtempSync(join(tmpdir(), 'kovi-take-over-'));
  const path = join(folder, 'old.log');
  writeFileSync(path, 'a\nfirst\nsecond\n');
  const old = openSync(path, 'r');
  onTestFinished(() => {
    closeSync(old);
    rmSync(folder, { recursive: true });
  });
  let text = '';
  const file = {
    async write(bytes: Uint8Array, at: number, length: number) {
      const bytesWritten = write(path, length);
      text += Buffer.from(bytes.subarray(at, at + bytesWritten)).toString();
      return { bytesWritten };
    },
  } as unknown as Pick<FileHandle, 'write'>;
  return {
    appendFrom: (known: number) => appendRest(file, old, readVersionOf(old, known), 15),
    text: () => text,
  };
}

it('appends no byte twice when the disk is full for a moment', async () => {
  let room = 4;
  const { appendFrom, text } = setUp((_, length) => {
    if (room === 0) throw Object.assign(new Error('no space left on device'), { code: 'ENOSPC' });
    const written = Math.min(length, room);
    room -= written;
    return written;
  });
  expect(await appendFrom(2)).toBe(6);
  room = 100;
  expect(await appendFrom(6)).toBe(15);
  expect(text()).toBe('first\nsecond\n');
});

it('leaves to the next look what a program appends faster than it is taken over', async () => {
  const { appendFrom, text } = setUp((path, length) => {
    appendFileSync(path, 'third\n');
    return length;
  });
  expect(await appendFrom(2)).toBe(15);
  expect(text()).toBe('first\nsecond\n');
});
