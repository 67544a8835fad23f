/**
 * Where the annotations of a book are kept: in its project, or with the page for a book that has no place on the disk. There
 * stood the annotations of all books once, by their titles alone.
 */

import type { KoviReader } from '../../bridge/api.ts';
import type { AnnotationsReply, AnnotationWriteReply } from '../../bridge/families/project.ts';
import { isAnnotation } from '../../core/book/annotation.ts';
import type { DocumentModel } from '../../core/book/document.ts';
import { markedPlaces } from '../../core/book/marked-place.ts';
import type { Annotation as StoredAnnotation } from '../../core/project/annotations.ts';
import { isRecord, parseJson } from '../../core/project/stored-json.ts';
import type { PageStorage } from '../shell/page-storage.ts';
import { applyEdit, type NoteEdit } from './edits.ts';

/** The list as it was last read, and its revision. */
export interface Stored {
  readonly list: readonly StoredAnnotation[];
  readonly rev: number;
}

export interface AnnotationStore {
  load(): Promise<AnnotationsReply>;
  /** The same operation sent again, because its reply was lost, is not carried out twice. */
  send(edit: NoteEdit, stored: Stored, operationId: string): Promise<AnnotationWriteReply>;
}

export type AnnotationBridge = Pick<
  KoviReader['project'],
  | 'loadAnnotations'
  | 'saveAnnotations'
  | 'addAnnotation'
  | 'updateAnnotation'
  | 'deleteAnnotation'
  | 'saveConflictBackup'
>;

export function projectStore(project: AnnotationBridge, path: string): AnnotationStore {
  return {
    load: () => project.loadAnnotations(path),
    send(edit, { list, rev }, operationId) {
      switch (edit.type) {
        case 'add':
          return project.addAnnotation(path, edit.annotation, rev, operationId);
        case 'update':
          return project.updateAnnotation(path, edit.annotation.id, edit.patch, rev, operationId);
        case 'delete':
          return project.deleteAnnotation(path, edit.id, rev, operationId);
        case 'bring':
          return project.saveAnnotations(path, applyEdit(list, edit), rev);
      }
    },
  };
}

export function pageStore(storage: PageStorage, doc: DocumentModel): AnnotationStore {
  return {
    load: async () => ({ list: loadLegacyAnnotations(storage, doc), state: 'ok' }),
    async send(edit) {
      // Another book of this title may have its own there.
      const list = applyEdit(readAll(storage, doc), edit);
      try {
        storage.setItem(annotationKey(doc), JSON.stringify(list));
        return { ok: true, rev: 0 };
      } catch {
        return false;
      }
    },
  };
}

/** The annotations that stand on words of this book: others of the same title have theirs in the same list. */
export function loadLegacyAnnotations(storage: PageStorage, doc: DocumentModel): StoredAnnotation[] {
  const list = readAll(storage, doc).filter(isAnnotation);
  const places = markedPlaces(list, doc);
  return list.filter((record) => record.text && places.has(record));
}

function readAll(storage: PageStorage, doc: DocumentModel): StoredAnnotation[] {
  const parsed = parseJson(storage.getItem(annotationKey(doc)) ?? '[]');
  return parsed.ok && Array.isArray(parsed.value)
    ? (parsed.value.filter(isRecord) as StoredAnnotation[])
    : [];
}

/** Where the page's own storage keeps them, and kept all before they had a store. */
export function annotationKey({ title }: Pick<DocumentModel, 'title'>): string {
  return `kovi-reader:ann:${title}`;
}
