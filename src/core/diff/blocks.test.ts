/*
 * Checks which lines matchBlocks pairs, with blocks small enough to follow by hand; the helper
 * also makes sure that paired lines have the same text.
 */
import { expect, it } from 'vitest';
import { matchBlocks } from './blocks.ts';
import { Numbering } from './matching.ts';

/** Ten lines a block. What belongs together, as stretches of lines of A with their distance to those of B. */
function stretchesOf(a: readonly string[], b: readonly string[], maxDetailRows = 1000) {
  const numbering = new Numbering();
  const [inA, inB] = [numbering.of(a), numbering.of(b)];
  const range = { aLo: 0, aHi: a.length, bLo: 0, bHi: b.length };
  const pairs = matchBlocks(range, inA, inB, { blockLines: 10, maxDetailRows });
  const stretches: [from: number, to: number, distance: number][] = [];
  for (const [at, line] of pairs.a.entries()) {
    expect(b[pairs.b[at]!]).toBe(a[line]);
    const distance = pairs.b[at]! - line;
    const last = stretches.at(-1);
    // A stretch grows only while the next line follows at the same distance; its end is exclusive.
    if (last && last[1] === line && last[2] === distance) last[1]++;
    else stretches.push([line, line + 1, distance]);
  }
  return stretches;
}

it('compares line by line only where blocks differ, as far as the limit allows', () => {
  const a = Array.from({ length: 55 }, (_, line) => `line ${line}`);
  const b = a.with(12, 'line twelve').with(33, 'line thirty-three');
  expect(stretchesOf(a, b)).toEqual([
    [0, 12, 0],
    [13, 33, 0],
    [34, 55, 0],
  ]);
  expect(stretchesOf(a, b, 25)).toEqual([
    [0, 12, 0],
    [13, 30, 0],
    [40, 55, 0],
  ]);
  expect(stretchesOf(a, a.slice(20))).toEqual([[20, 55, -20]]);
});
