/*
 * Checks that cutting a whole line and fetching its cells singly agree.
 */
import { expect, it } from 'vitest';
import { splitColumn, splitRow } from './cells.ts';

it.each([
  ['a,b,,d', ['a', 'b', '', 'd']],
  ['', ['']],
  ['a,,', ['a', '', '']],
  ['a,"b,c",d', ['a', 'b,c', 'd']],
  ['"say ""hi""",x', ['say "hi"', 'x']],
  ['12" rack,4"', ['12" rack', '4"']],
  ['"a"b"c,d', ['ab"c', 'd']],
  ['a,"b,c', ['a', 'b,c']],
  [' "a" ,b', [' "a" ', 'b']],
])('%s', (line, cells) => {
  expect(splitRow(line)).toEqual(cells);
  // The index just past the last cell is asked for too, and gives "".
  expect([...cells.keys(), cells.length].map((col) => splitColumn(line, ',', col))).toEqual([...cells, '']);
});
