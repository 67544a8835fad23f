import { expect, it } from 'vitest';
import { bookLines } from './book-lines.ts';

it('passes over the numbers of notes that are counted through a whole document', () => {
  const chapter = {
    title: '一',
    paragraphs: ['[3] 注', '[3] 注', '[iv] 注', '[续'],
    kinds: ['p', 'note', 'note', 'note'] as const,
  };
  const lines = (chaptersSharePages: boolean) =>
    bookLines({ title: '', chapters: [chapter], chaptersSharePages }).lines;
  expect(lines(true)).toEqual(['一', '[3] 注', '注', '注', '[续']);
  expect(lines(false)).toEqual(['一', ...chapter.paragraphs]);
});
