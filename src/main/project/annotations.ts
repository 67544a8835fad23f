/**
 * The annotation files of a workspace, one for each annotated document. Every change reads the file, decides and
 * writes inside one queued step, and counts the file's revision up by one.
 */

import { join } from 'node:path';
import type { AnnotationsReply, AnnotationWriteReply } from '../../bridge/families/project.ts';
import {
  type AnnotationEdit,
  type Decision,
  editList,
  type MergeResult,
  mergeLists,
  OUT_OF_PROJECT,
  replaceList,
} from '../../core/project/annotation-writes.ts';
import {
  type Annotation,
  type ParsedAnnotations,
  parseAnnotations,
  serializeAnnotations,
} from '../../core/project/annotations.ts';
import { annotationFileName } from '../../core/project/file-keys.ts';
import { ANNOTATIONS_DIR, STORED_MAX_BYTES } from '../../core/project/stored-files.ts';
import type { ReadState } from '../../core/project/stored-json.ts';
import { otherRequests, turns } from '../stored/slices.ts';
import type { StoredFile } from '../stored/stored-folder.ts';
import type { StoreFrame } from './frame.ts';

type Reply<Extra = unknown> = Promise<AnnotationWriteReply<Extra>>;

/**
 * One entry of a scan. The list is empty for a corrupted, unsupported or colliding file, and error
 * is set for a collision alone. Legacy and colliding files report revision 0.
 */
export interface ScannedAnnotations {
  readonly list: readonly Annotation[];
  readonly state: ReadState;
  readonly rev: number;
  readonly error?: string;
}

export interface AnnotationOperations {
  readAnnotations(path: string): Promise<AnnotationsReply>;
  writeAnnotations(path: string, list: readonly Annotation[], baseRev?: number): Reply;
  mergeAnnotations(
    path: string,
    remote: readonly Annotation[],
    remoteRev: number,
    local: readonly Annotation[],
  ): Reply<MergeResult>;
  addAnnotation(
    path: string,
    annotation: Omit<Annotation, 'id'> & { readonly id?: string },
    baseRev?: number,
    operationId?: string | null,
  ): Reply<{ readonly id: string }>;
  updateAnnotation(
    path: string,
    id: string,
    patch: Readonly<Record<string, unknown>>,
    baseRev?: number,
    operationId?: string | null,
  ): Reply;
  deleteAnnotation(path: string, id: string, baseRev?: number, operationId?: string | null): Reply;
  /** Notes which annotations of this list another store has still. The list stays, and so does its revision. */
  noteTakenOver(path: string, keys: readonly string[]): Promise<unknown>;
  /**
   * Every annotation file of the folder by its document's key. One that has no usable key stands under what is
   * wrong with it and its file name ("__legacy__…"), so that nothing is passed over in silence.
   */
  readAllAnnotationsWithState(): Promise<ReadonlyMap<string, ScannedAnnotations>>;
}

/**
 * Where a document's marks are stored, and the key they are parsed against on reading and
 * serialized under on writing. Both come from one placeOf call, so file name and content stay in
 * step.
 */
interface AnnotationPlace {
  readonly file: StoredFile;
  readonly identity: string;
}

/**
 * Spread by read and scan under a state of their own, so that callers get every field even where
 * there is no content. Revision 0 matches the default baseRev of the edits.
 */
const NO_FILE: ParsedAnnotations = {
  rel: null,
  list: [],
  state: 'none',
  rev: 0,
  recentOps: [],
  takenOver: [],
};

