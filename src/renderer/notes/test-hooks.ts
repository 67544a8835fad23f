/** How a test drives what is kept of annotations, also in the form that the page's own storage has. */

import type { DocumentModel } from '../../core/book/document.ts';
import { parseJson } from '../../core/project/stored-json.ts';
import type { PageBase } from '../shell/base.ts';
import { annotationKey } from './store.ts';

type Titled = Pick<DocumentModel, 'title'>;

export function notesHooks({ state, storage }: Pick<PageBase, 'state' | 'storage'>) {
  const shown = () => (state.file?.kind === 'book' ? state.file : null);
  const legacyKey = (doc: Titled | null | undefined = shown()?.reader.doc) =>
    annotationKey({ title: doc?.title ?? '' });

  return {
    __anno: {
      persist: () => shown()?.notes?.save(),
      /** Another book than the one on the screen has nobody to show its annotations. */
      async hydrate(doc: DocumentModel, path: string) {
        const book = shown();
        if (book?.reader.doc === doc && path === book.path) await book.notes?.reload();
      },
      get docPath() {
        return shown()?.path ?? null;
      },
      legacyKey,
      legacyWrite(doc: Titled | null | undefined, list: unknown) {
        try {
          storage.setItem(legacyKey(doc), JSON.stringify(list));
        } catch {
          // What has no room is not there.
        }
      },
      legacyRead(doc?: Titled | null) {
        const parsed = parseJson(storage.getItem(legacyKey(doc)) ?? '[]');
        return parsed.ok && Array.isArray(parsed.value) ? parsed.value : [];
      },
    },
  };
}
