/*
 * Checks where `markedPlaces` finds the words of an annotation again once its offsets no longer
 * fit the book. The first table moves marks within and across chapters; the second has text that
 * lacks what fields draw. An annotation without a place counts as null.
 */
import { expect, it } from 'vitest';
import { createAnnotation } from './annotation.ts';
import { markedPlaces } from './marked-place.ts';

const BOOK = {
  title: '',
  chapters: [
    { title: '一', paragraphs: ['水，水，，水', '不要关闭', 'œuvre & 水'] },
    { title: '二', paragraphs: ['不要走', '走', '只有这里'] },
    { title: '三', paragraphs: ['[1] 人民币', '[2] 人民币', '[ii] 含税', '* 附件'] },
  ],
};

// From offset 4 the 水 at 5 is nearer than the one at 2. 走 stands twice in another chapter and
// gives null, while 只有 stands there once and is found. Where a note's number differs, the place
// begins behind it: 5 characters in for "[ii] ".
it.each<[text: string, at: [chapter: number, paragraph: number, start: number], found: number[] | null]>([
  ['水', [0, 0, 2], [0, 0, 2]],
  ['水', [0, 0, 4], [0, 0, 5]],
  ['关闭', [0, 2, 0], [0, 1, 2]],
  ['不要', [0, 0, 0], [0, 1, 0]],
  ['只有', [0, 7, 0], [1, 2, 0]],
  ['走', [0, 0, 0], null],
  ['无', [0, 0, 0], null],
  ['&oelig;uvre &amp; 水', [0, 2, 3], [0, 2, 0]],
  // The numbers of notes have changed, and another one has the same words.
  ['[1] 人民币', [2, 1, 0], [2, 1, 4]],
  ['[2] 含', [2, 2, 0], [2, 2, 5]],
  ['[3] * 附件', [2, 3, 0], [2, 3, 0]],
  ['[4] 含税', [0, 0, 0], [2, 2, 5]],
])('finds %j, marked at %j, at %j', (text, [chapter, paragraph, start], found) => {
  const end = start + text.length;
  const annotation = createAnnotation({ chapter, paragraph, start, end, type: 'note', text });
  const place = markedPlaces([annotation], BOOK).get(annotation);
  expect(place ? [place.chapter, place.paragraph, place.start] : null).toEqual(found);
});

// A field may be missing from the words as a whole, as 1/2 is in "x＝at", but "x＝2" has only a part
// of it and finds nothing.
it.each([
  ['x＝1/2at，即a', 1, 'x＝1/2 at，即√2 a'],
  ['x＝at', 1, 'x＝1/2 at'],
  ['得b', 11, '得b'],
  ['x＝2', 1, null],
])('finds %j between what Word draws by fields, marked at %i', (text, start, found) => {
  const paragraph = '得x＝1/2 at，即√2 a；得b';
  const fields = ['1/2', '√2'].map((drawn) => {
    const start = paragraph.indexOf(drawn);
    return { start, end: start + drawn.length, kind: 'field' as const };
  });
  const doc = { title: '', chapters: [{ title: '', paragraphs: [paragraph], looks: [{ spans: fields }] }] };
  const range = { chapter: 0, paragraph: 0, start, end: start + text.length };
  const annotation = createAnnotation({ ...range, type: 'note', text });
  const place = markedPlaces([annotation], doc).get(annotation);
  // Slicing the paragraph shows that the place found covers the fields and blanks which the words
  // lack.
  expect(place ? paragraph.slice(place.start, place.end) : null).toEqual(found);
});
