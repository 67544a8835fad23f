import { expect, it } from 'vitest';
import { partsOf, partWith } from './parts.ts';

it('cuts only a chapter that is far too long, and finds each paragraph again', () => {
  const chapter = (count: number, length: number) => ({
    title: '',
    paragraphs: Array.from({ length: count }, () => '字'.repeat(length)),
  });
  const parts = partsOf({ title: '', chapters: [chapter(900, 200), chapter(0, 0), chapter(5, 90_000)] });
  expect(parts.map(({ chapter, from, to }) => [chapter, from, to])).toEqual([
    [0, 0, 900],
    [1, 0, 0],
    [2, 0, 3],
    [2, 3, 5],
  ]);
  const places = [
    [0, 899],
    [1, 0],
    [2, 2],
    [2, 3],
    [3, 0],
  ] as const;
  expect(places.map(([chapter, paragraph]) => partWith(parts, { chapter, paragraph }))).toEqual([
    0, 1, 2, 3, -1,
  ]);
});
