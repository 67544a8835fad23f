/*
 * Checks the parser from three sides: a corpus of files whose names say what must be accepted,
 * random texts on which the platform's `JSON.parse` is the judge, and hand-written cases for exact
 * codes, positions and notes. Most checks go through two helpers, one that turns nodes into plain
 * values and one that turns a parse into a short string. The random texts come from one seeded
 * generator, so every run sees the same ones. The last test compares the two ways of finding a
 * line and column.
 */
import { readdirSync, readFileSync } from 'node:fs';
import path from 'node:path';
import { describe, expect, it } from 'vitest';
import { JsonSyntaxError } from './faults.ts';
import type { JsonNode } from './node.ts';
import { parseJson } from './parser.ts';
import { lineColAt, lineColOf, lineStartsOf } from './position.ts';

const CORPUS = path.resolve(import.meta.dirname, '../../../test/data/json-conformance');

/** The plain value, built as the platform's reader would: the last of repeated keys wins. */
function plainValue(node: JsonNode): unknown {
  if (node.t === 'scalar') return node.value;
  if (node.t === 'arr') return node.items.map(plainValue);
  // `Object.fromEntries` defines own properties, so a key `__proto__` becomes an ordinary member,
  // as it does with `JSON.parse`; plain assignment would set the prototype instead.
  return Object.fromEntries(node.entries.map(({ key, value }) => [key, plainValue(value)]));
}

/**
 * Gives "none" for an accepted text, otherwise code and place, such as "trailing-comma 1:8". Any
 * other exception is thrown on, so that a crash of the parser never passes for a refusal.
 */
function faultOf(text: string, tolerant = false): string {
  try {
    parseJson(text, { tolerant });
    return 'none';
  } catch (fault) {
    if (!(fault instanceof JsonSyntaxError)) throw fault;
    return `${fault.code} ${fault.line}:${fault.col}`;
  }
}

/** A small repeatable source of numbers below `limit`. */
function randomNumbers(seed: number): (limit: number) => number {
  let state = seed;
  return (limit) => {
    // `Math.imul` keeps the low 32 bits and `>>> 0` makes them unsigned. Divided by 2 ** 32 the
    // state is below 1, so the result runs from 0 to `limit - 1`.
    state = (Math.imul(state, 1664525) + 1013904223) >>> 0;
    return Math.floor((state / 2 ** 32) * limit);
  };
}

describe('the public conformance corpus', () => {
  // With `ignoreBOM` the decoder leaves a byte order mark in the text, so the parser gets to see
  // it.
  const decoder = new TextDecoder('utf-8', { ignoreBOM: true });
  const cases = readdirSync(CORPUS)
    .filter((name) => /^[yni]_.*\.json$/.test(name))
    .map((name) => ({ name, text: decoder.decode(readFileSync(path.join(CORPUS, name))) }));

  it('accepts and refuses as it asks', () => {
    // Control characters inside strings are read as they stand: logs are full of them.
    const readAnyway = new Set(['n_string_unescaped_ctrl_char.json', 'n_string_unescaped_tab.json']);
    const wrong = cases.filter(({ name, text }) => {
      const accepted = faultOf(text) === 'none';
      // Files starting with "i_" may go either way. A "y_" file must be accepted and an "n_" file
      // refused, save the two named above.
      return !name.startsWith('i_') && accepted !== (name.startsWith('y_') || readAnyway.has(name));
    });
    // Without this, an empty or incomplete directory would leave nothing to be wrong and the test
    // would pass.
    expect(cases.length).toBeGreaterThan(300);
    expect(wrong.map(({ name }) => name)).toEqual([]);
  });
});

