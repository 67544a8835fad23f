/*
 * Checks which text bookLines compares for notes, their headings and table cells.
 */
import { expect, it } from 'vitest';
import { bookLines } from './book-lines.ts';

it('passes over the heading and the numbers of notes that are counted through a whole document', () => {
  const chapter = {
    title: '一',
    paragraphs: ['[3] 注', '注释', '[3] 注', '[iv] 注', '[续'],
    kinds: ['p', 'h3', 'note', 'note', 'note'] as const,
  };
  const lines = (chaptersSharePages: boolean) =>
    bookLines({ title: '', chapters: [chapter], chaptersSharePages }).lines;
  // Only the kind "note" loses its number, and only a closed one: the plain paragraph keeps [3].
  expect(lines(true)).toEqual(['一', '[3] 注', '注', '注', '[续']);
  expect(lines(false)).toEqual(['一', ...chapter.paragraphs]);
});

it('tells in which column of a table a number or a tick stands', () => {
  const lines = (text: string, ...places: readonly number[]) => {
    // A dash is expected for each cell whether drawn or not; the taken one at the end adds none.
    const emptyCells = places.map((at) => ({ at, hasDash: at > 0 }));
    const look = { emptyCells: [...emptyCells, { at: text.length, hasDash: false, isTaken: true as const }] };
    return bookLines({ title: '', chapters: [{ title: '', paragraphs: [text], looks: [look] }] }).lines;
  };
  expect(lines('1', 0, 0)).toEqual(['— — 1']);
  // Cut at 3, the text gives "尺寸 " and "✓", joined by the dash.
  expect(lines('尺寸 ✓', 3)).toEqual(['尺寸 — ✓']);
  expect(lines('尺寸 ✓')).toEqual(['尺寸 ✓']);
});
