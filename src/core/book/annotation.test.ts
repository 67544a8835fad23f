/*
 * Follows annotations from creation through patching, the check against a book and the merging of
 * marks for drawing, to the exported Markdown excerpt. `mark` builds nearly all of them at one
 * fixed time, and the checks on anchors and on the export share one small book. Some checks
 * compare JSON text or object identity, since the order of fields and an unchanged record both
 * count.
 */
import { describe, expect, it } from 'vitest';
import {
  type Annotation,
  type AnnotationDraft,
  createAnnotation,
  isAnchorValid,
  mergeOverlaps,
  patchAnnotation,
} from './annotation.ts';
import { excerptName, exportMarkdown } from './notes-export.ts';

const BOOK = { title: '故乡', chapters: [{ title: '一', paragraphs: ['我冒了严寒', '回到故乡'] }] };

/**
 * Later fields win, so `more` can replace even the paragraph or the offsets given here.
 */
function mark(start: number, end: number, more: Partial<AnnotationDraft> = {}): Annotation {
  return createAnnotation({ chapter: 0, paragraph: 0, start, end, type: 'highlight', ...more }, new Date(0));
}

describe('an annotation', () => {
  it('is made with its fields in order', () => {
    const draft = {
      chapter: 2,
      paragraph: 3,
      start: 4,
      end: 6,
      type: 'note',
      text: '严寒',
      note: '冷',
    } as const;
    // 36 ** 2 ms is 1296, which is "100" in base 36 and 1.296 s in the ISO time. Comparing text
    // also pins the order of the fields, which `toEqual` would ignore.
    expect(JSON.stringify(createAnnotation(draft, new Date(36 ** 2)))).toBe(
      '{"id":"2-3-4-6-100","chapter":2,"paragraph":3,"start":4,"end":6,"type":"note","text":"严寒","note":"冷","createdAt":"1970-01-01T00:00:01.296Z"}',
    );
  });

  it.each<[Partial<Record<keyof AnnotationDraft, unknown>>, string]>([
    [{ type: 'bold' }, '未知批注类型: bold'],
    [{ start: -1 }, '批注偏移必须为非负整数'],
    [{ start: 1.5 }, '批注偏移必须为非负整数'],
    [{ start: 4, end: 4 }, '批注结束位置必须大于起始位置'],
  ])('is refused with %j', (fields, message) => {
    expect(() => mark(0, 4, fields as Partial<AnnotationDraft>)).toThrow(message);
  });

  it('changes its note only, and stays the same record while that does', () => {
    // Without its `note` the record is like a stored one that lacks the field: null must then
    // count as no change.
    const { note: _, createdAt: __, ...bare } = mark(0, 2);
    const noted = patchAnnotation(bare, { note: '冷' });
    expect(noted).toEqual({ ...bare, note: '冷' });
    expect(patchAnnotation(bare, { note: null })).toBe(bare);
    expect(patchAnnotation(noted, { note: '冷' })).toBe(noted);
    expect(patchAnnotation(noted, {})).toBe(noted);
    // The cast gets the foreign keys past the compiler, so that the check at run time is reached.
    expect(() => patchAnnotation(noted, { type: 'note', end: 9 } as object)).toThrow(
      '批注只可改 note，不接受：type, end',
    );
  });

  // The paragraph has 5 characters, so an end of 6 is outside. Without a text only the length
  // counts; with one, 3 to 5 gives 严寒, but 2 to 5 gives 了严寒.
  it.each<[Partial<Annotation>, boolean]>([
    [{ end: 5 }, true],
    [{ end: 6 }, false],
    [{ start: 3, text: '严寒' }, true],
    [{ start: 2, text: '严寒' }, false],
    [{ paragraph: 2 }, false],
    [{ chapter: 1 }, false],
  ])('with %j fits the book: %s', (fields, fits) => {
    expect(isAnchorValid({ ...mark(0, 5), ...fields }, BOOK)).toBe(fits);
  });
});

// In the last row 5 lies before the end of 0-10, yet the underline sorted between them is the last
// mark by then, so the highlights stay apart.
it.each<[what: string, annotations: Annotation[], marks: string[]]>([
  ['touching', [mark(5, 8), mark(0, 5)], ['highlight 0-8 2']],
  ['three of one type', [mark(0, 4), mark(2, 6), mark(5, 9)], ['highlight 0-9 3']],
  ['two types', [mark(0, 5), mark(3, 8, { type: 'underline' })], ['highlight 0-5', 'underline 3-8']],
  [
    'another type between',
    [mark(0, 10), mark(2, 4, { type: 'underline' }), mark(5, 12)],
    ['highlight 0-10', 'underline 2-4', 'highlight 5-12'],
  ],
])('merges the marks of %s', (_, annotations, marks) => {
  expect(
    mergeOverlaps(annotations).map(({ type, start, end, merged = '' }) =>
      `${type} ${start}-${end} ${merged}`.trim(),
    ),
  ).toEqual(marks);
});

it('exports an excerpt in the order of the book', () => {
  // Given in reverse, so the order must come from the export. The book has no chapter 4, whose
  // heading then falls back to its number, counted from 1.
  const annotations = [
    mark(0, 1, { chapter: 4, text: '丁' }),
    mark(0, 2, { paragraph: 1, text: '回到', note: '又一次' }),
    mark(3, 5, { text: '严寒' }),
  ];
  expect(exportMarkdown(annotations, BOOK)).toBe(
    '# 故乡 — 批注摘录\n\n## 一\n\n> 严寒\n\n> 回到\n\n　　—— 又一次\n\n## 第 5 章\n\n> 丁\n',
  );
  expect(excerptName(' 故乡/上\n:')).toBe('故乡 上-批注.md');
  expect(exportMarkdown([], BOOK)).toBe('# 故乡 — 批注摘录\n');
});
