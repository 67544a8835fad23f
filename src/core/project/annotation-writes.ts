/**
 * What a request to change a document's annotations leads to, decided from the file as it stands: a refusal that
 * writes nothing, or a new list with the reply. The caller reads, asks here and writes in one queued step.
 */

import type { Annotation, LoggedOperation, ParsedAnnotations } from './annotations.ts';
import { payloadDigest } from './digest.ts';

/** Entries of the operation log that a file keeps. */
export const MAX_RECENT_OPS = 500;

export interface AnnotationConflict {
  readonly ok: false;
  readonly conflict: true;
  readonly currentRev: number;
  readonly currentList: readonly Annotation[];
}

export interface AnnotationRefusal {
  readonly ok: false;
  readonly conflict?: undefined;
  readonly error: string;
  readonly detail?: string;
  readonly currentRev?: number;
  readonly currentList?: readonly Annotation[];
}

export type AnnotationWritten<Extra = unknown> = { readonly ok: true; readonly rev: number } & Extra;
export type AnnotationReply<Extra = unknown> =
  AnnotationWritten<Extra> | AnnotationConflict | AnnotationRefusal;

/** Both records under one id that a merge found different; the merged list keeps both. */
export interface MergeConflict {
  readonly originalId: string;
  readonly local: Annotation;
  readonly remote: Annotation;
}

export interface MergeResult {
  readonly conflicts: readonly MergeConflict[];
  readonly merged: readonly Annotation[];
}

export type AnnotationEdit =
  | { readonly type: 'add'; readonly annotation: Omit<Annotation, 'id'> & { readonly id?: string } }
  | { readonly type: 'update'; readonly id: string; readonly patch: Readonly<Record<string, unknown>> }
  | { readonly type: 'delete'; readonly id: string };

/** `write` is absent when the file stays as it is. */
export interface Decision<Reply> {
  readonly reply: Reply;
  readonly write?: {
    readonly list: readonly Annotation[];
    readonly rev: number;
    readonly recentOps: readonly LoggedOperation[];
  };
}

export interface EditRequest {
  readonly identity: string;
  readonly edit: AnnotationEdit;
  readonly baseRev: number;
  /** The same id with the same request is answered from the log, whatever happened to the file since. */
  readonly operationId?: string | null;
  /** Milliseconds since the epoch. */
  readonly now: number;
  /** The id of an added record that brings none. */
  readonly freshId: string;
}

export const OUT_OF_PROJECT = { ok: false, error: 'out-of-project' } as const;

export function replaceList(
  current: ParsedAnnotations,
  list: readonly Annotation[],
  baseRev: number,
): Decision<AnnotationReply> {
  const refusal = damaged(current) ?? stale(current, baseRev);
  if (refusal) return { reply: refusal };
  if (current.state === 'none' && list.length === 0) return { reply: { ok: true, rev: 0 } };
  return written(current, list, {});
}

/** The union of both lists: a record that one side removed and the other kept is kept. */
export function mergeLists(
  current: ParsedAnnotations,
  remote: readonly Annotation[],
  remoteRev: number,
  local: readonly Annotation[],
  now: number,
): Decision<AnnotationReply<MergeResult>> {
  const unreadable = damaged(current);
  if (unreadable) return { reply: { ok: false, error: unreadable.error } };
  const conflict = stale(current, remoteRev);
  if (conflict) return { reply: conflict };

  const merged = [...remote];
  const known = new Map(remote.filter((record) => record?.id).map((record) => [record.id, record]));
  const conflicts: MergeConflict[] = [];
  for (const record of local) {
    const twin = record?.id ? known.get(record.id) : undefined;
    if (!twin) {
      merged.push(record);
      if (record?.id) known.set(record.id, record);
    } else if (JSON.stringify(twin) !== JSON.stringify(record)) {
      const id = `${record.id}_local_conflict_${now.toString(36)}`;
      merged.push({ ...record, id, _conflictOf: record.id });
      conflicts.push({ originalId: record.id, local: record, remote: twin });
    }
  }
  return written(current, merged, { conflicts, merged });
}

export function editList(
  current: ParsedAnnotations,
  request: EditRequest,
): Decision<AnnotationReply<{ readonly id?: string }>> {
  const unreadable = damaged(current);
  if (unreadable) return { reply: unreadable };

  const { edit, identity, operationId } = request;
  const digest = payloadDigest({ ...edit, target: identity });
  const logged = operationId ? current.recentOps.find((entry) => entry?.opId === operationId) : undefined;
  if (logged) {
    const repeated = logged.payloadDigest === digest;
    return { reply: repeated ? (logged.result as AnnotationReply) : REUSED_OPERATION };
  }

  const conflict = stale(current, request.baseRev);
  if (conflict) return { reply: conflict };
  const edited = applyEdit(current.list, edit, request.freshId);
  if (!edited) return { reply: { ok: false, error: 'not-found', currentRev: current.rev } };

  const decision = written(current, edited.list, edited.added ? { id: edited.added } : {});
  if (!operationId || !decision.write) return decision;
  const entry: LoggedOperation = {
    opId: operationId,
    type: edit.type,
    target: identity,
    ...(edit.type !== 'add' && { id: edit.id }),
    payloadDigest: digest,
    result: decision.reply,
    ts: request.now,
  };
  const recentOps = [...current.recentOps, entry].slice(-MAX_RECENT_OPS);
  return { ...decision, write: { ...decision.write, recentOps } };
}

const REUSED_OPERATION: AnnotationRefusal = {
  ok: false,
  error: 'idempotency-conflict',
  detail: 'same opId different payload',
};

/** Null when the record to update doesn't exist; deleting one that doesn't exist is no failure. */
function applyEdit(
  list: readonly Annotation[],
  edit: AnnotationEdit,
  freshId: string,
): { list: readonly Annotation[]; added?: string } | null {
  if (edit.type === 'add') {
    const record = { ...edit.annotation, id: edit.annotation.id || freshId };
    return { list: [...list, record], added: record.id };
  }
  if (edit.type === 'delete') return { list: list.filter((record) => record?.id !== edit.id) };
  const at = list.findIndex((record) => record?.id === edit.id);
  return at < 0 ? null : { list: list.with(at, { ...list[at], ...edit.patch, id: edit.id }) };
}

function written<Extra>(
  current: ParsedAnnotations,
  list: readonly Annotation[],
  extra: Extra,
): Decision<AnnotationWritten<Extra>> {
  const rev = current.rev + 1;
  return { reply: { ok: true, rev, ...extra }, write: { list, rev, recentOps: current.recentOps } };
}

/** A damaged file, or one that belongs to another document, is left for a person to mend. */
function damaged({ state, rev, list }: ParsedAnnotations): AnnotationRefusal | null {
  if (state !== 'corrupted' && state !== 'collision') return null;
  return { ok: false, error: `source-${state}`, currentRev: rev, currentList: list };
}

function stale({ rev, list }: ParsedAnnotations, baseRev: number): AnnotationConflict | null {
  return baseRev === rev ? null : { ok: false, conflict: true, currentRev: rev, currentList: list };
}
