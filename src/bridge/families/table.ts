/** What the page and the main process tell each other about tables. */

import type { FileStamp } from '../../core/app/file-version.ts';
import type { Rows, RowsName } from '../../core/app/reading.ts';
import type { EncodingId } from '../../core/text/encodings.ts';
import type { SpecCandidate, Verdict } from '../../table/cell-structures.ts';
import type { CandidateMenu, TableDescription } from '../../table/describe.ts';
import type { ColumnFacet } from '../../table/facet.ts';
import type { ColumnSpec } from '../../table/grammar.ts';
import type { LintIssue, LintReport, LintScope } from '../../table/health.ts';
import type { FileSettings } from '../../table/profile.ts';
import type { QuotedLines } from '../../table/quotes.ts';
import type { ReferenceEdge } from '../../table/references.ts';
import type { SortDirection } from '../../table/sort.ts';
import { method, one, reply } from '../contract.ts';
import { ask, type InForce } from './in-force.ts';
import type { LineCountReply } from './lines.ts';
import type { Failure } from './replies.ts';

/** An answer, or the sentence that tells why there is none. */
type Or<Reply> = (Reply & { readonly error?: undefined }) | Failure;

/** `stamp`: the state of the file that was described; null when it can't be told. */
export interface ShownTable extends TableDescription {
  /** Why no changed cell could be saved, as a sentence; null when it could. */
  readonly obstacle: string | null;
  readonly lineCount: number;
  readonly quotedLines: QuotedLines;
}

export type TableDescriptionReply = Or<
  ShownTable & {
    readonly stamp: FileStamp | null;
    /** Which reading of the open file was described; absent for one that isn't open. */
    readonly reading?: number | undefined;
  }
>;

// Folders

export interface ScanSuggestion {
  readonly show: boolean;
  readonly fileCount?: number;
  /** A sentence. */
  readonly reason: string;
}

export interface ReferenceFound
  extends Pick<ReferenceEdge, 'fromTable' | 'fromColumn' | 'toTable' | 'coverage' | 'verdict' | 'dangling'> {
  /** The file of `toTable`, in the same folder. */
  readonly toFile: string;
}

export interface TableScanResult extends Pick<LintReport, 'summary' | 'bySeverity' | 'byType'> {
  readonly dir: string;
  readonly tables: number;
  readonly columns: number;
  /** The references between the tables: those that are certain first, then the suspects. */
  readonly edges: readonly ReferenceFound[];
  readonly issues: readonly LintIssue[];
  readonly scope: LintScope;
  readonly skipped: readonly SkippedTable[];
  readonly errors: readonly { readonly file: string; readonly message: string }[];
}

export interface SkippedTable {
  readonly file: string;
  readonly reason: 'too-large-or-not-file' | 'over-budget';
}

export interface GroupMember {
  readonly file: string;
  readonly column: string;
}

/** Columns that are built alike, as far as can be told: one answer of a person settles them all. */
export interface AmbiguousGroup extends Pick<SpecCandidate, 'spec'> {
  readonly key: string;
  readonly specName: string;
  readonly verdict: Verdict;
  readonly count: number;
  readonly members: readonly GroupMember[];
  readonly samples: readonly string[];
}

export interface AmbiguousGroups {
  readonly dir: string;
  readonly totalColumns: number;
  readonly groups: readonly AmbiguousGroup[];
}

/** `path`: the profile that keeps the decision. */
export type DecisionReply<More extends object = object> = Or<
  { readonly ok: true; readonly path: string } & More
>;

// The view of a table. What asks about its rows takes the unsaved lines along, which count as a person sees them.

export interface TableViewReply extends InForce {
  readonly active: boolean;
  readonly sorted?: boolean;
  readonly filtered?: boolean;
  readonly matched?: number;
  readonly total?: number;
  readonly error?: string;
}

export type FacetReply = Or<ColumnFacet> | (Failure & { readonly values: readonly [] });

/** A whole new line by its original line number. */
export interface ChangedLine {
  readonly row: number;
  readonly line: string;
}

export interface CellEdit extends ChangedLine {
  /** The `lineHash` of the line as it was read. */
  readonly was?: number;
}

