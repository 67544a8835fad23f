import { expect, it } from 'vitest';
import { alignBlocks } from './blocks.ts';
import { Numbering } from './matching.ts';
import { RunWriter, runsFrom } from './runs.ts';

/** Ten lines a block. */
function blocksOf(a: readonly string[], b: readonly string[], maxDetailRows = 1000) {
  const numbering = new Numbering();
  const sideOf = (lines: readonly string[]) => ({
    numbers: numbering.of(lines),
    isBlank: () => false,
    keyOf: (line: number) => lines[line]!,
  });
  const write = new RunWriter();
  const { truncated } = alignBlocks(sideOf(a), sideOf(b), write, 100, {
    blockLines: 10,
    maxDetailRows,
  });
  const runs = [...runsFrom(write.finish())];
  return [truncated, ...runs.map(({ status, count, a, b }) => `${count} ${status} ${a} ${b}`)];
}

it('compares line by line only where blocks differ, as far as the limit allows', () => {
  const a = Array.from({ length: 55 }, (_, line) => `line ${line}`);
  const b = a.with(12, 'line twelve').with(33, 'line thirty-three');
  const equal = (count: number, from: number) => `${count} equal ${100 + from} ${100 + from}`;
  expect(blocksOf(a, b)).toEqual([
    false,
    equal(12, 0),
    '1 changed 112 112',
    equal(20, 13),
    '1 changed 133 133',
    equal(21, 34),
  ]);
  expect(blocksOf(a, b, 25)).toEqual([
    true,
    equal(12, 0),
    '1 changed 112 112',
    equal(17, 13),
    '10 removed 130 -1',
    '10 added -1 130',
    equal(15, 40),
  ]);
  expect(blocksOf(a, a.slice(20))).toEqual([false, '20 removed 100 -1', '35 equal 120 100']);
});
