/**
 * The marks of one file that lie in several folders' stores, because it was opened from here and from there. They show as
 * one list. The next change brings them into the store in use and leaves an empty list in the others. Of one that can't be
 * emptied, the store in use remembers what it has taken over.
 */

import { type Annotation, annotationKey } from '../../core/project/annotations.ts';
import { importList } from '../../core/project/import.ts';
import type { AnnotationOperations } from './annotations.ts';

export type FileMarks = Omit<AnnotationOperations, 'noteTakenOver' | 'readAllAnnotationsWithState'>;

/** The file's marks in another store, and the path by which this one knows the file. */
export interface OtherMarks {
  readonly store: FileMarks;
  readonly path: string;
}

interface ReadMarks extends OtherMarks {
  readonly list: readonly Annotation[];
  readonly rev: number | undefined;
}

/** `now` names the copies of marks that differ: they keep their names until they are written. */
export function joinedMarks(
  inUse: FileMarks & Pick<AnnotationOperations, 'noteTakenOver'>,
  others: readonly OtherMarks[],
  now: number,
): FileMarks {
  let left = others;

  const readOthers = () =>
    Promise.all(
      left.map(async (other): Promise<ReadMarks> => {
        const { list, rev } = await other.store.readAnnotations(other.path);
        return { ...other, list, rev };
      }),
    );

  async function readAnnotations(path: string, further?: readonly ReadMarks[]) {
    const own = await inUse.readAnnotations(path);
    const takenOver = new Set(own.takenOver);
    const added = (further ?? (await readOthers()))
      .flatMap((other) => other.list)
      .filter((record) => takenOver.size === 0 || !takenOver.has(annotationKey(record)));
    const list = importList(own.list, added, now).merged;
    return { ...own, list, state: own.state === 'empty' && list.length > 0 ? ('ok' as const) : own.state };
  }

  /** Answers what the revision that a caller has seen is called afterwards. */
  async function bringTogether(path: string, seen: number): Promise<number> {
    if (left.length === 0) return seen;
    const further = await readOthers();
    const { list, rev = 0 } = await readAnnotations(path, further);
    const reply = (await inUse.writeAnnotations(path, list, rev)) || { ok: false };
    // Another program was faster.
    if ('conflict' in reply) return bringTogether(path, seen);
    // The caller's own change meets the same refusal.
    if (!('rev' in reply)) return seen;
    for (const { store, path: otherPath, list: taken, rev: last } of further) {
      if (taken.length === 0) continue;
      const emptied = (await store.writeAnnotations(otherPath, [], last)) || { ok: false };
      if (!emptied.ok) await inUse.noteTakenOver(path, taken.map(annotationKey));
    }
    left = [];
    return seen === rev ? reply.rev : seen;
  }

  return {
    readAnnotations: (path) => readAnnotations(path),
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
