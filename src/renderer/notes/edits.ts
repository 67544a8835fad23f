/** What a person does to the annotations of a book, as steps that can be taken again on a list that others have changed. */

import type { Annotation, AnnotationPatch } from '../../core/book/annotation.ts';
import type { Annotation as StoredAnnotation } from '../../core/project/annotations.ts';

export type NoteEdit =
  | { readonly type: 'add'; readonly annotation: Annotation }
  /** `annotation` is the whole record as it reads then, `from` the note that the person has changed. */
  | {
      readonly type: 'update';
      readonly annotation: Annotation;
      readonly patch: AnnotationPatch;
      readonly from: string;
    }
  /** `seen` is the note that stood on the mark when the person deleted it. */
  | { readonly type: 'delete'; readonly id: string; readonly seen: string }
  /** Annotations that were kept elsewhere before. */
  | { readonly type: 'bring'; readonly annotations: readonly StoredAnnotation[] };

/** Taken twice, a step changes nothing more. */
export function applyEdit(list: readonly StoredAnnotation[], edit: NoteEdit): readonly StoredAnnotation[] {
  switch (edit.type) {
    case 'add':
      return withAdded(list, [edit.annotation]);
    case 'bring':
      return withAdded(list, edit.annotations);
    case 'delete':
      return list.filter((record) => record?.id !== edit.id);
    case 'update': {
      const { id } = edit.annotation;
      const patched = list.map((record) => (record?.id === id ? { ...record, ...edit.patch } : record));
      // What was written on a mark stays, also when another window has deleted the mark.
      return withAdded(patched, [edit.annotation]);
    }
  }
}

function withAdded(
  list: readonly StoredAnnotation[],
  added: readonly StoredAnnotation[],
): readonly StoredAnnotation[] {
  const known = new Set(list.map((record) => record?.id));
  return [...list, ...added.filter(({ id }) => !known.has(id))];
}

/**
 * The edit as it is right for this list. Where the mark has another note by now than the one that was changed, the new text
 * becomes a record of its own beside it, as when two lists are merged. Null where the person would delete a note that they
 * have never seen.
 */
export function settledOn(list: readonly StoredAnnotation[], edit: NoteEdit): NoteEdit | null {
  if (edit.type === 'add' || edit.type === 'bring') return edit;
  const isDeletion = edit.type === 'delete';
  const { id } = isDeletion ? edit : edit.annotation;
  const ofMark = list.filter((record) => [record?.id, record?._conflictOf].includes(id));
  // Without any, it was deleted elsewhere; what was written on it comes back.
  if (ofMark.length === 0) return edit;
  const known: readonly unknown[] = isDeletion ? [edit.seen] : [edit.from, edit.patch.note];
  const meant = ofMark.find(({ note = '' }) => known.includes(note));
  if (meant?.id === id) return edit;
  if (isDeletion) return meant ? { ...edit, id: meant.id } : null;
  const { annotation, patch } = edit;
  if (meant) return { ...edit, annotation: { ...meant, ...patch } as Annotation };
  const copy = `${id}_local_conflict_${Date.now().toString(36)}`;
  return { type: 'add', annotation: { ...annotation, id: copy, _conflictOf: id } as Annotation };
}
