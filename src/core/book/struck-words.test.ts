import { expect, it } from 'vitest';
import { bookLines } from '../diff/book-lines.ts';
import { markedWords } from './notes-export.ts';

it('tells struck words apart from the same words without the stroke, in text and in titles', () => {
  const struck = (...places: readonly (readonly [start: number, end: number])[]) => ({
    spans: places.map(([start, end]) => ({ start, end, kind: 's' as const })),
  });
  const chapter = {
    title: '合同\n第二条 保密',
    struckTitle: [{ start: 3, end: 9 }],
    paragraphs: ['租金 30008000 元', '全部 ', '没 有'],
    // A document may have one stretch in pieces, or only a blank.
    looks: [struck([3, 5], [5, 7]), struck([0, 2], [2, 3]), struck([1, 2])],
  };
  expect(bookLines({ title: '', chapters: [chapter] }).lines).toEqual([
    '合同',
    '〔已划去：第二条 保密〕',
    '租金 〔已划去：3000〕8000 元',
    '〔已划去：全部 〕',
    '没 有',
  ]);
});

it('tells them in the words of a mark that takes a part of them', () => {
  const looks = [{ spans: [{ start: 3, end: 7, kind: 's' as const }] }];
  const chapter = { title: '', paragraphs: ['租金 30008000 元'], looks };
  const mark = { chapter: 0, paragraph: 0, start: 5, end: 11, text: '008000' };
  expect(markedWords(mark, [chapter])).toBe('〔已划去：00〕8000');
  expect(markedWords({ ...mark, text: '别处' }, [chapter])).toBe('别处');
});
