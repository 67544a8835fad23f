/**
 * What the page and the main process tell each other about a comparison, named by its ordered pair of paths: A is the old
 * side, B the new one. A row of the comparison holds a line of A, a line of B, or one of each that belong together.
 */

import type { DiffIgnore } from '../../core/diff/ignore.ts';
import type { PassedOver } from '../../core/diff/passed-over.ts';
import type { RowPart, Sought } from '../../core/diff/row-parts.ts';
import type { AlignStatus, DiffStats } from '../../core/diff/rows.ts';
import type { DiffCompare } from '../../table/diff/cells.ts';
import type { ColumnPair } from '../../table/diff/columns.ts';
import { method, one, payload, reply } from '../contract.ts';
import type { EncodingInfo } from './encoding.ts';
import type { Done, Failure } from './replies.ts';

export interface DiffPair {
  readonly pathA: string;
  readonly pathB: string;
}

export type DiffSide = 'a' | 'b';

/** Lines as they stand, JSON by its structure, books by their paragraphs, tables by their keys. */
export type DiffMode = 'text' | 'json' | 'doc' | 'table';

export interface DiffOptions {
  /** How cells of tables are compared; "semantic" where nothing is said. */
  readonly compare?: DiffCompare;
  /** The column that tells the rows of a table apart; null: found by itself. */
  readonly keyColumnName?: string | null;
  readonly ignore?: DiffIgnore;
}

export interface DiffChange extends DiffOptions {
  /** "auto": the mode in which the pair was opened. */
  readonly mode?: DiffMode | 'auto';
}

/** Comes before the comparison is done: that is told by `diff:done` or `diff:error`. */
export interface DiffOpened extends DiffPair, Done {
  readonly mode: DiffMode;
  /** The modes between which a person may choose. */
  readonly modes: readonly DiffMode[];
  readonly error?: undefined;
}

export interface DiffRow {
  readonly status: AlignStatus;
  /**
   * The line from 0, null where the row has none of that side: of the file, in JSON of its sorted form, in books a title or
   * paragraph, in tables a row of data; those of the header are below 0.
   */
  readonly a: number | null;
  readonly b: number | null;
  /** The number to show, from 1. In tables it counts the lines of the header. */
  readonly aLine: number | null;
  readonly bLine: number | null;
  /** May end with a carriage return, which isn't drawn. */
  readonly aText: string | null;
  readonly bText: string | null;
  /**
   * Only the beginning of a long text came: the fewer rows are asked for, the more of each comes, up to a million characters.
   * `readPart` gives what lies further back.
   */
  readonly aCut?: true;
  readonly bCut?: true;
  /** In books only. */
  readonly aKind: DiffParagraphKind | null;
  readonly bKind: DiffParagraphKind | null;
  /** Only changed rows of tables have them; other rows are cut where they are drawn. */
  readonly aCells: readonly string[] | null;
  readonly bCells: readonly string[] | null;
  /** The changed cells, as places among the columns that both tables have. */
  readonly changedCols: readonly number[];
  /** The row opens an object or array that can be folded. */
  readonly jsonNode?: DiffJsonNode;
}

export type DiffParagraphKind = 'heading' | 'para';

export interface DiffJsonNode {
  /** Its JSON Pointer. */
  readonly key: string;
  readonly side: DiffSide;
  readonly depth: number;
}

/** `ready` is false while there is no result: before the first one, and while the pair is compared again. */
export interface DiffRows {
  readonly rows: readonly DiffRow[];
  /** All rows of the comparison. */
  readonly total: number;
  readonly ready: boolean;
  readonly error?: string;
}

