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
  | { readonly type: 'delete'; readonly id: string }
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
 * becomes a record of its own beside it, as when two lists are merged.
 */
export function settledOn(list: readonly StoredAnnotation[], edit: NoteEdit): NoteEdit {
  if (edit.type !== 'update') return edit;
  const { annotation, patch, from } = edit;
  const ofMark = list.filter((record) => [record?.id, record?._conflictOf].includes(annotation.id));
  // Without any, it was deleted elsewhere and comes back.
  if (ofMark.length === 0) return edit;
  const changed = ofMark.find(({ note = '' }) => note === from || note === patch.note);
  if (changed?.id === annotation.id) return edit;
  if (changed) return { ...edit, annotation: { ...changed, ...patch } as Annotation };
  const id = `${annotation.id}_local_conflict_${Date.now().toString(36)}`;
  return { type: 'add', annotation: { ...annotation, id, _conflictOf: annotation.id } as Annotation };
}