describe('against the platform reader', () => {
  // All the generators below draw from this one sequence, so adding or reordering a draw changes
  // every text after it.
  const random = randomNumbers(20);
  const pick = <T>(list: readonly T[]): T => list[random(list.length)]!;
  const blank = () => pick(['', '', '', ' ', '\n', '\r\n\t']);
  // Escapes are picked as whole pieces, so the string is valid however they are joined. Quotes,
  // backslashes and braces inside it try whether the parser takes them for structure.
  const string = () =>
    `"${Array.from({ length: random(6) }, () => pick(['a', '键', '\\n', '\\u00e9', '\\ud83d\\ude00', '\\"', '\\\\', '\\/', '{', ' '])).join('')}"`;
  // Includes the edges of a double: 9007199254740993 cannot be held exactly, and 1e999 becomes
  // Infinity for both readers.
  const number = () =>
    pick(['0', '-0', '1', '-17', '3.25', '1e3', '2E-7', '-0.5e+10', '9007199254740993', '1e999']);

  function text(depth: number): string {
    // From depth 5 on only the three scalar kinds are drawn, which ends the recursion.
    const kind = random(depth > 4 ? 3 : 5);
    if (kind === 0) return string();
    if (kind === 1) return number();
    if (kind === 2) return pick(['true', 'false', 'null']);
    const values = Array.from({ length: random(5) }, () => blank() + text(depth + 1) + blank());
    if (kind === 3) return `[${values.join(',') || blank()}]`;
    return `{${values.map((value) => `${blank()}${string()}${blank()}:${value}`).join(',') || blank()}}`;
  }

  it('reads equal values, and refuses the same damaged texts', () => {
    for (let round = 0; round < 4000; round++) {
      const source = text(0);
      expect(plainValue(parseJson(source).node), source).toEqual(JSON.parse(source));

      const at = random(source.length);
      // Replaces or drops one UTF-16 unit. The result can still be valid, as when -17 loses its
      // sign, so the platform reader decides what to expect.
      const damaged = source.slice(0, at) + pick(['', ',', '}', '"', 'x', '0', '.']) + source.slice(at + 1);
      let valid = true;
      try {
        JSON.parse(damaged);
      } catch {
        valid = false;
      }
      expect(faultOf(damaged) === 'none', damaged).toBe(valid);
    }
  });
});

