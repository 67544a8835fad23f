/*
 * Checks how the share of wide characters and the kind of letters decide a paragraph's setting,
 * and which ’ is an apostrophe.
 */
import { expect, it } from 'vitest';
import { apostrophesIn, isEnglish, isRagged } from './passage.ts';

// In the second row 11 of 32 characters are wide, above the 0.3 that keeps lines filled; in the
// third 9 of 49 are, too many for English.
it.each([
  ['那天早上天还没有亮，老张就从床上爬了起来。', false, false],
  ['他用 TypeScript 和 Node.js 写过一个小工具。', false, false],
  ['他念道：“It was a cold day in the early spring,”又停下来。', false, true],
  ['地址是 https://example.com/a/long/path ，请看。', false, true],
  ['“You are early,” said the boy who had been waiting.', true, true],
  ['“Ni hao,” he said, “is written 你好 in Chinese characters, of which each is a word.”', true, true],
  ['“……”', false, true],
  ['Добрый день', false, true],
  ['', false, true],
])('sets %j: English %j, ragged %j', (text, english, ragged) => {
  expect([isEnglish(text), isRagged(text)]).toEqual([english, ragged]);
});

it.each([
  ['他叫 O’Brien，常说「I don’t」。', 'O’B n’t'],
  ['他写下‘like this’，又写下‘it’s’ 和‘中文’。', 't’s'],
  ['’Twas rock ’n’ roll，从 1960’s 唱到 ’90s。', '’T  ’n n’  0’s  ’9'],
])('finds the apostrophes of %j, and no end of a quotation', (text, found) => {
  // Shows each find with its neighbours; a neighbouring space explains the double spaces expected.
  const around = apostrophesIn(text).map((at) => text.slice(Math.max(0, at - 1), at + 2));
  expect(around.join(' ')).toBe(found);
});
