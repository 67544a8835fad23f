/** What the page and the main process tell each other about a comparison, named by its ordered pair of paths. */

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