describe('parseJson', () => {
  it('keeps literals, key order and repeated keys as written', () => {
    // The third key is written as an escape but decodes to 2, so it repeats the first: keys are
    // compared by meaning and kept by spelling.
    const { node, notes } = parseJson('{"2":1.0,"1":1e3,"\\u0032":12345678901234567890}');
    expect(node.t === 'obj' && node.entries.map(({ keyRaw, key }) => [keyRaw, key])).toEqual([
      ['"2"', '2'],
      ['"1"', '1'],
      ['"\\u0032"', '2'],
    ]);
    expect(
      node.t === 'obj' && node.entries.map(({ value }) => value.t === 'scalar' && [value.raw, value.kind]),
    ).toEqual([
      ['1.0', 'number'],
      ['1e3', 'number'],
      ['12345678901234567890', 'number'],
    ]);
    // The repeated key fills offsets 17 to 24 and is noted just after it, at 25; the number starts
    // at 26.
    expect(notes.map(({ code, pos }) => [code, pos])).toEqual([
      ['duplicate-key', 25],
      ['unsafe-integer', 26],
    ]);
  });

  // An unclosed container is reported where it opens, and the innermost one is named: the object
  // at 2:2, not the array around it. "none" under the tolerant dialect means accepted, though
  // notes may be left. A CRLF counts as one line end, hence 3:5 in the last case.
  it.each([
    // text, fault in the strict dialect, fault in the tolerant dialect
    ['', 'unexpected-end 1:1', 'unexpected-end 1:1'],
    [' \n ', 'unexpected-end 2:2', 'unexpected-end 2:2'],
    ['{"a":1,}', 'trailing-comma 1:8', 'none'],
    ['[1,]', 'trailing-comma 1:4', 'none'],
    ['[,1]', 'unexpected-char 1:2', 'unexpected-char 1:2'],
    ['{,}', 'expect-key 1:2', 'expect-key 1:2'],
    ['{"a":1}{"b":2}', 'trailing-content 1:8', 'trailing-content 1:8'],
    ['{"a" 1}', 'expect-colon 1:6', 'expect-colon 1:6'],
    ['{"a":1 "b":2}', 'expect-comma-or-brace 1:8', 'expect-comma-or-brace 1:8'],
    ['[1 2]', 'expect-comma-or-bracket 1:4', 'expect-comma-or-bracket 1:4'],
    ['[\n {"a":1', 'unclosed-object 2:2', 'unclosed-object 2:2'],
    ['[1,', 'unclosed-array 1:1', 'unclosed-array 1:1'],
    ['["abc', 'unclosed-string 1:2', 'unclosed-string 1:2'],
    ['["ab\nc"]', 'newline-in-string 1:5', 'newline-in-string 1:5'],
    ['["\\u12g4"]', 'bad-unicode-escape 1:3', 'bad-unicode-escape 1:3'],
    ['"a\\', 'dangling-escape 1:3', 'dangling-escape 1:3'],
    ['"\\x41"', 'bad-escape 1:2', 'none'],
    ['"\\\'"', 'none', 'none'],
    ["{'a':1}", 'single-quote 1:2', 'none'],
    ['{a$1:1}', 'unquoted-key 1:2', 'none'],
    ['007', 'leading-zero 1:1', 'none'],
    ['+1', 'leading-plus 1:1', 'none'],
    ['+Infinity', 'leading-plus 1:1', 'bad-number 1:1'],
    ['-Infinity', 'infinity-literal 1:1', 'infinity-literal 1:1'],
    ['-', 'bad-number 1:1', 'bad-number 1:1'],
    ['.5', 'bad-number 1:1', 'bad-number 1:1'],
    ['5.', 'trailing-dot 1:3', 'trailing-dot 1:3'],
    ['1e+', 'bad-exponent 1:4', 'bad-exponent 1:4'],
    ['0x1F', 'trailing-content 1:2', 'trailing-content 1:2'],
    ['trueX', 'trailing-content 1:5', 'trailing-content 1:5'],
    ['[undefined]', 'undefined-literal 1:2', 'undefined-literal 1:2'],
    ['[True]', 'python-bool 1:2', 'python-bool 1:2'],
    ['// a\r\n1', 'comment 1:1', 'none'],
    ['1 /*/', 'comment 1:3', 'unclosed-comment 1:3'],
    ['\uFEFF1', 'unexpected-char 1:1', 'unexpected-char 1:1'],
    ['{\r\n"a":1,\r\n"b":x}', 'unexpected-char 3:5', 'unexpected-char 3:5'],
  ])('%j', (text, strict, tolerant) => {
    expect([faultOf(text), faultOf(text, true)]).toEqual([strict, tolerant]);
  });

  it('says how to mend what it found', () => {
    // Given a string, `toThrow` asks only that the message contain it.
    expect(() => parseJson('007')).toThrow('数字不允许前导零（007）—— 若这是编号，应写成字符串 "007"');
    const { notes } = parseJson("{'a':1,\n/**/ a:+01,\n\"b\":'\\q',}", { tolerant: true });
    expect(notes.map(({ line, col, message }) => `${line}:${col} ${message}`)).toEqual([
      '1:2 单引号字符串：标准 JSON 要求双引号',
      '2:1 注释：标准 JSON 不允许，已按 JSONC 口径忽略',
      '2:6 键 a 没有加引号',
      '2:7 键 "a" 重复出现（第一次在第 1 行），按 JSON 解析后只会保留一个',
      '2:8 数字前导 +：标准 JSON 不允许',
      '2:9 数字有前导零（01）',
      '3:5 单引号字符串：标准 JSON 要求双引号',
      '3:6 \\q 不是标准转义序列',
      '3:10 对象尾随逗号',
    ]);
  });

  it('notes integers that lose digits, and only those', () => {
    const noted = (text: string) => parseJson(text).notes.length;
    // 2 ** 53 - 1 is the last safe integer; one more is noted, on the negative side too. A number
    // with an exponent is not, nor are 400 nines, which overflow to Infinity.
    expect(
      ['9007199254740991', '9007199254740992', '-9007199254740993', '1e20', '9'.repeat(400)].map(noted),
    ).toEqual([0, 1, 1, 0, 0]);
  });

  it('reads 129 levels and no more', () => {
    const nested = (levels: number) => '['.repeat(levels) + ']'.repeat(levels);
    // With the root at level 0, 129 brackets reach level 128, which is `MAX_PARSE_DEPTH`. The next
    // bracket is refused at its own column.
    expect([faultOf(nested(129)), faultOf(nested(130))]).toEqual(['none', 'too-deep 1:130']);
  });

  it('tells repeated keys of one object from equal keys of objects around and beside it', () => {
    const notes = (text: string) => parseJson(text).notes.map(({ pos }) => pos);
    expect(notes('{"a":{"a":1},"b":[{"a":1},{"a":2}]}')).toEqual([]);
    // The object between the keys must not make the parser forget the first "a", and each later
    // repetition gets a note of its own.
    expect(notes('{"a":{"b":1},"a":2,"a":3}')).toEqual([16, 22]);
  });
});

it('finds the same position by both ways', () => {
  // Holds empty lines, a CRLF, a lone CR and a final line end.
  const text = '\n\nab\r\nc\rd\n';
  const starts = lineStartsOf(text);
  // The end of the text is included, since a fault such as an unexpected end points there.
  for (let pos = 0; pos <= text.length; pos++) expect(lineColAt(starts, pos)).toEqual(lineColOf(text, pos));
});
