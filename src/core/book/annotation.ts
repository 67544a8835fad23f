/**
 * Marked passages of a book. Each stands on its paragraph's characters and not on a page, so no change of size, columns
 * or width moves it, and keeps the words it was made for, by which one that no longer fits is told.
 */

import { isRecord } from '../project/stored-json.ts';
import type { BookRange, DocumentModel } from './document.ts';

export const ANNOTATION_TYPES = ['highlight', 'underline', 'note'] as const;

export type AnnotationType = (typeof ANNOTATION_TYPES)[number];

/**
 * Two records are compared by their JSON text, so the order of the fields counts. One that was stored may have more of
 * them: whoever hands it on keeps them all.
 */
export type Annotation = {
  readonly id: string;
  readonly chapter: number;
  readonly paragraph: number;
  readonly start: number;
  readonly end: number;
  readonly type: AnnotationType;
  /** The marked text as it was. */
  readonly text?: string;
  readonly note?: string;
  readonly createdAt?: string;
};

/** Stored lists come from anywhere: what is no annotation is kept, but can't be shown. */
export function isAnnotation(record: unknown): record is Annotation {
  return (
    isRecord(record) &&
    [record.chapter, record.paragraph, record.start, record.end].every(Number.isInteger) &&
    [record.text ?? '', record.note ?? '', record.id].every((value) => typeof value === 'string') &&
    ANNOTATION_TYPES.some((type) => type === record.type)
  );
}

/** The rest of a record is for good: moving a mark means to delete it and make another. */
const ANNOTATION_EDITABLE_FIELDS = ['note'] as const;

export type AnnotationPatch = { readonly note?: string | null };

export interface AnnotationDraft extends BookRange {
  readonly type: AnnotationType;
  readonly text?: string;
  readonly note?: string;
}

export function createAnnotation(draft: AnnotationDraft, now = new Date()): Annotation {
  const { chapter, paragraph, start, end, type, text = '', note = '' } = draft;
  if (!ANNOTATION_TYPES.includes(type)) throw new Error(`未知批注类型: ${type}`);
  if (!Number.isInteger(start) || !Number.isInteger(end) || start < 0)
    throw new Error('批注偏移必须为非负整数');
  if (end <= start) throw new Error('批注结束位置必须大于起始位置');
  const id = [chapter, paragraph, start, end, now.getTime().toString(36)].join('-');
  return { id, chapter, paragraph, start, end, type, text, note, createdAt: now.toISOString() };
}

/** The very same record when nothing changes, so that nothing is written for it. */
export function patchAnnotation(annotation: Annotation, patch: AnnotationPatch): Annotation {
  const refused = Object.keys(patch).filter(
    (key) => !ANNOTATION_EDITABLE_FIELDS.some((field) => field === key),
  );
  if (refused.length > 0) {
    throw new Error(`批注只可改 ${ANNOTATION_EDITABLE_FIELDS.join(' / ')}，不接受：${refused.join(', ')}`);
  }
  if (!('note' in patch)) return annotation;
  const note = String(patch.note ?? '');
  return note === (annotation.note ?? '') ? annotation : { ...annotation, note };
}

/** False when the book has become another one: the offsets may then point at any words. */
export function isAnchorValid(
  { chapter, paragraph, start, end, text }: Annotation,
  doc: DocumentModel,
): boolean {
  const words = doc.chapters[chapter]?.paragraphs[paragraph];
  if (words === undefined || end > words.length) return false;
  return !text || words.slice(start, end) === text;
}

/** What is drawn for annotations of one type that overlap or touch: the first of them, as far as the last one reaches. */
export type AnnotationMark = Annotation & {
  /** How many it stands for, where there are several. */
  readonly merged?: number;
};

/** For the annotations of one paragraph. Only neighbours merge: one of another type between two keeps them apart. */
export function mergeOverlaps(annotations: readonly Annotation[]): AnnotationMark[] {
  const marks: AnnotationMark[] = [];
  for (const annotation of annotations.toSorted((a, b) => a.start - b.start)) {
    const last = marks.at(-1);
    if (last && last.type === annotation.type && annotation.start <= last.end) {
      const end = Math.max(last.end, annotation.end);
      marks[marks.length - 1] = { ...last, end, merged: (last.merged ?? 1) + 1 };
    } else {
      marks.push(annotation);
    }
  }
  return marks;
}

/** This annotation and those on words that its mark may stand for, too: they overlap or touch, one after another. */
export function drawnWith(annotation: Annotation, list: readonly Annotation[]): readonly Annotation[] {
  const found = new Set([annotation]);
  for (const { chapter, paragraph, start, end } of found) {
    for (const other of list) {
      const isThere = other.chapter === chapter && other.paragraph === paragraph;
      if (isThere && other.start <= end && other.end >= start) found.add(other);
    }
  }
  return [...found];
}

/** By "chapter:paragraph", each list in the order given. */
export function groupByParagraph(annotations: readonly Annotation[]): Map<string, Annotation[]> {
  const groups = new Map<string, Annotation[]>();
  for (const annotation of annotations) {
    const key = `${annotation.chapter}:${annotation.paragraph}`;
    const group = groups.get(key);
    if (group) group.push(annotation);
    else groups.set(key, [annotation]);
  }
  return groups;
}
