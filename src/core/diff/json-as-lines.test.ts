/*
 * Runs JSON texts through `canonicalJsonLines` and checks the lines, the nodes with their paths,
 * and the refusals. Successful cases go through a helper that throws the refusal's detail, so an
 * unexpected refusal names its reason.
 */
import { describe, expect, it } from 'vitest';
import { canonicalJsonLines, MAX_CANON_LINES, MAX_SOURCE_BYTES } from './json-as-lines.ts';

const canonical = (text: string) => {
  const result = canonicalJsonLines(text);
  if (!result.ok) throw new Error(result.detail);
  return result;
};

describe('JSON to be compared', () => {
  it('is sorted and indented, with every value as it was written', () => {
    const { lines, nodes, values } = canonical('{"b":[1,2.0], "a":{}, "c":{"x":"\\u0041"}}');
    expect(lines).toEqual([
      '{',
      '  "a": {},',
      '  "b": [',
      '    1,',
      '    2.0',
      '  ],',
      '  "c": {',
      '    "x": "\\u0041"',
      '  }',
      '}',
    ]);
    // `/a` is empty and stays on one line, so it has no node. It is no value either: the three are
    // `1`, `2.0` and the string.
    expect(nodes).toEqual([
      { path: '/b', start: 2, end: 5, depth: 1 },
      { path: '/c', start: 6, end: 8, depth: 1 },
      { path: '', start: 0, end: 9, depth: 0 },
    ]);
    expect(values).toBe(3);
  });

  it('knows members by their decoded keys, keeps repeated ones in order and tells paths apart', () => {
    const { lines, nodes } = canonical('{"a/b":[1],"a":{"b":[2]},"~":[3],"\\u0061":4,"a":5}');
    expect(lines.filter((line) => /^ {2}"(a|\\u0061)"/.test(line))).toEqual([
      '  "a": {',
      '  "\\u0061": 4,',
      '  "a": 5,',
    ]);
    // Without the escape `~1`, the key `a/b` would get the same path as `b` inside `a`.
    expect(nodes.map(({ path }) => path)).toEqual(['/a/b', '/a', '/a~1b', '/~0', '']);
  });

  // The order of the checks shows here: the oversized string is refused for its shape before its
  // size is looked at. A no-break space is trimmed for the first check only, so before `{}` it
  // reaches the parser and is a syntax error.
  it.each([
    ['', 'empty', '文件是空的'],
    ['\u00a0\n', 'empty', '文件是空的'],
    [`"${'x'.repeat(MAX_SOURCE_BYTES)}"`, 'not-structural', '顶层不是一个对象或数组'],
    ['\u00a0{}', 'syntax', /^第 1 行第 1 列：./],
    ['{"a": 1,\n}', 'syntax', /^第 2 行第 1 列：./],
    [`["${'é'.repeat(MAX_SOURCE_BYTES / 2 - 1)}"]`, 'too-large', '超过 4MB 预算'],
    [`[${'1,'.repeat(MAX_CANON_LINES - 2)}1]`, 'too-many-lines', '规范化后超过 120000 行'],
  ])('is refused: %.20j', (text, reason, detail) => {
    expect(canonicalJsonLines(text)).toEqual({
      ok: false,
      reason,
      detail: typeof detail === 'string' ? detail : expect.stringMatching(detail),
    });
  });

  it('may be as large as the limits say', () => {
    // Each `é` takes two bytes and the brackets and quotes four, which comes to exactly the limit;
    // one more `é` is refused above.
    expect(canonicalJsonLines(`["${'é'.repeat(MAX_SOURCE_BYTES / 2 - 2)}"]`).ok).toBe(true);
    expect(canonical(`\ufeff[${'1,'.repeat(MAX_CANON_LINES - 3)}1]`).lines).toHaveLength(MAX_CANON_LINES);
  });
});