export function annotationOperations(frame: StoreFrame): AnnotationOperations {
  const fileOf = (name: string) =>
    frame.config.file(join(ANNOTATIONS_DIR, name), STORED_MAX_BYTES.annotations);

  // Null means that the frame has no key for the path: change answers that with OUT_OF_PROJECT,
  // readAnnotations with the state 'none'. Without a root the key itself is the file name; with
  // one, annotationFileName derives it.
  function placeOf(path: string): AnnotationPlace | null {
    const identity = frame.viewKeyFor(path);
    if (identity === null) return null;
    const name = frame.root === null ? `${identity}.json` : annotationFileName(identity);
    return { file: fileOf(name), identity };
  }

  /** Its state alone where nothing can be read. */
  async function parsed({ file, identity }: AnnotationPlace): Promise<ParsedAnnotations | ReadState> {
    // A stranger's file may hold tens of thousands of marks: other requests run between one step and the next.
    const giveWay = turns();
    const text = await file.readText();
    await giveWay();
    // A missing file is an ordinary empty start. A failed read must not look like one, so it
    // counts as corrupted.
    if (!text.found) return text.failure === null ? 'none' : 'corrupted';
    const annotations = parseAnnotations(text.content, identity);
    await giveWay();
    return annotations;
  }

  // Gives a bare state the shape of a parsed file, so that the decide functions need no case for
  // it and see an empty list at revision 0.
  async function read(place: AnnotationPlace): Promise<ParsedAnnotations> {
    const found = await parsed(place);
    return typeof found === 'string' ? { ...NO_FILE, state: found } : found;
  }

  // The way every write in here takes. The decide function gets the parsed file and returns a
  // reply with an optional write; keys in takenOver reach the file only together with such a
  // write.
  async function change<R>(
    path: string,
    decide: (current: ParsedAnnotations, identity: string) => Decision<R>,
    takenOver: readonly string[] = [],
  ): Promise<R | typeof OUT_OF_PROJECT | false> {
    const place = placeOf(path);
    if (!place) return OUT_OF_PROJECT;
    return frame.change('annotations', place.file, async () => {
      // Read inside the callback, not before it: a state taken earlier could lack what a change
      // ahead in the queue has written, and the decision would rest on an old revision.
      const current = await read(place);
      const { reply, write } = decide(current, place.identity);
      if (!write) return { reply };
      // A union with the stored keys first: ['a', 'b'] and ['b', 'c'] become ['a', 'b', 'c'].
      // Ordinary edits pass no keys and so carry the stored ones on.
      const taken = [...new Set([...current.takenOver, ...takenOver])];
      const content = serializeAnnotations(place.identity, write.list, write.rev, write.recentOps, taken);
      await otherRequests();
      return { reply, content, keepOld: current.state === 'unsupported' };
    });
  }

  // The time and the fresh id are fixed once, before the change waits for its turn. With now at
  // 1000 and a random number of 0.5 the id is a_rs_i00000: 1000 is 'rs' in base 36, and '0.i' is
  // cut to 'i' and padded to six characters.
  function edit(path: string, request: AnnotationEdit, baseRev: number, operationId?: string | null): Reply {
    const now = frame.now();
    const random = Math.random().toString(36).slice(2, 8).padEnd(6, '0');
    const freshId = `a_${now.toString(36)}_${random}`;
    return change(path, (current, identity) =>
      editList(current, { identity, edit: request, baseRev, operationId, now, freshId }),
    );
  }

  return {
    // Reads without going through change. A path that has no key looks the same as a document
    // without annotations.
    async readAnnotations(path) {
      const place = placeOf(path);
      const found = place ? await parsed(place) : 'none';
      return typeof found === 'string' ? { list: [], state: found } : found;
    },
    writeAnnotations: (path, list, baseRev = 0) =>
      change(path, (current) => replaceList(current, Array.isArray(list) ? list : [], baseRev)),
    mergeAnnotations: (path, remote, remoteRev, local) =>
      change(path, (current) => mergeLists(current, remote ?? [], remoteRev, local ?? [], frame.now())),
    addAnnotation: (path, annotation, baseRev = 0, operationId) =>
      edit(path, { type: 'add', annotation }, baseRev, operationId) as Reply<{ id: string }>,
    updateAnnotation: (path, id, patch, baseRev = 0, operationId) =>
      edit(path, { type: 'update', id, patch }, baseRev, operationId),
    deleteAnnotation: (path, id, baseRev = 0, operationId) =>
      edit(path, { type: 'delete', id }, baseRev, operationId),
    // The decision alters nothing, but it has to hand the current state back as a write: without
    // one, change would return before the keys are merged and serialized.
    noteTakenOver: (path, keys) => change(path, (current) => ({ reply: true, write: current }), keys),
    readAllAnnotationsWithState: () => scan(frame, fileOf),
  };
}

/**
 * Reads the files at once, then parses them in the order of the listing. The null identity lets
 * each file name its own document, because here the file is known and the key is not.
 */
async function scan(
  frame: StoreFrame,
  fileOf: (name: string) => StoredFile,
): Promise<ReadonlyMap<string, ScannedAnnotations>> {
  const found = new Map<string, ScannedAnnotations>();
  if (frame.root === null) return found;
  const names = await frame.config.list(ANNOTATIONS_DIR);
  const files = names.filter((name) => name.endsWith('.json'));
  const texts = await Promise.all(files.map((name) => fileOf(name).readText()));
  const ownerOf = new Map<string, string>();
  for (const [i, name] of files.entries()) {
    const file = texts[i]!;
    // A listed file that can't be read by now, even one that has gone since, is reported as
    // corrupted and not left out.
    const { rel, list, state, rev } = file.found
      ? parseAnnotations(file.content, null)
      : { ...NO_FILE, state: 'corrupted' as const };
    const owner = rel ? ownerOf.get(rel) : undefined;
    // Unusable content is sorted out before rel is looked at, so such a file never becomes the
    // owner of a key and can't push a readable one aside as a duplicate.
    if (state === 'corrupted' || state === 'unsupported') {
      found.set(`__${state}__${name}`, { list: [], state, rev });
    } else if (state === 'legacy' || !rel) {
      found.set(`__legacy__${name}`, { list, state: 'legacy', rev: 0 });
    } else if (owner !== undefined) {
      // The first file in the listing keeps the key. If x.json and y.json both name a.epub, then
      // a.epub maps to the list of x.json, while __duplicate__y.json has an empty list and an
      // error that names x.json.
      const error = `duplicate identity with ${owner}`;
      found.set(`__duplicate__${name}`, { list: [], state: 'collision', rev: 0, error });
    } else {
      ownerOf.set(rel, name);
      found.set(rel, { list, state, rev });
    }
  }
  return found;
}
