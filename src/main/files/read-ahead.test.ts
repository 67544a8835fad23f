import { setTimeout as pause } from 'node:timers/promises';
import { expect, it } from 'vitest';
import { readParts } from './read-ahead.ts';

const MIB = 1024 * 1024;

it.each([
  ['of a quick disk the beginning alone', 4 * MIB, 0, 1],
  ['of a slow one all of a file that is indexed while it is opened', 4 * MIB, 60, 1 + 4],
  ['of a slow one all places at which a large file is looked at', 4000 * MIB, 60, 1 + 9 + 8],
])('reads %s, one place after another', async (_, size, firstMs, reads) => {
  let atOnce = 0;
  const places: number[] = [];
  const file = {
    async read(_bytes: Uint8Array, _at: number, length: number, position: number) {
      expect(++atOnce).toBe(1);
      await pause(places.length === 0 ? firstMs : 0);
      places.push(position);
      expect(position + length).toBeLessThanOrEqual(size);
      atOnce--;
    },
  };
  await readParts(file as never, size);
  expect(places).toHaveLength(reads);
});
