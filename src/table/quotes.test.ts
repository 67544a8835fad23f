import { expect, it } from 'vitest';
import { beginsInQuotes, quotedLinesOf } from './quotes.ts';

it.each<[string, readonly string[], readonly number[]]>([
  ['a remark of several lines', ['id,remark', '1,"first', 'second, or so', 'last",x', '2,b'], [2, 3]],
  ['an inch mark', ['id,size', '1,12" rack', '2,5"'], []],
  ['one quote closes the last and the next opens', ['1,"a', 'b","c', 'd"', '2'], [1, 2]],
  ['two quotes are text', ['1,"say ""hi', 'there""', '"",x"', '2'], [1, 2]],
  ['a quote that is never closed', ['1,"a', '2,b', '3'], [1, 2]],
])('knows the lines that begin within quotes: %s', (_, lines, expected) => {
  const quoted = quotedLinesOf(lines, ',');
  expect([...lines.keys()].filter((line) => beginsInQuotes(quoted, line))).toEqual(expected);
});
