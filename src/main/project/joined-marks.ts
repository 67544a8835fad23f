/**
 * The marks of one file that lie in several folders' stores, because it was opened from here and from there. They show as
 * one list. The next change brings them into the store in use and leaves an empty list in the others. Of one that can't be
 * emptied, the store in use remembers what it has taken over.
 */

import type { AnnotationsReply } from '../../bridge/families/project.ts';
import { type Annotation, annotationKey } from '../../core/project/annotations.ts';
import { MergedList } from '../../core/project/import-rules.ts';
import { turns } from '../stored/slices.ts';
import type { AnnotationOperations } from './annotations.ts';

export type FileMarks = Omit<AnnotationOperations, 'noteTakenOver' | 'readAllAnnotationsWithState'>;

/** The file's marks in another store, and the path by which this one knows the file. */
export interface OtherMarks {
  readonly store: FileMarks;
  readonly path: string;
}

/** Far more than a person makes in a book. */
const MOST_MARKS = 20_000;

/** No list has this revision: a change that is based on it is refused, and its caller told what the list is now. */
const UNSEEN = -1;

/** Tells the states of the others' marks apart. */
const stateOf = (joined: ReadonlyMap<OtherMarks, AnnotationsReply>) =>
  [...joined.values()].map(({ rev }) => rev).join();

/** `now` names the copies of marks that differ: they keep their names until they are written. */
export function joinedMarks(
  inUse: FileMarks & Pick<AnnotationOperations, 'noteTakenOver'>,
  others: readonly OtherMarks[],
  now: number,
): FileMarks {
  let left = others;
  /** How many have too many marks. These stay as they are, and are neither read again nor emptied. */
  let leftOut = 0;
  /**
   * The states of the others' marks that callers were told of. A revision counts only what is written to the store in use:
   * once there are two of them, it no longer says what a caller has seen.
   */
  const told = new Set<string>();

  /** `joined`: the others whose marks are in the list. */
  async function join(path: string) {
    const own = await inUse.readAnnotations(path);
    const takenOver = new Set(own.takenOver);
    const merged = new MergedList(now);
    const joined = new Map<OtherMarks, AnnotationsReply>();
    const giveWay = turns();
    for (const record of own.list) {
      merged.keep(record);
      await giveWay();
    }
    for (const other of left) {
      const found = await other.store.readAnnotations(other.path);
      const added: Annotation[] = [];
      for (const record of found.list) {
        const isKnown = merged.has(record) || (takenOver.size > 0 && takenOver.has(annotationKey(record)));
        if (!isKnown) added.push(record);
        await giveWay();
      }
      if (added.length > 0 && merged.list.length + added.length > MOST_MARKS) {
        leftOut += 1;
        continue;
      }
      for (const record of added) {
        merged.bring(record);
        await giveWay();
      }
      joined.set(other, found);
    }
    left = [...joined.keys()];
    const { list } = merged;
    const state = own.state === 'empty' && list.length > 0 ? ('ok' as const) : own.state;
    return { joined, reply: { ...own, list, state, ...(leftOut > 0 && { leftOut }) } };
  }

  /** Answers what the revision that a caller has seen is called afterwards. */
  async function bringTogether(path: string, seen: number): Promise<number> {
    if (left.length === 0) return seen;
    const { joined, reply: read } = await join(path);
    const { list, rev = 0 } = read;
    const reply = (await inUse.writeAnnotations(path, list, rev)) || { ok: false };
    // Another program was faster.
    if ('conflict' in reply) return bringTogether(path, seen);
    // The caller's own change meets the same refusal.
    if (!('rev' in reply)) return seen;
    for (const [other, { list: taken, rev: last }] of joined) {
      if (taken.length === 0) continue;
      const emptied = (await other.store.writeAnnotations(other.path, [], last)) || { ok: false };
      if (!emptied.ok) await inUse.noteTakenOver(path, taken.map(annotationKey));
    }
    left = [];
    const isSeen = seen === rev && told.size === 1 && told.has(stateOf(joined));
    return isSeen ? reply.rev : UNSEEN;
  }

  return {
    async readAnnotations(path) {
      const { joined, reply } = await join(path);
      told.add(stateOf(joined));
      return reply;
    },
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
