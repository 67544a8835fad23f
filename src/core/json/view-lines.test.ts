/*
 * Checks how file rows become view lines and how nesting depths become folds. Rows are numbered
 * from a chosen file line, so the expected numbers show whether each view line keeps its origin.
 * The projection tests compare only the fields they name, while the fold test works on bare depth
 * lists.
 */
import { expect, it } from 'vitest';
import { foldRanges, foldSummary, visibleLines } from './fold-ranges.ts';
import { projectJson } from './view-lines.ts';

const rows = (texts: readonly string[], from = 0) => texts.map((text, i) => ({ line: from + i, text }));

it('expands a whole text on its first line', () => {
  const projection = projectJson(rows(['{"a":1,', '"b":[],', '"a":2}'], 3), { shape: 'whole' });
  expect(projection).toMatchObject({
    lines: ['{', '  "a": 1,', '  "b": [],', '  "a": 2', '}'],
    originalLineNumbers: [3, 3, 3, 3, 3],
    depths: [0, 1, 1, 1, 0],
    errors: [],
    notes: [{ line: 3, code: 'duplicate-key' }],
  });
});

it('passes a broken whole text on, with the error on its row', () => {
  const texts = ['{', '"a":1,', '}', ''];
  expect(projectJson(rows(texts, 10), { shape: 'whole' })).toMatchObject({
    lines: texts,
    originalLineNumbers: [10, 11, 12, 13],
    depths: [0, 0, 0, 0],
    errors: [{ line: 12, col: 1, code: 'trailing-comma' }],
    notes: [],
  });
});

// The blank row is passed on without being parsed, so it yields no error.
it('expands line-wise JSON row by row', () => {
  expect(projectJson(rows(['{"a":1}', '', '{"a":}'], 5), { shape: 'lines' })).toMatchObject({
    lines: ['{', '  "a": 1', '}', '', '{"a":}'],
    originalLineNumbers: [5, 5, 5, 6, 7],
    depths: [0, 1, 0, 0, 0],
    errors: [{ line: 7, col: 6, code: 'unexpected-char' }],
  });
});

// Blanks next to the fragment are trimmed, and the second fragment stays unexpanded in the tail.
it('expands the first fragment of a log row and keeps what stands around it', () => {
  const log = '2026-01-02 INFO  {"user":"a","action":"open"}  done {"user":"b","action":"shut"}';
  expect(projectJson(rows([log, 'plain'], 3), { shape: 'embedded' })).toMatchObject({
    lines: [
      '2026-01-02 INFO',
      '{',
      '  "user": "a",',
      '  "action": "open"',
      '}',
      'done {"user":"b","action":"shut"}',
      'plain',
    ],
    originalLineNumbers: [3, 3, 3, 3, 3, 3, 4],
    depths: [0, 0, 1, 1, 0, 0, 0],
  });
});

it('passes every row on for any other shape', () => {
  expect(projectJson(rows(['{"a":1}']), { shape: 'invalid' })).toMatchObject({
    lines: ['{"a":1}'],
  });
});

it('folds by nesting level', () => {
  const ranges = foldRanges([0, 1, 1, 2, 2, 1, 0]);
  expect(ranges.endOf).toEqual([5, -1, 4, -1, -1, -1, -1]);
  expect(ranges.childCount).toEqual([5, 0, 2, 0, 0, 0, 0]);
  expect(ranges.foldable.indexOf(true, 1)).toBe(2);
  const shown = (...collapsed: number[]) =>
    visibleLines(new Set(collapsed), ranges, 7).flatMap((visible, line) => (visible ? [line] : []));
  expect(shown()).toEqual([0, 1, 2, 3, 4, 5, 6]);
  expect(shown(2)).toEqual([0, 1, 2, 5, 6]);
  expect(shown(0, 2)).toEqual([0, 6]);
  expect(shown(1)).toEqual([0, 1, 2, 3, 4, 5, 6]);

  // Without a closing line the fold runs to the last line.
  expect(foldRanges([0, 1, 1]).endOf).toEqual([2, -1, -1]);
  expect(foldRanges([1, 0]).endOf).toEqual([-1, -1]);
  expect([3.7, 0, -1, Number.NaN, 12345].map(foldSummary)).toEqual([
    '⟨3行⟩',
    '⟨0行⟩',
    '⟨0行⟩',
    '⟨0行⟩',
    '⟨12345行⟩',
  ]);
});
