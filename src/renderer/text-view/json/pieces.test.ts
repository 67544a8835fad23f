/*
 * Checks where piecesOfLine cuts a line and which colour each piece gets, with both written as one
 * short string per piece.
 */
import { expect, it } from 'vitest';
import { piecesOfLine } from './pieces.ts';

/** Each piece with its colour, as "text" or "text|colour". */
const shown = (line: string) =>
  piecesOfLine(line).map(({ text, className }) => (className ? `${text}|${className.slice(5)}` : text));

// A colon counts only right after a complete key, so "a: b" stays one string. The log row begins
// with a digit, but its spaces keep it from being a number.
it.each([
  ['  "time": "12:30",', ['  ', '"time"|key', ': ', '"12:30"|string', ',']],
  ['  "a \\" b": -.5', ['  ', '"a \\" b"|key', ': ', '-.5|number']],
  ['    1,', ['    ', '1|number', ',']],
  ['name: true', ['name|key', ': ', 'true|bool']],
  ['  "键": null,', ['  ', '"键"|key', ': ', 'null|null', ',']],
  ['  "deep": ⟨5项⟩', ['  ', '"deep"|key', ': ', '⟨5项⟩|collapsed']],
  ['"a: b",', ['"a: b"|string', ',']],
  ['  },', ['  ', '}', ',']],
  ['NaN', ['NaN']],
  ['2026-12-30 05:12:00 INFO', ['2026-12-30 05:12:00 INFO']],
  ['"never closed: 1', ['"never closed: 1|string']],
  ['', []],
])('colours %j', (line, pieces) => {
  expect(shown(line)).toEqual(pieces);
});

// Each inner quote follows one backslash, an odd number, so a million are passed over before the
// closing one.
it('takes a string of millions of characters as it comes', () => {
  const text = `"${'\\"x'.repeat(1_000_000)}"`;
  expect(piecesOfLine(`  ${text},`).map((piece) => piece.text)).toEqual(['  ', text, ',']);
});
