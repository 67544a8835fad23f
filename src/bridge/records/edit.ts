/** What the page and the main process tell each other about editing a text in place. */

import type { FileStamp } from './files.ts';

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
