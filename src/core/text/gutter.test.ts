import { expect, it } from 'vitest';
import { digitsOf, gutterDigits } from './gutter.ts';

it('counts the digits of the largest number shown', () => {
  const numbers = [9, 10, 1000, 99.9, 0, -3, Number.NaN, Number.POSITIVE_INFINITY];
  expect(numbers.map(digitsOf)).toEqual([1, 2, 4, 2, 1, 1, 1, 1]);
});

it('makes room for the numbers of the file while a filter shows few of its lines', () => {
  expect(gutterDigits({ totalLines: 30, sourceLines: 9_117_412, filtered: true })).toBe(7);
  expect(gutterDigits({ totalLines: 30, sourceLines: 9_117_412 })).toBe(2);
  expect(gutterDigits({ totalLines: 30, sourceLines: 0, filtered: true })).toBe(2);
  expect(gutterDigits()).toBe(1);
});
