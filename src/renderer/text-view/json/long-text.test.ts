/*
 * Runs hasTooManyLines over generated lists, through an object that has only a size and a slice
 * and remembers how far it was read.
 */
import { expect, it } from 'vitest';
import { hasTooManyLines } from './long-text.ts';

const list = (count: number, between = ',') => `[${Array(count).fill('"雪"').join(between)}]`;

// A list of n strings comes to n + 2 lines, so 199,998 just fit and 199,999 are one too many.
it.each([
  ['one row', list(600_000), true],
  ['rows', list(600_000, ',\n'), true],
  ['a row less than the most', `${list(199_998)}${' '.repeat(1e6)}`, false],
  ['one more', `${list(199_999)}${' '.repeat(1e6)}`, true],
  ['a value a row', `${list(300_000)}\n${list(300_000)}`, false],
  ['no JSON', `[2026-12-31] ${list(300_000)}`, false],
])('tells JSON that comes to too many lines from its start: %s', async (_, text, expected) => {
  const whole = new Blob([text]);
  let read = 0;
  const bytes = {
    size: whole.size,
    slice(from = 0, to = whole.size) {
      read = to;
      return whole.slice(from, to);
    },
  };
  const source = { name: 'a.json', encoding: 'utf8', isOneRow: !text.includes('\n') } as const;
  expect(await hasTooManyLines(bytes as Blob, source, () => {})).toBe(expected);
  // The padded list is left out: its lines run over only after about 1.2 of its 2.2 million bytes.
  if (text.length > 2e6 && expected) expect(read).toBeLessThan(whole.size / 2);
});