export interface DiffSummary {
  readonly ready: true;
  /** How the pair was compared: a table without a usable key comes as "text". */
  readonly mode: DiffMode;
  /** A person's choice; null: none. */
  readonly modeOverride: DiffMode | null;
  readonly allowedModes: readonly DiffMode[];
  readonly compare: DiffCompare;
  readonly ignore: DiffIgnore;
  readonly stats: DiffStats;
  /** Differences between the files beside the rows that aren't equal. */
  readonly passedOver: readonly PassedOver[];
  /** How many values each side holds; null for anything but JSON. */
  readonly json: { readonly valuesA: number; readonly valuesB: number } | null;
  /** −1 and null where there is none; unless `reliable`, rows were not put together by it. */
  readonly key: DiffKey;
  readonly columns: DiffColumns;
  /** The pair was not compared as tables, or only by the places of the rows. */
  readonly degraded: boolean;
  readonly degradedReason: 'no-key' | 'too-large' | 'too-wide' | 'multi-line' | null;
  /** The tables were too large to be compared as such, also when lines are shown since. */
  readonly tableBlocked: boolean;
  /** The tables have little in common. */
  readonly recommend: 'text' | null;
  /** Somewhere the files differed too much: old lines stand there as removed, new ones as added. */
  readonly truncated: boolean;
  /** Not every line was compared with every other one. */
  readonly coarse: boolean;
  /** Blocks of lines were compared instead. */
  readonly blockAligned: boolean;
  readonly total: number;
  readonly delimA: string;
  readonly delimB: string;
  /** Null for books. */
  readonly encodingA: EncodingInfo | null;
  readonly encodingB: EncodingInfo | null;
  readonly error?: undefined;
}

export interface DiffKey {
  readonly aCol: number;
  readonly bCol: number;
  readonly name: string | null;
  readonly reliable: boolean;
}

export interface DiffColumns {
  /** How many columns both tables have. */
  readonly matched: number;
  /** From 0 for nothing in common to 1 for the same columns. */
  readonly overlap: number;
  /** Every column once, as it is drawn. */
  readonly order: readonly ColumnPair[];
  /** In character cells, by the column of each side; null unless tables are shown. */
  readonly widthsA: readonly number[] | null;
  readonly widthsB: readonly number[] | null;
}

export interface NoDiffSummary {
  readonly ready: false;
  readonly error?: string;
}

export interface DiffStatuses {
  /** One a row; empty with `truncated` for more than 200,000 rows. */
  readonly statuses: readonly AlignStatus[];
  readonly total: number;
  readonly ready: boolean;
  readonly truncated?: true;
  readonly error?: string;
}

export type DiffSought = Sought;

/** A part of a row whose lines are too long to be drawn whole. */
export interface DiffPart extends RowPart {
  readonly error?: undefined;
}

/** The first and the last of consecutive rows that aren't equal. */
export type DiffHunk = readonly [first: number, last: number];

/** Hundreds of thousands are asked for in pieces, so that no other window waits for them. */
export interface DiffHunksOptions {
  /** Only the hunks behind this row, which is in none of them. */
  readonly from?: number | undefined;
  readonly most?: number | undefined;
}

export interface DiffHunks {
  /** They rise, and equal rows stand between them. */
  readonly hunks: readonly DiffHunk[];
  readonly total: number;
  readonly ready: boolean;
  readonly error?: string;
}

/** The rows inside an object or array of JSON, on either side. */
export interface DiffJsonFold {
  readonly key: string;
  readonly ranges: readonly DiffHunk[];
  /** How many rows these are, and how many of them each status has. */
  readonly hidden: number;
  readonly changed: number;
  readonly added: number;
  readonly removed: number;
  readonly error?: undefined;
}

export interface DiffSearchOptions {
  readonly query: string;
  readonly caseSensitive?: boolean;
  readonly side?: DiffSide | 'both';
  /** Chosen by the page; every push of this find carries it. */
  readonly searchId: number;
}

export interface DiffSearchStarted extends Done {
  readonly searchId: number;
  readonly total: number;
  /** How many rows will be looked at. */
  readonly scanRows: number;
  readonly error?: undefined;
}

export interface DiffSearchHit {
  readonly row: number;
  readonly side: DiffSide;
  /** The column of that side's table where the row is drawn in cells; null: in the whole line. */
  readonly col: number | null;
  /** In UTF-16 units of that text. */
  readonly start: number;
  readonly len: number;
  /** The line's number, as in the row's `aLine` or `bLine`. */
  readonly line: number | null;
}

