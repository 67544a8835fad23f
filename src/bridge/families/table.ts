/** What the page and the main process tell each other about tables. */

import type { FileStamp } from '../../core/app/file-version.ts';
import { method, one, reply } from '../contract.ts';
import type { Failure } from './replies.ts';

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

export const table = {
  describe: method('table:describe', (path: string) => one({ path }), reply<TableReply>),
  sort: method(
    'table:sort',
    (path: string, col: number, dir: SortDirection, delim: string, headerDepth: number) =>
      one({ path, col, dir, delim, headerDepth }),
    reply<TableViewReply>,
  ),
  facet: method(
    'table:facet',
    (path: string, col: number, delim: string, headerDepth: number) => one({ path, col, delim, headerDepth }),
    reply<ColumnFacet>,
  ),
  filterColumn: method(
    'table:filter-column',
    (
      path: string,
      col: number,
      keep: readonly string[] | null,
      keepEmpty: boolean,
      delim: string,
      headerDepth: number,
    ) => one({ path, col, keep, keepEmpty, delim, headerDepth }),
    reply<TableViewReply>,
  ),
  resetView: method('table:reset-view', (path: string) => one({ path }), reply<TableViewReply>),
  saveCells: method(
    'table:save-cells',
    (path: string, edits: readonly CellEdit[], expect: FileStamp | null) => one({ path, edits, expect }),
    reply<CellSaveReply>,
  ),
  fileStamp: method('table:file-stamp', (path: string) => one({ path }), reply<FileStamp | Failure | null>),
  scan: method('table:scan', (path: string) => one({ path }), reply<TableReply>),
  suggest: method('table:suggest', (path: string) => one({ path }), reply<TableReply>),
  confirmSpec: method(
    'table:confirm-spec',
    (path: string, column: string, spec: unknown) => one({ path, column, spec }),
    reply<TableReply>,
  ),
  setFileSetting: method(
    'table:set-file-setting',
    (path: string, patch: unknown) => one({ path, patch }),
    reply<TableReply>,
  ),
  candidates: method(
    'table:candidates',
    (path: string, column: string) => one({ path, column }),
    reply<TableReply>,
  ),
  negate: method('table:negate', (path: string, column: string) => one({ path, column }), reply<TableReply>),
  ambiguousGroups: method('table:ambiguous-groups', (path: string) => one({ path }), reply<TableReply>),
  confirmGroup: method(
    'table:confirm-group',
    (path: string, members: readonly GroupMember[], spec: unknown) => one({ path, members, spec }),
    reply<TableReply>,
  ),
  saveReport: method('table:save-report', (path: string) => one({ path }), reply<TableReply>),
} as const;
