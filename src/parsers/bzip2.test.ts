/*
 * Packs data with the system's bzip2 program, which must therefore be installed, and expects
 * decompressBzip2 to give back the same bytes.
 */
import { execFileSync } from 'node:child_process';
import { randomBytes } from 'node:crypto';
import { describe, expect, it } from 'vitest';
import { decompressBzip2 } from './bzip2.ts';

/**
 * Packed noise is larger than the 1 MiB of output that execFileSync takes by default.
 */
const compress = (content: Uint8Array, level = 9) =>
  execFileSync('bzip2', ['-c', `-${level}`], { input: content, maxBuffer: 2 ** 27 });

/** In small portions, as from a pipe. */
function decompress(packed: Uint8Array): Buffer {
  let at = 0;
  const read = (into: Uint8Array) => {
    const part = packed.subarray(at, at + Math.min(into.length, 5000));
    into.set(part);
    at += part.length;
    return part.length;
  };
  return Buffer.concat([...decompressBzip2(read)]);
}

/**
 * Four equal bytes and a count of up to 255 make 259 the longest run in one piece; 260 begins
 * another. Each run has its own byte, or neighbours would merge.
 */
const runs = [1, 3, 4, 5, 254, 258, 259, 260, 600, 3_000_000].map((length, i) => Buffer.alloc(length, i));
/** Some bytes are very rare: their codes are long. */
const skewed = randomBytes(1_500_000).map((byte) => Math.clz32(byte * 2 ** 24 + byte) ** 2);

// Windows has no such program.
describe.skipIf(process.platform === 'win32')('bzip2', () => {
  it.each<[string, Uint8Array]>([
    ['nothing', Buffer.alloc(0)],
    ['runs of every length', Buffer.concat(runs)],
    ['noise', randomBytes(1_200_000)],
    ['rare bytes', skewed],
    [
      'a text of several blocks',
      Buffer.from(Array.from({ length: 150_000 }, (_, i) => `第 ${i} 行\n`).join('')),
    ],
  ])('gives back %s', (_, content) => {
    // Blocks hold up to 100,000 bytes at level 1 and 900,000 at level 9.
    for (const level of [1, 9]) expect(decompress(compress(content, level)).equals(content)).toBe(true);
  });

  it('reads on in a second stream, and fails where the file is cut or damaged', () => {
    const [one, two] = [randomBytes(5000), Buffer.from('two')];
    const packed = Buffer.concat([compress(one), compress(two)]);
    expect(decompress(packed).equals(Buffer.concat([one, two]))).toBe(true);
    // Random bytes don't shrink, so even 4000 ends inside the first stream.
    for (const length of [0, 3, 100, 4000]) {
      expect(() => decompress(packed.subarray(0, length))).toThrow('压缩包已损坏');
    }
  });
});
