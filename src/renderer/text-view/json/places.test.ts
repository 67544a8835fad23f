/*
 * Formats a source with awkward white space and checks that findPlaces leads each formatted line
 * back to its offset and file line.
 */
import { expect, it } from 'vitest';
import { formatJson } from '../../../core/json/format.ts';
import { findPlaces, lastUpTo } from './places.ts';

/**
 * Brackets inside strings must not count as nesting, and a key may stand rows before its colon.
 */
const SOURCE = `
{ "a" : [1, 2,
  { "b": "x, {y}  z", "c"
    : {  } } , [
  ]],
     "d\\"": -1.5e3, "deep": ${'['.repeat(33)}"]", {"k": 0}${']'.repeat(33)}, "e": true
}
`;

it('finds where in the source every line of the formatted text begins', async () => {
  const rows = SOURCE.split('\n').map((text, i) => ({ line: 7 + i, text }));
  const lines = formatJson(SOURCE).lines.map((line) => line.text);
  const { offsets, fileLines } = await findPlaces(rows, lines, () => null);
  lines.forEach((line, i) => {
    const literal = /^\s*("(?:\\.|[^"\\])*"|[^\s:,⟨]|⟨)/.exec(line)![1]!;
    expect(SOURCE.slice(offsets[i])).toMatch(literal === '⟨' ? /^[[{]/ : /./);
    if (literal !== '⟨') expect(SOURCE.startsWith(literal, offsets[i])).toBe(true);
    expect(fileLines[i]).toBe(7 + SOURCE.slice(0, offsets[i]).split('\n').length - 1);
  });
  // Shows that the walk came out right behind the deep lists.
  expect(lines.at(-2)).toContain('"e"');
});

it('finds the last number that is not greater', () => {
  expect([-1, 0, 3, 4, 9].map((value) => lastUpTo([0, 3, 4], value))).toEqual([0, 0, 1, 2, 2]);
});
