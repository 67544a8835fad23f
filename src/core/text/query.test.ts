/*
 * Checks a query from loose input to compiled form, and from there to matches, replacements and
 * messages. A literal may be searched for with string methods or through an escaped RegExp, so the
 * tables run both paths and expect the same rules of them. Matches are compared as start and end
 * pairs, without their groups.
 */
import { describe, expect, it } from 'vitest';
import {
  compileQuery,
  describeQuery,
  findMatches,
  normalizeQuery,
  type QueryLike,
  replaceInLine,
  testLine,
  validateQuery,
} from './query.ts';

const regex = (text: string) => ({ text, mode: 'regex' });
const spans = (line: string, query: QueryLike, encoding?: string) =>
  findMatches(line, compileQuery(query, encoding)).map(({ start, end }) => [start, end]);

describe('query', () => {
  it('keep only what it knows of a record from outside', () => {
    // "Regex" isn't "regex" and "yes" isn't true, so both fields fall back to their defaults.
    const plain = { text: 'a+', mode: 'plain', ignoreCase: false };
    expect(normalizeQuery({ text: 'a+', mode: 'Regex', ignoreCase: 'yes' })).toEqual(plain);
    expect(normalizeQuery('a+')).toEqual(plain);
    expect(normalizeQuery({ text: 7 }).text).toBe('');
  });

  it.each([
    ['utf8', 'bytes'],
    ['utf8-bom', 'bytes'],
    ['latin1', 'bytes'],
    [undefined, 'bytes'],
    ['gbk', 'regex'],
  ])('search a literal of a file in %s as %s, with the same matches', (encoding, kind) => {
    // Only the gbk case builds a RegExp; its dot is escaped, so "axb" is no match there either.
    expect(compileQuery('a.b', encoding).kind).toBe(kind);
    expect(spans('a.b axb a.b', 'a.b', encoding)).toEqual([
      [0, 3],
      [8, 11],
    ]);
  });

  // "aa" in "aaaa" is sought again from 2, where the first match ended. "x*" matches nothing at 0,
  // 1 and 2, as the search is pushed on by one each time. "$" doesn't match before the carriage
  // return.
  it.each<[string, QueryLike, number[][]]>([
    [
      'aaaa',
      'aa',
      [
        [0, 2],
        [2, 4],
      ],
    ],
    ['xA.By', { text: 'a.b', ignoreCase: true }, [[1, 4]]],
    ['axb', { text: 'a.b', ignoreCase: true }, []],
    [
      'ab',
      regex('x*'),
      [
        [0, 0],
        [1, 1],
        [2, 2],
      ],
    ],
    ['', regex('^$'), []],
    ['abc\r', regex('abc$'), []],
    ['abc', '', []],
  ])('in %j the query %j matches at %j', (line, query, expected) => {
    expect(spans(line, query)).toEqual(expected);
  });

  it('test an empty line, where nothing is highlighted', () => {
    expect(testLine('', compileQuery(regex('^$')))).toBe(true);
    expect(testLine('x', compileQuery(regex('^$')))).toBe(false);
  });

  // The "g" flag makes the RegExp remember where it stopped: testing "ab" leaves lastIndex at 2,
  // so the next search has to start by setting it to 0.
  it('give the same answers however often one compiled query is used', () => {
    const compiled = compileQuery(regex('b'));
    for (let i = 0; i < 3; i++) {
      expect(testLine('ab', compiled)).toBe(true);
      expect(findMatches('abb', compiled, 1)).toHaveLength(1);
      expect(replaceInLine('b', compiled, 'c')).toEqual({ text: 'c', count: 1 });
    }
  });

  it('bound the highlights of a line but never its replacements', () => {
    const line = 'a'.repeat(5000);
    for (const query of ['a', regex('a')]) {
      expect(findMatches(line, compileQuery(query))).toHaveLength(1000);
      expect(replaceInLine(line, compileQuery(query), 'b')).toEqual({ text: 'b'.repeat(5000), count: 5000 });
    }
  });

  // "$3" stays as typed where there are two groups, but becomes empty where the third took no
  // part. "$12" with one group isn't read as "$1" and a 2. A named group is counted once, by
  // number. Plain queries insert the template untouched, even when ignoring case makes them a
  // RegExp.
  it.each<[string, QueryLike, string, string, number]>([
    ['ab', regex('(a)(b)'), '$2$1$$$3', 'ba$$3', 1],
    ['ab', regex('(a)(b)|(c)'), '[$3$01$&]', '[aab]', 1],
    ['ab', regex('(a)'), "$0$12$`$'$", "$0$12$`$'$b", 1],
    ['ab', regex('(?<first>a)'), '$1$1', 'aab', 1],
    ['ab', regex('x*'), '-', '-a-b-', 3],
    ['Ab', { text: 'a', ignoreCase: true }, '$&-$$', '$&-$$b', 1],
    ['ab', 'a', '$&-$$', '$&-$$b', 1],
    ['ab', 'c', 'd', 'ab', 0],
    ['', regex('^'), 'd', '', 0],
  ])('in %j replaces %j by %j', (line, query, template, text, count) => {
    expect(replaceInLine(line, compileQuery(query), template)).toEqual({ text, count });
  });

  it('take a half-typed expression as a state, not a failure', () => {
    // The engine words the message, so the expected text is taken from the compiled query.
    expect(validateQuery(regex('[a-'))).toEqual({
      state: 'error',
      message: `正则有误：${compileQuery(regex('[a-')).error}`,
    });
    expect(validateQuery('[a-').state).toBe('ok');
    expect(validateQuery(regex(''))).toEqual({ state: 'empty', message: '' });
  });

  it('describe itself', () => {
    expect(describeQuery('abc')).toBe('abc');
    expect(describeQuery({ text: 'ab+', mode: 'regex', ignoreCase: true })).toBe('ab+（正则 · 忽略大小写）');
  });
});
