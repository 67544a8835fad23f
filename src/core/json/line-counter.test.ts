/*
 * Holds the counter, which never parses, against the lines the formatter really writes.
 */
import { expect, it } from 'vitest';
import { formatJson } from './format.ts';
import { LineCounter } from './line-counter.ts';

it.each([
  '1',
  ' [ ] ',
  '[[],{},[[ ]], {"a":{ } }]',
  String.raw`{"a,[":"]}\"\\",  "b" : [1, -2.5e3,"\\", null], "c":{"d":[{}]}}`,
  `${'['.repeat(33)}1,2${']'.repeat(33)}`,
  `${'[1,'.repeat(40)}2${']'.repeat(40)}`,
])('counts the lines that %s is formatted to, however it comes', (text) => {
  const [whole, parted] = [new LineCounter(), new LineCounter()];
  whole.add(text);
  // One character at a time splits strings and escapes between calls, so the counter must carry
  // its state over from one `add` to the next.
  for (const char of text) parted.add(char);
  const { lines } = formatJson(text);
  expect([whole.lines, parted.lines, whole.isOpen]).toEqual([lines.length, lines.length, false]);
});
