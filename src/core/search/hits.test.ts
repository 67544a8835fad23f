/*
 * Covers moving through hits, numbering them within a line, labelling the count and storing them
 * in a growing array.
 */
import { expect, it } from 'vitest';
import { HitLines, hitLabel, ordinalInLine, stepCursor } from './hits.ts';

// From -1, a step of 2 lands on 2 - 1 = 1, and a step of -1 wraps to 4.
it.each([
  [-1, 1, 5, 0],
  [-1, -1, 5, 4],
  [-1, 2, 5, 1],
  [4, 1, 5, 0],
  [0, -1, 5, 4],
  [2, 1, 0, -1],
])('steps from %d by %d among %d to %d', (cursor, step, total, next) => {
  expect(stepCursor(cursor, step, total)).toBe(next);
});

it('tells the matches of a line apart', () => {
  const lines = [3, 7, 7, 7, 9];
  expect([-1, 0, 1, 2, 3, 4, 5].map((index) => ordinalInLine(lines, index))).toEqual([-1, 0, 0, 1, 2, 0, -1]);
});

it('says that more may follow', () => {
  expect(hitLabel(-1, 0)).toBe('无匹配');
  expect(hitLabel(-1, 500, true)).toBe('500+ 条');
  expect(hitLabel(2, 500, true)).toBe('第 3 / 500+ 条');
  expect(hitLabel(2, 14947)).toBe('第 3 / 14947 条');
});

it('holds hits batch by batch', () => {
  // The array starts with 1024 places, so the second batch (1400) and the third (2100) each force
  // a copy.
  const hits = new HitLines();
  for (let batch = 0; batch < 3; batch++) {
    hits.add(Array.from({ length: 700 }, (_, index) => ({ line: batch * 700 + index })));
  }
  expect([...hits.lines]).toEqual(Array.from({ length: 2100 }, (_, line) => line));
});
