/*
 * Builds a small book and checks which sentences are spoken, where they stand, and to which one a
 * stored place leads. The tests share one list of five units, except the one on passed-over text,
 * which builds its own.
 */
import { expect, test } from 'vitest';
import { buildDocUnits, DocUnitSource, docAnchorToUnitIndex } from './document-source.ts';

const units = buildDocUnits([
  { title: '一', paragraphs: ['起。。承。', '  ', '😀。转！'] },
  { title: '二', paragraphs: [''] },
  { title: '三', paragraphs: ['合'] },
]);

test('sentences of a book know their place', () => {
  const places = units.map((unit) => [unit.text, unit.chapter, unit.paragraph, unit.sentence]);
  expect(places).toEqual([
    ['起。。', 0, 0, 0],
    ['承。', 0, 0, 1],
    ['。', 0, 2, 0],
    ['转！', 0, 2, 1],
    ['合', 2, 0, 0],
  ]);
  expect(units.map(({ index }) => index)).toEqual([0, 1, 2, 3, 4]);
});

test('numbers of notes, readings beside the text and struck words are passed over', () => {
  const note = { chapter: 0, from: 1, to: 2 };
  const look = {
    references: [{ start: 2, end: 3, note }],
    spans: [
      { start: 5, end: 9, kind: 'rt' as const },
      { start: 10, end: 12, kind: 's' as const },
    ],
  };
  // Passed-over text becomes blanks of its own length, so the first sentence still ends at 13. The
  // paragraph signed as a note gives no unit at all.
  const spoken = buildDocUnits([
    { title: '', paragraphs: ['春眠1不觉xiǎo晓夜来。', '注'], looks: [look, null] },
    { title: '', paragraphs: ['处处[1]闻。', '[1] 注'] },
    { title: '', paragraphs: ['船家的话'], looks: [{ sign: 'note' }] },
  ]);
  expect(spoken.map(({ text, start, end }) => [text.replace(/ +/g, ' '), start, end])).toEqual([
    ['春眠 不觉 晓 。', 0, 13],
    ['注', 0, 1],
    ['处处 闻。', 0, 7],
    ['[1] 注', 0, 5],
  ]);
});

// An exact match wins. Otherwise the first unit in that paragraph or behind it is taken, so 0:0:9
// leads back to unit 0, not on to 2.
test.each([
  [0, 0, 1, 1],
  // The paragraph has become shorter, or empty; the chapter has no sentence; the book ends before.
  [0, 0, 9, 0],
  [0, 1, 0, 2],
  [1, 0, 0, 4],
  [3, 0, 0, -1],
])('the sentence for %i:%i:%i is %i', (chapter, paragraph, sentence, expected) => {
  expect(docAnchorToUnitIndex(units, { chapter, paragraph, sentence })).toBe(expected);
});

test('a source ends behind the last sentence', () => {
  const source = new DocUnitSource(units, 4);
  expect([source.nextUnit()?.text, source.nextUnit()]).toEqual(['合', null]);
});
