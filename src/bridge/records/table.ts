/** What the page and the main process tell each other about tables. */

import type { Failure, FileStamp } from './files.ts';

export type SortDirection = 'asc' | 'desc' | 'none';

export interface TableViewReply {
  readonly active: boolean;
  readonly sorted?: boolean;
  readonly filtered?: boolean;
  readonly matched?: number;
  readonly total?: number;
  readonly error?: string;
}

export interface ColumnFacet {
  readonly values?: readonly { readonly value: string; readonly count: number }[];
  readonly error?: string;
}

/** A whole new line by its original line number. */
export interface CellEdit {
  readonly row: number;
  readonly line: string;
}

export type CellSaveReply =
  | { readonly ok: true; readonly touched: number; readonly stamp: FileStamp; readonly lineCount: number }
  | ({ readonly ok: false } & Failure);

export interface GroupMember {
  readonly file: string;
  readonly column: string;
}

/** Replies whose fields belong to the table inference: completed with it. */
export interface TableReply {
  readonly error?: string;
  readonly [field: string]: unknown;
}
