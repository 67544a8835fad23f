import { expect, it } from 'vitest';
import type { TextSpan } from './document.ts';
import { drawnLook, indexIn, partsOf, partWith } from './parts.ts';

const chapter = (count: number, length: number) => ({
  title: '',
  paragraphs: Array.from({ length: count }, () => '字'.repeat(length)),
});

it('cuts only a chapter that is far too long, and finds each paragraph again', () => {
  const parts = partsOf({ title: '', chapters: [chapter(900, 200), chapter(0, 0), chapter(5, 90_000)] });
  expect(parts.flat().map(({ chapter, from, to }) => [chapter, from, to])).toEqual([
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

it('puts together chapters that share their pages, as many as are laid out in time', () => {
  const chapters = [chapter(2, 90), chapter(1, 90), chapter(3, 90_000), chapter(1, 90), chapter(2, 99_950)];
  const parts = partsOf({ title: '', chapters, chaptersSharePages: true });
  expect(parts.map((part) => part.map(({ chapter, from, to }) => [chapter, from, to]))).toEqual([
    [
      [0, 0, 2],
      [1, 0, 1],
    ],
    [[2, 0, 3]],
    [[3, 0, 1]],
    [[4, 0, 2]],
  ]);
  const place = (chapter: number, paragraph: number) => ({ chapter, paragraph });
  expect(partWith(parts, place(1, 0))).toBe(0);
  const places = [place(0, 1), place(1, 0), place(0, 2), place(2, 0)];
  expect(places.map((each) => indexIn(parts[0]!, each))).toEqual([1, 2, -1, -1]);
});

it('cuts a chapter of few characters with much beside them', () => {
  const note = { chapter: 0, from: 0, to: 1 };
  const looks = Array.from({ length: 9000 }, () => ({ references: [{ start: 1, end: 1, note }] }));
  const [first, ...rest] = partsOf({
    title: '',
    chapters: [{ title: '', paragraphs: looks.map(() => '字'), looks }],
  });
  expect([first![0].to < 4000, rest.length]).toEqual([true, 2]);
});

it('draws of one paragraph what can be laid out at once, and leaves hidden what is hidden', () => {
  const sup = (start: number): TextSpan => ({ start, end: start + 1, kind: 'sup' });
  const formula = (source: string): TextSpan => ({ start: 0, end: 1, kind: 'math', source });
  const root = (depth: number) => formula(`${'<msqrt>'.repeat(depth)}<mi/>${'</msqrt>'.repeat(depth)}`);
  const hidden: TextSpan = { start: 9000, end: 9001, kind: 'hidden' };
  const drawn = (...spans: readonly TextSpan[]) => drawnLook({ spans }).spans;
  expect(drawn(...Array.from({ length: 9000 }, (_, at) => sup(at)), hidden)).toHaveLength(2001);
  expect(drawn(root(9), root(9000), formula('<mi>x</mi>'.repeat(30_000)), sup(1))).toEqual([root(9)]);
});
