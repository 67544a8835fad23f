/*
 * Checks that `SentBytes` joins short replies into one buffer, using a stub that hands out at most
 * seven bytes a call and fails from offset 90 on.
 */
import { expect, it } from 'vitest';
import { SentBytes } from './sent-bytes.ts';

it('reads any part of a file in the portions that come', async () => {
  const file = Uint8Array.from({ length: 100 }, (_, i) => i);
  const stamp = { mtimeMs: 1, size: file.length };
  const binaryPart = async (_path: string, _stamp: unknown, from: number, to: number) =>
    from < 90 ? { bytes: file.slice(from, Math.min(to, from + 7)) } : { error: '文件在读取时改变了' };
  const bytes = new SentBytes({ binaryPart } as never, '/a.pdf', stamp);
  const read = async (part: SentBytes) => [part.size, ...new Uint8Array(await part.arrayBuffer())];
  const part = bytes.slice(10, 30);
  expect(await read(part)).toEqual([20, ...file.subarray(10, 30)]);
  // A slice of a slice counts from its own start: 15 becomes 25 in the file, and 99 is clamped to
  // 30.
  expect(await read(part.slice(15, 99))).toEqual([5, ...file.subarray(25, 30)]);
  expect(await read(bytes.slice(200))).toEqual([0]);
  // Thirteen portions arrive, up to offset 91; the next call fails, and the whole read fails with
  // its sentence.
  await expect(bytes.arrayBuffer()).rejects.toThrow('文件在读取时改变了');
});
