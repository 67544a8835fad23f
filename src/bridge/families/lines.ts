/** What the page and the main process tell each other about the lines of an open file: reading, searches, scans, copies. */

import type { RowsName } from '../../core/app/reading.ts';
import type { QuerySpec } from '../../core/text/query.ts';
import { method, one, payload, reply } from '../contract.ts';
import type { OpenResult } from './files.ts';
import { type Asked, ask, type InForce, type OfFile, type OfView } from './in-force.ts';
import type { Done, Failure, NewFileOptions, SaveAsReply, WriteFigures } from './replies.ts';

/** The query as the page sends it; a bare text counts as a plain query. */
export type QueryInput = QuerySpec | string;

export interface LinesReply extends InForce {
  readonly lines: readonly string[];
  readonly originalLineNumbers: readonly number[];
  /** The answer was cut by its byte budget: fewer lines than asked for, and more follow. */
  readonly cut?: true;
  readonly error?: string;
}

export interface LineCountReply extends InForce {
  readonly count: number;
  readonly exact: boolean;
  readonly filtered?: boolean;
  /** The lines of the file itself, where `filtered` says that the count is another one. Absent until they are counted. */
  readonly total?: number;
  readonly error?: string;
}

export interface FilterReply extends InForce {
  readonly active: boolean;
  readonly matched: number;
  readonly needle?: string;
  readonly total?: number;
  readonly ms?: number;
  readonly memoryBytes?: number;
  readonly error?: string;
}

export type MapLineReply = InForce & MappedLine;

type MappedLine =
  | { readonly originalLine: number; readonly filteredIndex?: undefined; readonly error?: undefined }
  | { readonly filteredIndex: number; readonly originalLine?: undefined; readonly error?: undefined }
  | (Failure & { readonly originalLine?: undefined; readonly filteredIndex?: undefined });

export interface ExtendOptions {
  /** Another file at the path ends no filter yet: what becomes of the old one is still to be decided. */
  readonly keepsRows?: boolean;
}

export interface ExtendReply {
  readonly grew: boolean;
  readonly addedLines?: number;
  readonly truncated?: boolean;
  /** Exact, unless the file was truncated. */
  readonly lineCount?: number;
  /** The size of what is shown. */
  readonly bytes?: number;
  readonly error?: string;
}

/** One hit: an original line and the byte offset of the match in the file. */
export interface SearchHit {
  readonly line: number;
  readonly byte: number;
}

/** Where a scan continues without duplicates or gaps. */
export interface ResumePoint {
  readonly nextByte: number;
  readonly nextLine: number;
}

export interface SearchPage extends Partial<ResumePoint> {
  readonly hits: readonly SearchHit[];
  readonly truncated: boolean;
  readonly ms?: number;
  readonly scanned?: number;
  readonly error?: string | null;
}

/** `done` and `aborted` are independent facts: neither follows from the other. */
interface ScanEnd extends ResumePoint {
  readonly scanned: number;
  readonly done: boolean;
  readonly aborted: boolean;
  readonly ms: number;
  readonly error: string | null;
}

export interface ScanSummary extends ScanEnd {
  readonly matched: number;
}

export interface ReplaceScanSummary extends ScanEnd {
  readonly lines: number;
  readonly occurrences: number;
  readonly sampled: number;
}

interface ScanProgress {
  readonly scanned: number;
  /** The file's size as it was known when the run started. */
  readonly totalBytes: number;
}

export interface HitBatch extends ScanProgress {
  readonly hits: readonly SearchHit[];
  readonly matched: number;
}

/** One line that a replacement changes; of a very long one the part around its first change. */
export interface ReplaceSample {
  readonly line: number;
  readonly before: string;
  readonly after: string;
  readonly count: number;
}

export interface ReplaceSampleBatch extends ScanProgress {
  readonly samples: readonly ReplaceSample[];
  readonly lines: number;
  readonly occurrences: number;
}

export interface ScanOptions {
  readonly jobId?: string;
  readonly fromByte?: number;
  readonly fromLine?: number;
}

export interface ExtractRow {
  readonly line: number;
  readonly text: string;
}

export interface ExtractResult {
  readonly lines: readonly ExtractRow[];
  readonly total: number;
  readonly truncated: boolean;
  readonly ms?: number;
  readonly error?: string | null;
}

export interface ReplacePreviewResult {
  readonly samples: readonly ReplaceSample[];
  readonly lines: number;
  readonly occurrences: number;
  readonly truncated?: boolean;
  readonly ms?: number;
  readonly error?: string | null;
}

export interface ExtractWriteResult extends WriteFigures {
  readonly written: number;
}

export interface ReplaceWriteResult extends WriteFigures {
  readonly lines: number;
  readonly occurrences: number;
}

export interface LineCopyOptions extends NewFileOptions {
  readonly withLineNumbers?: boolean;
}

export interface MapLineRequest extends Asked {
  readonly filteredIndex?: number;
  readonly originalLine?: number;
}

