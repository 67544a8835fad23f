/*
 * Checks how the text of an annotation file is read and written, and what each request makes of a
 * file in a given state. Nothing touches a disk: a request gets a parsed file and returns a
 * decision, and `fileAfter` turns that decision into the file for the next request. Revisions tie
 * the steps together, since a request has to name the current one unless the log already answers
 * it.
 */
import { describe, expect, it } from 'vitest';
import {
  type AnnotationEdit,
  type Decision,
  editList,
  MAX_RECENT_OPS,
  mergeLists,
  replaceList,
} from './annotation-writes.ts';
import {
  type Annotation,
  type ParsedAnnotations,
  parseAnnotations,
  serializeAnnotations,
} from './annotations.ts';

const note = (id: string, text = ''): Annotation => ({ id, note: text });

describe('the annotation file', () => {
  // Every row is read on behalf of b.epub. A foreign `__rel` makes a collision, but version 2 is
  // reported first, as unsupported. The last row holds objects that can't be turned into a string
  // or a number; they must give a state too, not an exception.
  it.each([
    ['[]', 'empty', 0],
    ['[{"id":"a"}]', 'legacy', 0],
    ['null', 'corrupted', 0],
    ['"text"', 'corrupted', 0],
    ['\ufeff{}', 'corrupted', 0],
    ['{}', 'empty', 0],
    ['{"__rel":"b.epub","__rev":"3","annotations":[{"id":"a"}]}', 'ok', 3],
    ['{"__rel":"c.epub","__rev":3,"annotations":[{"id":"a"}]}', 'collision', 3],
    ['{"__rel":"c.epub","version":2,"__rev":3}', 'unsupported', 3],
    ['{"__rel":{"toString":0},"__rev":{"toString":0}}', 'collision', 0],
  ])('%s reads as %s', (text, state, rev) =>
    expect(parseAnnotations(text, 'b.epub')).toMatchObject({ state, rev }),
  );

  it('writes a revision of at least 1 and no empty log', () => {
    expect(serializeAnnotations('b.epub', [], 0)).toBe(
      '{\n  "__rel": "b.epub",\n  "version": 1,\n  "__rev": 1,\n  "annotations": []\n}\n',
    );
  });
});

const NONE: ParsedAnnotations = { rel: null, list: [], state: 'none', rev: 0, recentOps: [], takenOver: [] };
/**
 * Stands at revision 3, so a request passes with `baseRev` 3 and its write carries revision 4.
 */
const stored = (...list: Annotation[]): ParsedAnnotations => ({ ...NONE, state: 'ok', rev: 3, list });

/** The file after a decision, as the next request finds it. */
function fileAfter({ write }: Decision<unknown>): ParsedAnnotations {
  // Only for decisions that write: without `write` the result would be an empty file at revision
  // 0. The log comes along, which repeated requests depend on.
  return { ...NONE, state: 'ok', ...write! };
}

/**
 * Identity, time and fresh id are fixed, so the same request gives the same digest and an added
 * record is called "fresh".
 */
function edit(current: ParsedAnnotations, request: AnnotationEdit, baseRev: number, operationId?: string) {
  return editList(current, { identity: 'b', edit: request, baseRev, operationId, now: 5, freshId: 'fresh' });
}

describe('changes of a list', () => {
  it('replaces it only over the revision that the caller knows', () => {
    // An empty list for a file that doesn't exist yet creates none, and the revision stays 0.
    expect(replaceList(NONE, [], 0)).toEqual({ reply: { ok: true, rev: 0 } });
    expect(replaceList(stored(note('a')), [], 3).write).toMatchObject({ list: [], rev: 4 });
    expect(replaceList(stored(note('a')), [], 0)).toEqual({
      reply: { ok: false, conflict: true, currentRev: 3, currentList: [note('a')] },
    });
  });

  it.each(['corrupted', 'collision'] as const)('never touches a file in state %s', (state) => {
    const current = { ...stored(note('x')), state };
    // All three name the current revision, so the refusal can come only from the state.
    for (const decision of [
      replaceList(current, [], 3),
      mergeLists(current, [], 3, [], 0),
      edit(current, { type: 'delete', id: 'x' }, 3),
    ]) {
      expect(decision.write).toBeUndefined();
      expect(decision.reply).toMatchObject({ ok: false, error: `source-${state}` });
    }
  });

  it('adds, updates and deletes single records', () => {
    const added = edit(NONE, { type: 'add', annotation: { note: 'n' } }, 0);
    expect(added.reply).toEqual({ ok: true, rev: 1, id: 'fresh' });
    const current = stored(note('a', 'old'), note('b'));
    // The id in the patch loses: a record keeps its own, whatever the patch says.
    const updated = edit(current, { type: 'update', id: 'a', patch: { note: 'new', id: 'z' } }, 3);
    expect(updated.write?.list).toEqual([note('a', 'new'), note('b')]);
    expect(edit(current, { type: 'update', id: 'q', patch: {} }, 3)).toEqual({
      reply: { ok: false, error: 'not-found', currentRev: 3 },
    });
    expect(edit(current, { type: 'delete', id: 'a' }, 3).write?.list).toEqual([note('b')]);
    // Deleting a record that isn't there still writes the same list under a new revision.
    expect(edit(current, { type: 'delete', id: 'q' }, 3).write).toMatchObject({ rev: 4, list: current.list });
  });

  it('answers a repeated request from the log, whatever happened since', () => {
    const add: AnnotationEdit = { type: 'add', annotation: { note: 'n' } };
    const first = edit(NONE, add, 0, 'op1');
    const later = fileAfter(edit(fileAfter(first), { type: 'delete', id: 'fresh' }, 1, 'op2'));
    // The file is at revision 2 by now, so `baseRev` 0 would be a conflict if the log weren't
    // asked first.
    expect(edit(later, add, 0, 'op1')).toEqual({ reply: first.reply });
    expect(edit(later, { type: 'add', annotation: { note: 'other' } }, 2, 'op1').reply).toMatchObject({
      error: 'idempotency-conflict',
    });
  });

  it('forgets the oldest operation of a full log', () => {
    let current = NONE;
    // Runs 501 times, from op0 to op500, so exactly one entry has to go. Each deletion finds
    // nothing but is logged all the same.
    for (let i = 0; i <= MAX_RECENT_OPS; i++) {
      current = fileAfter(edit(current, { type: 'delete', id: 'x' }, current.rev, `op${i}`));
    }
    expect(current.recentOps).toHaveLength(MAX_RECENT_OPS);
    expect(current.recentOps[0]?.opId).toBe('op1');
  });

  it('merges both sides and keeps both records of a conflict', () => {
    const remote = [note('a', 'theirs'), note('b')];
    const { reply, write } = mergeLists(
      stored(...remote),
      remote,
      3,
      [note('a', 'mine'), note('b'), note('c')],
      36,
    );
    // The time 36 is "10" in base 36, which ends the id of the copy. The equal record b is kept
    // once, and additions follow the remote list in local order.
    const copy = { id: 'a_local_conflict_10', note: 'mine', _conflictOf: 'a' };
    expect(write?.list).toEqual([...remote, copy, note('c')]);
    expect(reply).toMatchObject({
      rev: 4,
      conflicts: [{ originalId: 'a', local: note('a', 'mine'), remote: note('a', 'theirs') }],
    });
  });
});
