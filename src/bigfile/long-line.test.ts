import { mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, expect, it } from 'vitest';
import type { EncodingId } from '../core/text/encodings.ts';
import { LineIndex } from './line-index.ts';

const folder = mkdtempSync(join(tmpdir(), 'kovi-long-line-'));
afterAll(() => rmSync(folder, { recursive: true }));

/** Bytes that a line repeats, an odd number of them, so that the slices end inside characters. */
const CASES: readonly (readonly [EncodingId, readonly number[]])[] = [
  ['utf8', [0xe4, 0xb8, 0x80]],
  ['utf8', [0xff, 0xe4, 0x61]],
  ['gb18030', [0xc4, 0xe3, 0x61]],
  ['gb18030', [0x81, 0x30, 0x81, 0x35, 0x62]],
  ['latin1', [0xe9, 0x80, 0x20]],
];

it.each(CASES)('reads the same text in slices as in one go: %s %j', async (encoding, unit) => {
  const long = Buffer.alloc(900_000, Buffer.from(unit));
  const file = join(folder, 'long.txt');
  // The last character of the first line is unfinished.
  writeFileSync(file, Buffer.concat([long, Buffer.from([unit[0]!, 0x0a]), long, Buffer.from('\nend')]));
  const index = new LineIndex(file, { encoding });
  index.build();
  for (const line of [0, 1, 2]) {
    const read = await index.readLongLine(line, 10_000_000);
    expect(read!.slices.join('') === index.readLine(line)).toBe(true);
    expect(read!.cut).toBe(false);
  }
  expect(await index.readLongLine(3, 10)).toBeNull();
  const start = await index.readLongLine(1, 100_000);
  expect([start!.cut, index.readLine(1)!.startsWith(start!.slices.join(''))]).toEqual([true, true]);
  index.close();
});
