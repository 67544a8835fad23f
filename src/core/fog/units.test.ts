/*
 * Pins down how a text is cut into sentences, how a touch grows to whole units, and which
 * stretches are drawn clear, half or veiled. The split of a whole text is checked against fixed
 * cases first, then serves as the reference for touches. Small helpers turn offsets into slices or
 * labels such as "half 4-7", so a failing case is readable.
 */
import { describe, expect, it } from 'vitest';
import { sentencesIn } from '../text/sentences.ts';
import type { RangeList } from './ranges.ts';
import { fogSegments } from './segments.ts';
import { expandToUnits, GRAIN } from './units.ts';

const sentences = (text: string) => sentencesIn(text).map(([from, to]) => text.slice(from, to));

describe('sentences', () => {
  it.each([
    ['圆周率是3.14。你知道吗？！当然……好', ['圆周率是3.14。', '你知道吗？！', '当然……', '好']],
    ['Wait... what? Yes.', ['Wait...', ' what?', ' Yes.']],
    ['One.\nTwo', ['One.\n', 'Two']],
    ['他说：“走吧。”便走了', ['他说：“走吧。', '”便走了']],
    ['没有句号', ['没有句号']],
    ['', []],
  ])('%j', (text, expected) => expect(sentences(text)).toEqual(expected));

  // Tries every non-empty range, so touches also start and end inside runs such as "..." and "！？".
  // Ranges are half-open: a sentence that ends at `from` or starts at `to` is not met.
  it('gives a touch the sentences it meets, as the whole split has them', () => {
    const text = '第一句。Second one... 第三句！？最后';
    const all = sentencesIn(text);
    for (let from = 0; from < text.length; from++) {
      for (let to = from + 1; to <= text.length; to++) {
        const met = all.filter(([start, end]) => end > from && start < to);
        expect(expandToUnits(text, GRAIN.SENTENCE, from, to)).toEqual(met);
      }
    }
  });

  // -3 is raised to 0, and [10, 12) is empty once cut to ten characters. An unknown grain falls
  // through to sentences, and the ten digits form a single one.
  it.each([
    [GRAIN.CHAR, -3, 4, [[0, 4]]],
    [GRAIN.PARAGRAPH, 2, 3, [[0, 10]]],
    ['unknown', 2, 3, [[0, 10]]],
    [GRAIN.CHAR, 5, 5, []],
    [GRAIN.PARAGRAPH, 10, 12, []],
  ])('a touch by %s of [%i, %i)', (grain, from, to, expected) => {
    expect(expandToUnits('0123456789', grain, from, to)).toEqual(expected);
  });
});

describe('segments', () => {
  const drawn = (unlocked: RangeList, covered: RangeList = [], text = '0123456789') =>
    fogSegments(text, unlocked, covered).map(({ kind, from, to }) => `${kind} ${from}-${to}`);

  // The preview spans three characters from the end of the last clear range. A cover takes its
  // share without lengthening it: with 4-6 covered, only 6-7 is left.
  it.each<[string, RangeList, RangeList, string[]]>([
    ['untouched text has no preview', [], [], ['veil 0-10']],
    ['the preview follows the frontier', [[0, 4]], [], ['clear 0-4', 'half 4-7', 'veil 7-10']],
    [
      'gaps before the frontier stay veiled',
      [
        [0, 2],
        [5, 6],
      ],
      [],
      ['clear 0-2', 'veil 2-5', 'clear 5-6', 'half 6-9', 'veil 9-10'],
    ],
    [
      'a cover wins inside the preview',
      [[0, 4]],
      [[4, 6]],
      ['clear 0-4', 'veil 4-6', 'half 6-7', 'veil 7-10'],
    ],
    ['the preview ends with the text', [[0, 9]], [], ['clear 0-9', 'half 9-10']],
    ['ranges may reach beyond a text that shrank', [[0, 30]], [[40, 50]], ['clear 0-10']],
  ])('%s', (_, unlocked, covered, expected) => expect(drawn(unlocked, covered)).toEqual(expected));

  // An emoji takes two offsets. Three from 2 would stop at 5, inside the second emoji, so the
  // preview runs on to 6.
  it('ends the preview behind a whole character', () =>
    expect(drawn([[0, 2]], [], '你好😀😀！')).toEqual(['clear 0-2', 'half 2-6', 'veil 6-7']));

  it('has none for an empty text', () => expect(drawn([[0, 4]], [], '')).toEqual([]));
});
