/*
 * Checks which shape a set of rows is taken for, and which JSON fragments are found inside other
 * text. Shapes are tested by a table of rows and options. The fragment finder is held against
 * fixed offsets, then against a slow reference on generated lines, and last against a time limit
 * on inputs that would punish a rescan from every bracket.
 */
import { describe, expect, it } from 'vitest';
import { processorMs } from '../../../test/processor-time.ts';
import { type DetectOptions, detectJsonShape } from './detect.ts';
import { findEmbeddedJson } from './embedded.ts';
import { MAX_WHOLE_EXPAND_BYTES } from './json-limits.ts';
import { parseJson } from './parser.ts';

/**
 * Its JSON part has 28 characters, enough for the default minimum of 24, so each such row counts
 * as embedded.
 */
const LOG = '2026-01-02 INFO {"user":"a","action":"open"}';
const repeat = (count: number, row: string) => Array.from({ length: count }, () => row);

describe('detectJsonShape', () => {
  const pretty = ['{', '"name": "x",', '"size": 3', '}'];
  // Ten-row samples sit around the thresholds. Nine JSON rows give 0.9, below the 0.95 needed for
  // confidence, which the extension then supplies. For log rows 3 of 10 is not above 0.3, 4 of 10
  // is, and 7 of 10 also passes 0.6. Without `exact` a text is never tested as a whole, so
  // '{"a":1,}' counts as one tolerant line instead of a faulty document.
  it.each<[string, string[], DetectOptions, object]>([
    ['nothing', ['', ' \u3000'], {}, { shape: 'none', sampled: 0, reason: '' }],
    [
      'one long row',
      ['{"k":[1,{"m":2}]}'],
      { exact: true },
      {
        shape: 'whole',
        valid: true,
        dialect: 'json',
        strictError: null,
        reason: '整个文件是一个 JSON，且压在一行里',
      },
    ],
    [
      'several rows',
      [...pretty, ''],
      { exact: true },
      { shape: 'whole', reason: '整个文件是一个 JSON，共 5 行' },
    ],
    [
      'a dialect',
      ['{"a":1,}'],
      { exact: true },
      {
        shape: 'whole',
        confident: true,
        valid: false,
        dialect: 'json5',
        strictError: { line: 1, col: 8, code: 'trailing-comma', message: '对象最后一项后面多了逗号' },
        reason: '内容是 JSON，但第 1 行不符合标准写法：对象最后一项后面多了逗号',
      },
    ],
    ['the same as a sample', ['{"a":1,}'], {}, { shape: 'lines', hitRate: 1, confident: true }],
    [
      'the start of a document',
      pretty,
      { name: 'data.json' },
      {
        shape: 'invalid',
        valid: false,
        strictError: null,
        reason: '内容像 JSON 但解析失败，可以开启校验看具体位置',
      },
    ],
    ['the same by another name', pretty, { name: 'data.txt' }, { shape: 'none' }],
    [
      'line-wise JSON',
      repeat(10, '{"a":1}'),
      { exact: true },
      { shape: 'lines', hitRate: 1, confident: true },
    ],
    [
      'nearly all rows',
      [...repeat(9, '{"a":1}'), 'x'],
      {},
      { shape: 'lines', hitRate: 0.9, confident: false, reason: '90% 的行各自是一个完整 JSON' },
    ],
    [
      'the same by extension',
      [...repeat(9, '{"a":1}'), 'x'],
      { name: 'C:\\a.b\\log.NDJSON' },
      { confident: true },
    ],
    [
      'one row too large to be read whole',
      ['{"a":1}'],
      { exact: true, byteSize: MAX_WHOLE_EXPAND_BYTES + 1 },
      { shape: 'lines' },
    ],
    [
      'some log rows',
      [...repeat(4, LOG), ...repeat(6, 'x')],
      {},
      { shape: 'embedded', confident: false, embeddedLines: 4, reason: '40% 的行里嵌着 JSON 片段' },
    ],
    ['most log rows', [...repeat(7, LOG), ...repeat(3, 'x')], {}, { shape: 'embedded', confident: true }],
    ['few log rows', [...repeat(3, LOG), ...repeat(7, 'x')], {}, { shape: 'none', embeddedLines: 3 }],
    [
      'a memo in brackets',
      ['[memo, not json]'],
      { exact: true, name: 'notes.txt' },
      { shape: 'invalid', reason: '第 1 行：这里出现了不该有的字符 "m"' },
    ],
  ])('%s', (_, lines, options, expected) => {
    // Compares only the fields a case names, so each case can leave out those it is not about.
    expect(detectJsonShape(lines, options)).toMatchObject(expected);
  });
});

