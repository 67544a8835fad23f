/** What a person does to the annotations of a book, as steps that can be taken again on a list that others have changed. */

import type { Annotation, AnnotationPatch } from '../../core/book/annotation.ts';
import type { Annotation as StoredAnnotation } from '../../core/project/annotations.ts';

export type NoteEdit =
  | { readonly type: 'add'; readonly annotation: Annotation }
  /** `annotation` is the whole record as it reads then. */
  | { readonly type: 'update'; readonly annotation: Annotation; readonly patch: AnnotationPatch }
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
