/*
 * Checks the estimates made from text alone: lines per chapter, the script of a book, and whether
 * closer punctuation gains much within one line.
 */
import { describe, expect, it } from 'vitest';
import { estimateLines, hasDensePunctuation, isLatin } from './length.ts';

const chapter = (title: string, ...paragraphs: string[]) => ({ title, paragraphs });

it('counts the lines of paragraphs with their indent', () => {
  const lines = (...lengths: number[]) =>
    estimateLines(chapter('', ...lengths.map((length) => '字'.repeat(length))), 35);
  // With the indent of 2, 33 characters just fill a line of 35, 34 need a second, and an empty
  // paragraph still takes one. Subtracting `lines()` removes the heading.
  expect(lines(33, 34, 0) - lines()).toBe(1 + 2 + 1);
});

it.each([
  ['雪落在渡口的第三天。The ferry was late.', false],
  ['The ferry was late. “Are you going?” — 雪', true],
  ['', false],
])('tells the script of %j', (text, latin) => {
  expect(isLatin({ title: '', chapters: [chapter('', text)] })).toBe(latin);
});

describe('punctuation that is set closer', () => {
  const quotations = (count: number) => '我。”“'.repeat(count);

  it('counts only within one line', () => {
    // Each quotation has two places where marks meet.
    expect(hasDensePunctuation(quotations(3), 38, 3)).toBe(false);
    expect(hasDensePunctuation(quotations(4), 38, 3)).toBe(true);
    // A gain of 3 needs seven meetings within 38 characters. Here the seventh comes 50 after the
    // first.
    expect(hasDensePunctuation(quotations(3) + '字'.repeat(38) + quotations(3), 38, 3)).toBe(false);
  });
});
