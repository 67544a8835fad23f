/**
 * The marks of one file that lie in several folders' stores, because it was opened from here and from there. They show as
 * one list. The next change brings them into the store in use and leaves an empty list in the others.
 */

import { importList } from '../../core/project/import.ts';
import type { AnnotationOperations } from './annotations.ts';

export type FileMarks = Omit<AnnotationOperations, 'readAllAnnotationsWithState'>;

/** The file's marks in another store, and the path by which this one knows the file. */
export interface OtherMarks {
  readonly store: FileMarks;
  readonly path: string;
}

/** `now` names the copies of marks that differ: they keep their names until they are written. */
export function joinedMarks(inUse: FileMarks, others: readonly OtherMarks[], now: number): FileMarks {
  let left = others;

  async function readAnnotations(path: string) {
    const own = await inUse.readAnnotations(path);
    const further = await Promise.all(left.map((other) => other.store.readAnnotations(other.path)));
    const list = further.reduce((joined, other) => importList(joined, other.list, now).merged, own.list);
    return { ...own, list, state: own.state === 'empty' && list.length > 0 ? ('ok' as const) : own.state };
  }

  /** Answers what the revision that a caller has seen is called afterwards. */
  async function bringTogether(path: string, seen: number): Promise<number> {
    if (left.length === 0) return seen;
    const { list, rev = 0 } = await readAnnotations(path);
    const reply = (await inUse.writeAnnotations(path, list, rev)) || { ok: false };
    // Another program was faster.
    if ('conflict' in reply) return bringTogether(path, seen);
    // The caller's own change meets the same refusal.
    if (!('rev' in reply)) return seen;
    for (const other of left) {
      const { rev: last } = await other.store.readAnnotations(other.path);
      await other.store.writeAnnotations(other.path, [], last);
    }
    left = [];
    return seen === rev ? reply.rev : seen;
  }

  return {
    readAnnotations,
    writeAnnotations: async (path, list, seen = 0) =>
      inUse.writeAnnotations(path, list, await bringTogether(path, seen)),
    mergeAnnotations: async (path, remote, seen, local) =>
      inUse.mergeAnnotations(path, remote, await bringTogether(path, seen), local),
    addAnnotation: async (path, annotation, seen = 0, operationId) =>
      inUse.addAnnotation(path, annotation, await bringTogether(path, seen), operationId),
    updateAnnotation: async (path, id, patch, seen = 0, operationId) =>
      inUse.updateAnnotation(path, id, patch, await bringTogether(path, seen), operationId),
    deleteAnnotation: async (path, id, seen = 0, operationId) =>
      inUse.deleteAnnotation(path, id, await bringTogether(path, seen), operationId),
  };
}
