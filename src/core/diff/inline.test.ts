/*
 * Draws the segments of a diff as text, with the pieces of one side alone in signed braces. The
 * table takes each pair through `inlineDiff` and the merge; the other tests cover the fallback to
 * common ends and the rate.
 */
import { expect, it } from 'vitest';
import { type InlineSegment, inlineDiff, inlineEqualRate, mergeInlineSegments } from './inline.ts';

const marks = { eq: '', del: '-', ins: '+' };
const drawn = (segments: readonly InlineSegment[]) =>
  segments.map(({ kind, text }) => (kind === 'eq' ? text : `{${marks[kind]}${text}}`)).join('');

it.each([
  ['same', 'same', 'same', 'same', 'same'],
  ['', 'abc', '', '{+abc}', '{+abc}'],
  ['1234', '1235', '{-1234}', '{+1235}', '{-1234}{+1235}'],
  ['a, b', 'a; b', 'a{-,} b', 'a{+;} b', 'a{-,}{+;} b'],
  ['疑是地上霜。', '疑是地上雪。', '疑是地上{-霜}。', '疑是地上{+雪}。', '疑是地上{-霜}{+雪}。'],
  ['path/file.h', 'path/sub/file.h', 'path/file.h', 'path/{+sub/}file.h', 'path/{+sub/}file.h'],
])('%j to %j', (a, b, inA, inB, merged) => {
  const diff = inlineDiff(a, b);
  expect([drawn(diff.a), drawn(diff.b), drawn(mergeInlineSegments(diff)), diff.truncated]).toEqual([
    inA,
    inB,
    merged,
    false,
  ]);
});

it('marks what lies between common ends where a line is too long or too different', () => {
  // Both emoji begin with the same surrogate, so a comparison by units would cut them in two.
  // `{-😀}!` is six units long.
  const long = inlineDiff(`${'x'.repeat(600)}😀!`, `${'x'.repeat(600)}😁!`);
  expect([long.truncated, drawn(long.a).slice(-6)]).toEqual([true, '{-😀}!']);
  const words = (prefix: string) => Array.from({ length: 140 }, (_, n) => prefix + n).join('.');
  // Only the 139 dots match, which leaves 280 differences where 200 are allowed.
  expect(inlineDiff(words('a'), words('b'), { maxDistance: 200 }).truncated).toBe(true);
  // The common beginning uses up `aa`, so the common end may not count a letter again.
  expect(inlineDiff('aa', 'aaa', { maxChars: 1 })).toMatchObject({ a: [{ text: 'aa' }] });
});

it('rates what two lines share by what can be read', () => {
  const rate = (a: string, b: string) => inlineEqualRate(inlineDiff(a, b));
  // `one` is 3 of 6 letters; spaces count on neither side.
  expect([rate('a b c', 'd e f'), rate(' ', '\t'), rate('one two', 'one six')]).toEqual([0, 1, 0.5]);
});
