/** What the page and the main process tell each other about editing a text in place. */

import type { FileStamp } from '../../core/app/file-version.ts';
import { method, one, payload, reply } from '../contract.ts';

/** A line edit at the base line it had when editing began. */
export interface LineOp {
  readonly type: 'replace' | 'insert' | 'delete';
  readonly line: number;
  readonly [field: string]: unknown;
}

export type EditLoadOptions = number | EditWindowRequest | null;

export interface EditWindowRequest {
  readonly startLine?: number;
  readonly maxLines?: number;
  readonly endLine?: number;
}

/** Replies whose fields belong to editing: completed with it. */
export interface EditWindowReply {
  readonly ok: boolean;
  readonly code?: string;
  readonly error?: string;
  readonly [field: string]: unknown;
}

export interface InPlaceSaveResult {
  readonly ok: boolean;
  readonly path?: string;
  readonly code?: string;
  readonly error?: string;
  readonly stamp?: FileStamp;
  readonly [field: string]: unknown;
}

export interface SaveProgressEvent {
  readonly path: string;
  readonly stage: 'writing' | 'replacing' | 'rebuilding' | 'shifting';
  readonly bytes?: number;
  readonly total?: number;
  readonly ratio?: number;
}

/** A number is a start line, a record names its own fields, null asks for the file alone. */
function editRequest(path: string, opts: EditLoadOptions = 0): { path: string } & EditWindowRequest {
  return typeof opts === 'number' ? { path, startLine: opts } : { path, ...opts };
}

export const editMethods = {
  editLoad: method(
    'book:edit-load',
    (path: string, opts?: EditLoadOptions) => one(editRequest(path, opts)),
    reply<EditWindowReply>,
  ),
  saveInPlace: method(
    'book:save-in-place',
    (path: string, ops: readonly LineOp[], expectStamp: FileStamp | null, baseLineCount: number) =>
      one({ path, ops, expectStamp, baseLineCount }),
    reply<InPlaceSaveResult>,
  ),
  cancelSave: method(
    'book:save-cancel',
    (path: string) => one({ path }),
    reply<{ ok: boolean; error?: string }>,
  ),
} as const;

export const editPushes = {
  'book:save-progress': payload<SaveProgressEvent>,
  'book:content-replaced': payload<InPlaceSaveResult>,
} as const;
