/*
 * Pins down how `shapeOfStart` judges a beginning: a text that may merely be cut off counts as
 * whole but untested, while an earlier fault or an `exact` text gets a definite verdict.
 */
import { expect, it } from 'vitest';
import { MAX_WHOLE_EXPAND_BYTES } from '../../../core/json/json-limits.ts';
import { shapeOfStart } from './shape.ts';

const pretty = JSON.stringify({ list: Array.from({ length: 300 }, (_, id) => ({ id })) }, null, 2).split(
  '\n',
);
const records = Array.from({ length: 300 }, (_, id) => JSON.stringify({ id, text: 'x'.repeat(id) }));
/** Without a word on whether it is valid. */
const UNTESTED = { shape: 'whole', reason: expect.stringContaining('读完全文') };

// The third line of the faulty case matters: the second comma is at position 9 of 27, outside the
// last 12 characters, where a fault passes for a cut.
it.each([
  ['a long document by its first lines', pretty.slice(0, 200), UNTESTED],
  ['the cut start of a single line', [JSON.stringify(pretty).slice(0, 700)], UNTESTED],
  ['a line cut inside a number', ['{"a": [1, -'], UNTESTED],
  [
    'a fault in the first lines',
    ['{', '"a": 1,,', '"b": "and so on"'],
    { shape: 'invalid', strictError: { line: 2, col: 8 } },
  ],
  ['a value on each line', records, { shape: 'lines' }],
  ['a log with times in brackets', ['[05:12:00] ready', '[05:12:01] done'], { shape: 'none' }, 'a.log'],
])('judges %s', (_, lines, expected, name = 'a.json') => {
  expect(shapeOfStart(lines, { name, byteSize: 1e6 })).toMatchObject(expected);
});

it('judges a short file for good', () => {
  expect(shapeOfStart(pretty, { exact: true })).toMatchObject({ shape: 'whole', valid: true });
  // With `exact` nothing can follow, so the missing brace is an error.
  expect(shapeOfStart(['{', '"a": 1'], { exact: true })).toMatchObject({
    strictError: { code: 'unclosed-object' },
  });
});

it('takes a file too large to read as one text by its lines, where they say anything', () => {
  const byteSize = MAX_WHOLE_EXPAND_BYTES + 1;
  // Longer than the 262,144 characters that are sampled, so no complete line is left to judge by.
  const first = `{"text": "${'x'.repeat(300_000)}"}`;
  expect(shapeOfStart([first, ...records], { byteSize }).shape).toBe('whole');
  expect(shapeOfStart(records, { byteSize }).shape).toBe('lines');
});
