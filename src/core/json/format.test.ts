/*
 * Compares the formatter, the line count, the lint and the round-trip check with exact results for
 * small texts. Both limits of formatting, depth and number of lines, are tried at the last value
 * allowed and just beyond it. Lint texts begin at file lines other than 0, so that a mix-up
 * between lines of the text, counted from 1, and lines of the file, counted from 0, shows in the
 * result.
 */
import { describe, expect, it } from 'vitest';
import { countLines, formatJson, formatNode } from './format.ts';
import { lintJson, lintJsonLines } from './lint.ts';
import { parseJson } from './parser.ts';
import { verifyRoundtrip } from './roundtrip.ts';

const nested = (levels: number, inner = '') => '['.repeat(levels) + inner + ']'.repeat(levels);

describe('formatting', () => {
  it('changes white space only', () => {
    // Read into a plain object, key 9 would come before 10, 2.50 would become 2.5 and the big
    // number would lose digits.
    const source = '{"10":"x","9":"y","n":2.50,"big":98765432109876543210,"a":[1,[]],"b":{}}';
    const { lines, notes } = formatJson(source);
    expect(lines.map(({ text, depth }) => `${depth} ${text}`)).toEqual([
      '0 {',
      '1   "10": "x",',
      '1   "9": "y",',
      '1   "n": 2.50,',
      '1   "big": 98765432109876543210,',
      '1   "a": [',
      '2     1,',
      '2     []',
      '1   ],',
      '1   "b": {}',
      '0 }',
    ]);
    expect(notes.map((note) => note.code)).toEqual(['unsafe-integer']);
    // The source has no blanks, so taking off the margins and the blank after each key must give
    // it back exactly.
    expect(lines.map((line) => line.text.trim().replace(': ', ':')).join('')).toBe(source);
  });

  it('writes what the tolerant dialect reads as it stood, without comments and trailing commas', () => {
    const { lines } = formatJson("{a:'x', // why\n b:+01,}", { tolerant: true });
    expect(lines.map((line) => line.text)).toEqual(['{', "  a: 'x',", '  b: +01', '}']);
  });

  it('sums up what is nested deeper than 32 levels', () => {
    // The innermost of 33 arrays stands at depth 32 and becomes the summary: 32 opening lines,
    // that one and 32 closing lines make 65. Its margin is 32 times 2 blanks.
    const { lines, truncated } = formatJson(nested(33, '1'));
    expect(lines.length).toBe(65);
    expect(lines[32]).toEqual({ text: `${' '.repeat(64)}⟨1项⟩`, depth: 32 });
    expect(truncated).toBe(true);
    expect(formatJson(nested(32, '1')).truncated).toBe(false);
    // An empty container is written as brackets before the depth is looked at, so nothing is cut
    // here.
    expect(formatJson(nested(33)).truncated).toBe(false);
  });

  it('counts the lines it would write', () => {
    for (const text of [
      '1',
      '[]',
      '{"a":{"b":[1,{}]},"c":[]}',
      nested(40, '1,[2]'),
      `[${nested(33, '{"a":1}')},2]`,
    ]) {
      const { node } = parseJson(text);
      // The count walks the tape and the formatter walks nodes, so both must stop at the same
      // depth; 0 folds even the root.
      for (const maxDepth of [0, 1, 2, 32]) {
        expect(countLines(node, maxDepth)).toBe(formatNode(node, maxDepth).lines.length);
      }
    }
  });

  it('refuses more than 200,000 lines', () => {
    // The two brackets add two lines: 199,998 items give exactly the 200,000 that still fit.
    const list = (items: number) => `[${'1,'.repeat(items - 1)}1]`;
    expect(formatJson(list(199_998)).lines.length).toBe(200_000);
    expect(formatJson(list(199_999))).toMatchObject({
      ok: false,
      lines: [],
      error: {
        line: 1,
        col: 1,
        code: 'too-many-view-lines',
        message: '展开后有 200001 行，超过 200000 行的预算，已保持原样显示',
      },
    });
  });
});

describe('lint', () => {
  it('places issues on the lines of the file', () => {
    expect(lintJson('{\n"a":1,\n}', { offsetLine: 10 })).toEqual({
      ok: false,
      errors: [{ line: 12, col: 1, message: '对象最后一项后面多了逗号', code: 'trailing-comma' }],
      notes: [],
    });
    expect(lintJson('{\n"a":1,\n}', { offsetLine: 10, tolerant: true })).toMatchObject({
      ok: true,
      notes: [{ line: 12, code: 'trailing-comma' }],
    });
    const repeated = lintJson('{\n"a":1,\n\n\n"a":2}', { offsetLine: 100 }).notes[0]!;
    // Only `line` is moved by the offset, to 100 + 5 - 1; the message still counts within the
    // text.
    expect(repeated.line).toBe(104);
    expect(repeated.message).toContain('第一次在第 2 行');
  });

  it('reads line-wise JSON row by row and passes over blank rows', () => {
    // Row 4 holds only white space, as U+3000 is trimmed too, so three of four rows count.
    const rows = [' \u3000', '{"a":1}', '{"a":}', '{"n":12345678901234567890}'];
    const result = lintJsonLines(rows.map((text, i) => ({ line: 4 + i, text })));
    expect(result).toMatchObject({
      ok: false,
      checked: 3,
      errors: [{ line: 6, col: 6, code: 'unexpected-char' }],
      notes: [{ line: 7, code: 'unsafe-integer' }],
    });
    expect(lintJsonLines([])).toEqual({ ok: true, errors: [], notes: [], checked: 0 });
  });
});

describe('round trip', () => {
  // Each case gives a source, the lines held against it and the start of the expected reason.
  // Number spelling and member order may differ; an array is no object with key 0, and a null
  // member is not a missing one.
  it.each([
    ['[1.0]', ['[', '  1', ']'], ''],
    ['{"a":1,"b":{"__proto__":[null]}}', ['{"b":{"__proto__":[null]},"a":1}'], ''],
    ['{"a":[1]}', ['{"a":{"0":1}}'], '格式化前后的值不相等'],
    ['{"a":null}', ['{"b":null}'], '格式化前后的值不相等'],
    ['{"a":1,}', ['{}'], '往返校验无法完成：'],
  ])('%s', (source, lines, reason) => {
    const result = verifyRoundtrip(source, lines);
    expect(result.ok).toBe(reason === '');
    expect(result.reason.startsWith(reason)).toBe(true);
  });
});