export interface DiffProgress {
  readonly phase: 'read-a' | 'read-b' | 'trim' | 'blocks' | 'align' | 'key-a' | 'key-b' | 'done';
  readonly done: number;
  readonly total: number;
  /** How much of the whole comparison is done, from 0 to 1. */
  readonly ratio: number;
}

export interface DiffProgressEvent extends DiffPair, DiffProgress {}

export interface DiffDoneEvent extends DiffPair {
  readonly summary: DiffSummary | NoDiffSummary;
}

export interface DiffErrorEvent extends DiffPair {
  readonly message: string;
  /** The person has cancelled the comparison. */
  readonly cancelled: boolean;
}

interface DiffSearchState extends DiffPair {
  readonly searchId: number;
  readonly scanned: number;
  readonly total: number;
  readonly matched: number;
}

export interface DiffSearchBatchEvent extends DiffSearchState {
  readonly matches: readonly DiffSearchHit[];
}

export interface DiffSearchDoneEvent extends DiffSearchState {
  /** `limit` hits were found, and there may be more. */
  readonly truncated?: boolean;
  /** Not all rows were looked at. */
  readonly partial?: boolean;
  readonly limit?: number;
  readonly error?: string;
}

const pair = (pathA: string, pathB: string) => one({ pathA, pathB });

export const diff = {
  open: method(
    'diff:open',
    (pathA: string, pathB: string, opts: DiffOptions = {}) => one({ pathA, pathB, ...opts }),
    reply<DiffOpened | Failure>,
  ),
  /** At most 2,000 rows. */
  readRows: method(
    'diff:read-rows',
    (pathA: string, pathB: string, start: number, count: number) => one({ pathA, pathB, start, count }),
    reply<DiffRows>,
  ),
  readPart: method(
    'diff:read-part',
    (pathA: string, pathB: string, row: number, sought: DiffSought) => one({ pathA, pathB, row, sought }),
    reply<DiffPart | Failure>,
  ),
  summary: method('diff:summary', pair, reply<DiffSummary | NoDiffSummary>),
  jsonFold: method(
    'diff:json-fold',
    (pathA: string, pathB: string, opts: Pick<DiffJsonNode, 'key' | 'side'>) =>
      one({ pathA, pathB, ...opts }),
    reply<DiffJsonFold | Failure>,
  ),
  statuses: method('diff:statuses', pair, reply<DiffStatuses>),
  hunks: method(
    'diff:hunks',
    (pathA: string, pathB: string, opts: DiffHunksOptions = {}) => one({ pathA, pathB, ...opts }),
    reply<DiffHunks>,
  ),
  search: method(
    'diff:search',
    (pathA: string, pathB: string, opts: DiffSearchOptions) => one({ pathA, pathB, ...opts }),
    reply<DiffSearchStarted | (Failure & { readonly ok?: false })>,
  ),
  searchCancel: method('diff:search-cancel', pair, reply<Done | (Failure & { readonly ok: false })>),
  reconfigure: method(
    'diff:reconfigure',
    (pathA: string, pathB: string, opts: DiffChange) => one({ pathA, pathB, ...opts }),
    reply<(Done & { readonly changed: boolean; readonly error?: undefined }) | Failure>,
  ),
  /** `ok`: a comparison was under way. */
  cancel: method(
    'diff:cancel',
    pair,
    reply<(DiffPair & { readonly ok: boolean }) | (Failure & { readonly ok: false })>,
  ),
  close: method('diff:close', pair, reply<Done | Failure>),
} as const;

export const diffPushes = {
  'diff:progress': payload<DiffProgressEvent>,
  'diff:done': payload<DiffDoneEvent>,
  'diff:error': payload<DiffErrorEvent>,
  'diff:search-batch': payload<DiffSearchBatchEvent>,
  'diff:search-done': payload<DiffSearchDoneEvent>,
} as const;
