/**
 * The annotation file of one document: its list, the identity and revision that guard it, and the log of recent
 * operations that answers a repeated request. Records are kept exactly as they were given.
 */

import { payloadDigest } from './digest.ts';
import { fileText, isRecord, parseJson, type ReadState, scalarOf, versionOf } from './stored-json.ts';

const ANNOTATION_FILE_VERSION = 1;

/** The store reads only the id; everything else belongs to the book reader. */
export interface Annotation {
  readonly id: string;
  readonly [field: string]: unknown;
}

/** An operation whose reply may have been lost: the same request again gets the same reply. */
export interface LoggedOperation {
  readonly opId: string;
  readonly type: 'add' | 'update' | 'delete';
  /** The document's identity. */
  readonly target: string;
  readonly id?: string;
  readonly payloadDigest: string;
  readonly result: unknown;
  /** Milliseconds since the epoch. */
  readonly ts: number;
}

/** Look at `state` first: in a collision the list belongs to another document. */
export interface ParsedAnnotations {
  readonly rel: string | null;
  readonly list: readonly Annotation[];
  readonly state: ReadState;
  /** 0 for a file that was never written in the present form. */
  readonly rev: number;
  /** Oldest first. */
  readonly recentOps: readonly LoggedOperation[];
  /** By `annotationKey`: they came from another store, which has them still, and may have been deleted here since. */
  readonly takenOver: readonly string[];
}

/** A text that only equal records share. */
export function annotationKey(record: Annotation): string {
  return `${record?.id} ${payloadDigest(record)}`;
}

export function serializeAnnotations(
  identity: string,
  list: readonly Annotation[],
  rev = 1,
  recentOps: readonly LoggedOperation[] = [],
  takenOver: readonly string[] = [],
): string {
  return fileText({
    __rel: identity,
    version: ANNOTATION_FILE_VERSION,
    __rev: Number(rev) || 1,
    annotations: list,
    ...(recentOps.length > 0 && { __recentOps: recentOps }),
    ...(takenOver.length > 0 && { __takenOver: takenOver }),
  });
}

/** With an expected identity, a file that names another document is a collision. */
export function parseAnnotations(text: string, expected: string | null): ParsedAnnotations {
  const parsed = parseJson(text);
  const root = parsed.ok ? parsed.value : null;
  const bare = { rel: null, rev: 0, recentOps: [], takenOver: [] };
  if (Array.isArray(root)) return { ...bare, list: root, state: root.length > 0 ? 'legacy' : 'empty' };
  if (!isRecord(root)) return { ...bare, list: [], state: 'corrupted' };

  const rel = root.__rel == null ? null : String(scalarOf(root.__rel));
  const list: readonly Annotation[] = Array.isArray(root.annotations) ? root.annotations : [];
  let state: ReadState = list.length > 0 ? 'ok' : 'empty';
  if (versionOf(root) > ANNOTATION_FILE_VERSION) state = 'unsupported';
  else if (expected && rel && rel !== expected) state = 'collision';
  return {
    rel,
    list,
    state,
    rev: Number(scalarOf(root.__rev)) || 0,
    recentOps: Array.isArray(root.__recentOps) ? root.__recentOps : [],
    takenOver: Array.isArray(root.__takenOver) ? root.__takenOver : [],
  };
}
