/** What the page and the main process tell each other about a comparison, named by its ordered pair of paths. */

import { method, one, payload, reply } from '../contract.ts';
export interface DiffPair {
  readonly pathA: string;
  readonly pathB: string;
}

export interface DiffOptions {
  readonly compare?: string;
  readonly keyColumnName?: string;
  readonly ignore?: unknown;
  readonly mode?: string;
}

export interface DiffSearchOptions {
  readonly query?: string;
  readonly caseSensitive?: boolean;
  readonly side?: string;
  readonly searchId?: string;
}

/** Replies whose fields belong to the comparison engine: completed with it. */
export interface DiffReply {
  readonly ok?: boolean;
  readonly error?: string;
  readonly [field: string]: unknown;
}

export interface DiffProgressEvent extends DiffPair {
  readonly phase: 'read-a' | 'read-b' | 'trim' | 'blocks' | 'align' | 'key-a' | 'key-b' | 'done';
  readonly done: number;
  readonly total: number;
  readonly ratio: number;
}

export interface DiffDoneEvent extends DiffPair {
  readonly summary: unknown;
}

export interface DiffErrorEvent extends DiffPair {
  readonly message: string;
  readonly cancelled: boolean;
}

interface DiffSearchState extends DiffPair {
  readonly searchId: string;
  readonly scanned: number;
  readonly total: number;
  readonly matched: number;
}

export interface DiffSearchBatchEvent extends DiffSearchState {
  readonly matches: readonly unknown[];
}

export interface DiffSearchDoneEvent extends DiffSearchState {
  readonly truncated?: boolean;
  readonly partial?: boolean;
  readonly limit?: number;
  readonly error?: string;
}

export const diff = {
  open: method(
    'diff:open',
    (pathA: string, pathB: string, opts: DiffOptions = {}) => one({ pathA, pathB, ...opts }),
    reply<DiffReply>,
  ),
  readRows: method(
    'diff:read-rows',
    (pathA: string, pathB: string, start: number, count: number) => one({ pathA, pathB, start, count }),
    reply<DiffReply>,
  ),
  summary: method('diff:summary', (pathA: string, pathB: string) => one({ pathA, pathB }), reply<DiffReply>),
  jsonFold: method(
    'diff:json-fold',
    (pathA: string, pathB: string, opts: { key?: string; side?: string } = {}) =>
      one({ pathA, pathB, ...opts }),
    reply<DiffReply>,
  ),
  statuses: method(
    'diff:statuses',
    (pathA: string, pathB: string) => one({ pathA, pathB }),
    reply<DiffReply>,
  ),
  hunks: method('diff:hunks', (pathA: string, pathB: string) => one({ pathA, pathB }), reply<DiffReply>),
  search: method(
    'diff:search',
    (pathA: string, pathB: string, opts: DiffSearchOptions = {}) => one({ pathA, pathB, ...opts }),
    reply<DiffReply>,
  ),
  searchCancel: method(
    'diff:search-cancel',
    (pathA: string, pathB: string) => one({ pathA, pathB }),
    reply<DiffReply>,
  ),
  reconfigure: method(
    'diff:reconfigure',
    (pathA: string, pathB: string, opts: DiffOptions = {}) => one({ pathA, pathB, ...opts }),
    reply<DiffReply>,
  ),
  cancel: method('diff:cancel', (pathA: string, pathB: string) => one({ pathA, pathB }), reply<DiffReply>),
  close: method('diff:close', (pathA: string, pathB: string) => one({ pathA, pathB }), reply<DiffReply>),
} as const;

export const diffPushes = {
  'diff:progress': payload<DiffProgressEvent>,
  'diff:done': payload<DiffDoneEvent>,
  'diff:error': payload<DiffErrorEvent>,
  'diff:search-batch': payload<DiffSearchBatchEvent>,
  'diff:search-done': payload<DiffSearchDoneEvent>,
} as const;