export type CellSaveReply =
  | (InForce & {
      readonly ok: true;
      readonly touched: number;
      readonly lost: 0;
      /** The state of the file that was written. */
      readonly stamp: FileStamp;
      readonly lineCount: LineCountReply;
      readonly error?: undefined;
    })
  | ({
      readonly ok: false;
      readonly lost?: number;
      readonly samples?: readonly string[];
      /** The file has other lines now, perhaps fewer: what was changed may show in no row any more. */
      readonly hasOtherLines?: boolean;
    } & Failure);

export const table = {
  describe: method('table:describe', (path: string) => one({ path }), reply<TableDescriptionReply>),
  sort: method(
    'table:sort',
    (
      path: string,
      col: number,
      dir: SortDirection,
      delim: string,
      headerDepth: number,
      shown?: RowsName,
      changed?: readonly ChangedLine[],
    ) => ask({ path, col, dir, delim, headerDepth, changed }, shown),
    reply<TableViewReply>,
  ),
  facet: method(
    'table:facet',
    (
      path: string,
      col: number,
      delim: string,
      headerDepth: number,
      shown?: RowsName,
      changed?: readonly ChangedLine[],
    ) => ask({ path, col, delim, headerDepth, changed }, shown),
    reply<FacetReply>,
  ),
  filterColumn: method(
    'table:filter-column',
    (
      path: string,
      col: number,
      keep: readonly string[] | null,
      delim: string,
      headerDepth: number,
      shown?: RowsName,
      changed?: readonly ChangedLine[],
    ) => ask({ path, col, keep, delim, headerDepth, changed }, shown),
    reply<TableViewReply>,
  ),
  /** Sort and filters at once, whatever was in force: the rows that a window had before its lines became others. */
  order: method(
    'table:order',
    (
      path: string,
      { sort, filters }: Pick<Rows, 'sort' | 'filters'>,
      delim: string,
      headerDepth: number,
      shown?: RowsName,
      changed?: readonly ChangedLine[],
    ) => ask({ path, sort, filters, delim, headerDepth, changed }, shown),
    reply<TableViewReply>,
  ),
  resetView: method('table:reset-view', (path: string) => one({ path }), reply<TableViewReply>),
  saveCells: method(
    'table:save-cells',
    (path: string, edits: readonly CellEdit[], expect: FileStamp | null, encoding?: EncodingId) =>
      one({ path, edits, expect, encoding }),
    reply<CellSaveReply>,
  ),
  fileStamp: method('table:file-stamp', (path: string) => one({ path }), reply<FileStamp | Failure | null>),
  scan: method('table:scan', (path: string) => one({ path }), reply<Or<TableScanResult>>),
  suggest: method('table:suggest', (path: string) => one({ path }), reply<ScanSuggestion>),
  confirmSpec: method(
    'table:confirm-spec',
    (path: string, column: string, spec: ColumnSpec) => one({ path, column, spec }),
    reply<DecisionReply>,
  ),
  setFileSetting: method(
    'table:set-file-setting',
    (path: string, patch: FileSettings) => one({ path, patch }),
    reply<DecisionReply<{ readonly applied: FileSettings }>>,
  ),
  candidates: method(
    'table:candidates',
    (path: string, column: string) => one({ path, column }),
    reply<Or<CandidateMenu>>,
  ),
  negate: method(
    'table:negate',
    (path: string, column: string) => one({ path, column }),
    reply<DecisionReply>,
  ),
  ambiguousGroups: method(
    'table:ambiguous-groups',
    (path: string) => one({ path }),
    reply<Or<AmbiguousGroups>>,
  ),
  confirmGroup: method(
    'table:confirm-group',
    (path: string, members: readonly GroupMember[], spec: ColumnSpec) => one({ path, members, spec }),
    reply<DecisionReply<{ readonly confirmed: number; readonly failed: readonly string[] }>>,
  ),
  saveReport: method(
    'table:save-report',
    (path: string) => one({ path }),
    reply<
      | { readonly ok: true; readonly path: string; readonly canceled: false; readonly error?: undefined }
      | { readonly canceled: true; readonly error?: undefined }
      | (Failure & { readonly canceled?: undefined })
    >,
  ),
} as const;