describe('findEmbeddedJson', () => {
  const found = (line: string) => findEmbeddedJson(line).map(({ start, end }) => [start, end]);

  // The last two lines differ by one letter: 23 characters are too few, 24 are enough. In the
  // first, the bracket of the timestamp begins no valid JSON, so the search goes on to the brace
  // at 31.
  it('finds fragments of at least 24 characters', () => {
    expect(found('[2026-01-02 03:04:05.678 main] {"user":"a","action":"open"}')).toEqual([[31, 59]]);
    expect(found('{"note":"a } inside","n":1}')).toEqual([[0, 27]]);
    expect(found('x {"id":1,"tag":"abcdef"}')).toEqual([]);
    expect(found('x {"id":1,"tag":"abcdefg"}')).toEqual([[2, 26]]);
  });

  /** Tries every bracket on its own, as slow as it is plain. */
  function oneByOne(line: string, minChars: number): number[][] {
    const fragments: number[][] = [];
    for (let start = 0; start < line.length; start++) {
      // An unclosed bracket gives -1, which makes the length negative and fails the minimum below
      // without a case of its own.
      const end = '{['.includes(line[start]!) ? closeOf(line, start) : -1;
      if (end - start < minChars || !isStrictJson(line.slice(start, end))) continue;
      fragments.push([start, end]);
      // The loop adds one, so the search resumes right at `end` and no fragment lies inside
      // another. A rejected bracket moves it by one character only, which gives the brackets
      // inside it their turn.
      start = end - 1;
    }
    return fragments;
  }

  function closeOf(line: string, start: number): number {
    // One depth serves both kinds of brackets, and single quotes count as quotes too. That may
    // pick a wrong end only in text that is not standard JSON, and the parser then rejects the
    // slice.
    let depth = 0;
    let quote = '';
    for (let i = start; i < line.length; i++) {
      const char = line[i]!;
      if (quote && char === '\\') i++;
      else if (quote) quote = char === quote ? '' : quote;
      else if (char === '"' || char === "'") quote = char;
      else if ('{['.includes(char)) depth++;
      else if ('}]'.includes(char) && --depth === 0) return i + 1;
    }
    return -1;
  }

  function isStrictJson(text: string): boolean {
    try {
      parseJson(text);
      return true;
    } catch {
      return false;
    }
  }

  it('finds what trying every bracket finds', () => {
    const pieces = [
      '{',
      '}',
      '[',
      ']',
      '"',
      '"a":',
      '"b"',
      ',',
      '1',
      '-2.5e3',
      'true',
      ' ',
      '\\"',
      "'",
      '\\',
      'x',
      '[1]',
      '{"k":"[{}]"}',
    ];
    let seed = 9;
    const random = (limit: number) => {
      // A fixed seed gives the same lines in every run, so a failure can be repeated. `>>> 0`
      // keeps the seed in 0 to 2^32 - 1 and the result below `limit`: the first step turns 9 into
      // 1028884948, and `random(14)` returns 3, for a line of four pieces.
      seed = (Math.imul(seed, 1664525) + 1013904223) >>> 0;
      return Math.floor((seed / 2 ** 32) * limit);
    };
    // Two empty results agree as well, so the fragments are counted to prove that the comparison
    // had enough to compare.
    let total = 0;
    for (let round = 0; round < 20_000; round++) {
      const line = Array.from({ length: 1 + random(14) }, () => pieces[random(pieces.length)]).join('');
      const expected = oneByOne(line, 3);
      total += expected.length;
      expect(
        findEmbeddedJson(line, { minChars: 3 }).map(({ start, end }) => [start, end]),
        line,
      ).toEqual(expected);
    }
    expect(total).toBeGreaterThan(5000);
  });

  it('reads a line of brackets about as fast as any other line of its length', () => {
    const size = 1 << 16;
    // `repeat` drops the fraction of a count: the piece of six characters is repeated 10922 times,
    // so lines may fall a few characters short of 65536.
    const lines = ['[', '["', '["[\\""', '{"a":', '[1,'].map((piece) => piece.repeat(size / piece.length));
    const nested = '['.repeat(size / 2) + ']'.repeat(size / 2);
    // Trying every bracket takes minutes.
    expect(processorMs(() => [...lines, nested].map((line) => findEmbeddedJson(line)))).toBeLessThan(5000);
  });
});