export const bigfile = {
  readLines: method(
    'bigfile:read-lines',
    (path: string, start: number, count: number, shown?: RowsName) => ask({ path, start, count }, shown),
    reply<LinesReply>,
  ),
  lineCount: method(
    'bigfile:line-count',
    (path: string, shown?: RowsName) => ask({ path }, shown),
    reply<LineCountReply>,
  ),
  search: method(
    'bigfile:search',
    (
      path: string,
      query: QueryInput,
      opts: { limit?: number; fromByte?: number; fromLine?: number } = {},
      shown?: RowsName,
    ) => ask({ path, query, ...opts }, shown),
    reply<SearchPage>,
  ),
  filter: method(
    'bigfile:filter',
    (path: string, query: QueryInput, shown?: RowsName) => ask({ path, query }, shown),
    reply<FilterReply>,
  ),
  toOriginalLine: method(
    'bigfile:map-line',
    (path: string, filteredIndex: number, shown?: RowsName) =>
      ask<MapLineRequest>({ path, filteredIndex }, shown),
    reply<MapLineReply>,
  ),
  toFilteredIndex: method(
    'bigfile:map-line',
    (path: string, originalLine: number, shown?: RowsName) =>
      ask<MapLineRequest>({ path, originalLine }, shown),
    reply<MapLineReply>,
  ),
  extend: method(
    'bigfile:extend',
    (path: string, opts: ExtendOptions = {}) => one({ path, ...opts }),
    reply<ExtendReply>,
  ),
  promote: method('bigfile:promote', (path: string) => one({ path }), reply<OpenResult>),
  extract: method(
    'bigfile:extract',
    (path: string, query: QueryInput, opts: { limit?: number; maxBytes?: number } = {}, shown?: RowsName) =>
      ask({ path, query, ...opts }, shown),
    reply<ExtractResult>,
  ),
  previewReplace: method(
    'bigfile:replace-preview',
    (path: string, query: QueryInput, replacement: string, opts: { limit?: number } = {}, shown?: RowsName) =>
      ask({ path, query, replacement, ...opts }, shown),
    reply<ReplacePreviewResult>,
  ),
  saveReplace: method(
    'bigfile:replace-save',
    (
      path: string,
      query: QueryInput,
      replacement: string,
      opts: NewFileOptions & { onlyLines?: readonly number[] } = {},
      shown?: RowsName,
    ) => ask({ path, query, replacement, ...opts }, shown),
    reply<SaveAsReply<ReplaceWriteResult>>,
  ),
  saveExtract: method(
    'bigfile:extract-save',
    (path: string, query: QueryInput, opts: LineCopyOptions = {}, shown?: RowsName) =>
      ask({ path, query, ...opts }, shown),
    reply<SaveAsReply<ExtractWriteResult>>,
  ),
  saveRows: method(
    'bigfile:save-rows',
    (rows: readonly ExtractRow[], opts: LineCopyOptions = {}) => one({ rows, ...opts }),
    reply<SaveAsReply<ExtractWriteResult>>,
  ),
  scanAll: method(
    'bigfile:scan-all',
    (path: string, query: QueryInput, opts: ScanOptions = {}, shown?: RowsName) =>
      ask({ path, query, ...opts }, shown),
    reply<ScanSummary>,
  ),
  scanAllCancel: method('bigfile:scan-all-cancel', (jobId: string) => one({ jobId }), reply<Done>),
  scanAllReplace: method(
    'bigfile:replace-scan-all',
    (path: string, query: QueryInput, replacement: string, opts: ScanOptions = {}, shown?: RowsName) =>
      ask({ path, query, replacement, ...opts }, shown),
    reply<ReplaceScanSummary>,
  ),
  scanAllReplaceCancel: method(
    'bigfile:replace-scan-all-cancel',
    (jobId: string) => one({ jobId }),
    reply<Done>,
  ),
} as const;

export interface IndexProgress extends OfView {
  readonly indexedBytes: number;
  readonly totalBytes: number;
  readonly lines: number;
}

export interface IndexDone extends OfView {
  readonly lines: number;
  /** The size of the file that has so many lines. */
  readonly bytes: number;
  readonly ms: number;
  readonly memoryBytes: number;
}

export interface OfScan extends OfFile {
  readonly jobId: string;
}

export interface FileReplaced extends OfView {
  /** What the page holds of the lines is void, as is its filter. If not, some say something else, at the places where they were. */
  readonly linesMoved: boolean;
}

export const linePushes = {
  /** Another file is at the path and is read from now on. */
  'bigfile:replaced': payload<FileReplaced>,
  'bigfile:index-progress': payload<IndexProgress>,
  /** All lines are counted: after the opening, and each time when some reader has taken up what was appended. */
  'bigfile:index-done': payload<IndexDone>,
  'bigfile:index-error': payload<OfView & { readonly message: string }>,
  'bigfile:scan-all-progress': payload<OfScan & HitBatch>,
  'bigfile:replace-scan-all-progress': payload<OfScan & ReplaceSampleBatch>,
} as const;
