/*
 * Exercises the memory arithmetic that pauses a scan, and the progress text shown beside a count.
 * The cases sit on the edges: clamped shares, equal numbers, and zero or NaN, which stand for an
 * unknown value.
 */
import { expect, it } from 'vitest';
import {
  memoryLimitKB,
  nextMemoryLimitKB,
  overMemoryLimit,
  scanPercent,
  scanStatusSuffix,
} from './memory-limit.ts';

it.each([
  [0, 786_432],
  [-5, 786_432],
  [Number.NaN, 786_432],
  [1_000_000, 393_216],
  [2_000_002, 500_001],
  [4_194_304, 1_048_576],
  [8_388_608, 1_572_864],
  [16_777_216, 1_572_864],
])('limits a window on a machine of %d KB to %d KB', (system, limit) => {
  expect(memoryLimitKB(system)).toBe(limit);
});

it('raises the limit as often as a person goes on', () => {
  // Zero starts from the fallback: 786,432 + 524,288 = 1,310,720. The second case shows that a
  // step may pass the maximum that bounds the first limit.
  expect([0, 1_572_864, 2_097_152].map(nextMemoryLimitKB)).toEqual([1_310_720, 2_097_152, 2_621_440]);
});

it.each([
  [393_216, 393_216, true],
  [393_215, 393_216, false],
  [0, 1, false],
  [1, 0, false],
  [Number.NaN, 1, false],
])('takes %d KB of %d KB for too much: %s', (used, limit, isOver) => {
  expect(overMemoryLimit(used, limit)).toBe(isOver);
});

it('never claims a running scan to be complete', () => {
  expect([5, 999, 1000, 2000].map((scanned) => scanPercent(scanned, 1000))).toEqual([0, 99, 99, 99]);
  expect(scanPercent(1, 0)).toBe(0);
  expect(scanStatusSuffix('scanning', { scanned: 42, total: 100 })).toBe(' · 扫描中 42%');
  expect(scanStatusSuffix('done')).toBe('');
});
