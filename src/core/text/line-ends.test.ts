import { expect, it } from 'vitest';
import { breaksLine } from './line-ends.ts';

it.each([
  ['a\rc', 'a\rb', false],
  ['c\r', 'b\r', false],
  ['ab', 'a\rb', false],
  ['a\rb', 'ab', true],
  ['a\r\rb', 'a\rb', true],
  // Before a line feed it would be a part of the ending.
  ['a\r', 'a\rb', true],
  ['a\nb', 'a\nb', true],
])('tells whether %j in place of %j would end a line: %s', (text, before, breaks) => {
  expect(breaksLine(text, before)).toBe(breaks);
});
