import { getDecoder } from 'iconv-lite';
import { describe, expect, it } from 'vitest';
import type { Decoder } from '../core/text/encodings.ts';
import { doubleByteDecoder } from './double-byte-decoder.ts';

/** Every pair of bytes in some surroundings: plain characters, four-byte codes, sequences, cut and malformed ones. */
function everyPair(): Uint8Array {
  const bytes: number[] = [];
  for (let pair = 0; pair < 0x10000; pair++) {
    bytes.push(pair >> 8, pair & 0xff, ...[[0x0a], [0x81, 0x30, 0x0a], [0xb0, 0xa1], []][(pair * 7) % 4]!);
  }
  return Uint8Array.from(bytes);
}

describe('fast double-byte decoding', () => {
  it.each(['gbk', 'gb18030', 'big5', 'shift_jis', 'euc-kr'])(
    'never differs from the exact one of %s',
    (label) => {
      const decoder = getDecoder(label);
      const exact: Decoder = (bytes) => decoder.write(bytes) + (decoder.end() ?? '');
      const fast = doubleByteDecoder(exact);
      // Past the first megabyte the tables serve.
      fast(new Uint8Array(1024 * 1024).fill(0xb0));

      const bytes = everyPair();
      expect(fast(bytes) === exact(bytes)).toBe(true);
      for (let start = 0; start < bytes.length; start += 997) {
        const piece = bytes.subarray(start, start + 997);
        if (fast(piece) !== exact(piece)) expect.fail(`differs in ${piece}`);
      }
    },
  );
});
