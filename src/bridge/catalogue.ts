/**
 * The one table of requests: every method a page can call, the channel it uses, what it sends and what comes
 * back. The page's `koviReader` object and the type of every handler are derived from it.
 */

import type { EncodingId } from '../core/text/encodings.ts';
import type {
  AppPathsReply,
  AppPrefs,
  MemoryReport,
  OpenPathReply,
  ReadingPosition,
  RecentWorkspace,
  UpdateCheckReply,
  WindowIntent,
  WindowOpenReply,
} from './records/app.ts';
import type { DiffOptions, DiffReply, DiffSearchOptions } from './records/diff.ts';
import type {
  EditLoadOptions,
  EditWindowReply,
  EditWindowRequest,
  InPlaceSaveResult,
  LineOp,
} from './records/edit.ts';
import type {
  AssetReply,
  BinaryBytesReply,
  EncodingChange,
  EncodingInfo,
  EncodingList,
  ExtendReply,
  ExtractResult,
  ExtractRow,
  ExtractWriteResult,
  Failure,
  FileStamp,
  FilterReply,
  ImageNeighbors,
  LineCountReply,
  LinesReply,
  MapLineReply,
  OpenFileOptions,
  OpenResult,
  QueryInput,
  ReplacePreviewResult,
  ReplaceScanSummary,
  ReplaceWriteResult,
  SaveAsReply,
  ScanOptions,
  ScanSummary,
  SearchPage,
  TranscodeResult,
} from './records/files.ts';
import type {
  Annotation,
  AnnotationsReply,
  AnnotationWriteReply,
  BackupReply,
  DirListing,
  Done,
  FogBlob,
  ImportReply,
  MergeConflict,
  OpenFolderReply,
  OpenRecentReply,
  PickSourceReply,
  ProjectFilesReply,
  ViewEntry,
  ViewLoadReply,
  ViewSaveReply,
  WorkspaceInfo,
} from './records/project.ts';
import type {
  CellEdit,
  CellSaveReply,
  ColumnFacet,
  GroupMember,
  SortDirection,
  TableReply,
  TableViewReply,
} from './records/table.ts';
import type { NarrationRecord, VoiceReply } from './records/voices.ts';

/** Carries a reply's type through the table; never called. */
export type ReplyOf<R> = () => R;

export interface Method<C extends string, A extends unknown[], P extends readonly unknown[], R> {
  readonly channel: C;
  /** The values that travel, made from the method's arguments. */
  readonly payload: (...args: A) => P;
  readonly reply?: ReplyOf<R>;
}

function reply<R>(): R {
  throw new Error('a reply type is no value');
}

function method<C extends string, A extends unknown[], P extends readonly unknown[], R>(
  channel: C,
  payload: (...args: A) => P,
  _reply: ReplyOf<R>,
): Method<C, A, P, R> {
  return { channel, payload };
}

const nothing = (): [] => [];
const one = <T>(value: T): [T] => [value];

interface NewFileOptions {
  readonly defaultName?: string;
}

interface LineCopyOptions extends NewFileOptions {
  readonly withLineNumbers?: boolean;
}

/** A number is a start line, a record names its own fields, null asks for the file alone. */
function editRequest(path: string, opts: EditLoadOptions = 0): { path: string } & EditWindowRequest {
  return typeof opts === 'number' ? { path, startLine: opts } : { path, ...opts };
}

export const TOP_LEVEL = {
  memoryInfo: method('app:memory-info', nothing, reply<MemoryReport>),
  reopen: method('book:open-path', (path: string) => one(path), reply<OpenResult>),
  reload: method('book:reload', (path: string) => one(path), reply<OpenResult>),
  binaryBytes: method('book:binary-bytes', (path: string) => one(path), reply<BinaryBytesReply>),
  imageNeighbors: method('book:image-neighbors', nothing, reply<ImageNeighbors>),
  asset: method(
    'book:asset',
    (path: string, entry: string): [string, string] => [path, entry],
    reply<AssetReply>,
  ),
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
  openFile: method('open-file', (opts?: OpenFileOptions) => one(opts), reply<OpenResult | null>),
  openFolder: method('open-folder', nothing, reply<OpenFolderReply>),
  toggleFullscreen: method('toggle-fullscreen', nothing, reply<boolean>),
} as const;

export const FAMILIES = {
  update: {
    check: method('update:check', nothing, reply<UpdateCheckReply>),
  },
  prefs: {
    load: method('prefs:load', nothing, reply<AppPrefs>),
    set: method('prefs:set', (patch: AppPrefs) => one(patch), reply<AppPrefs | Failure>),
  },
  appPaths: {
    list: method('app:paths', nothing, reply<AppPathsReply>),
    open: method('app:open-path', (id: string) => one({ id }), reply<OpenPathReply>),
  },
  window: {
    minimize: method('window:minimize', nothing, reply<void>),
    toggleMaximize: method('window:toggle-maximize', nothing, reply<boolean>),
    close: method('window:close', nothing, reply<void>),
    isMaximized: method('window:is-maximized', nothing, reply<boolean>),
    open: method('window:open', (intent?: WindowIntent) => one(intent), reply<WindowOpenReply>),
    takeIntent: method('window:take-intent', nothing, reply<WindowIntent | null>),
    reportPosition: method(
      'session:report-position',
      (position: ReadingPosition | null) => one({ position }),
      reply<boolean>,
    ),
    getRecent: method('session:recent', nothing, reply<readonly RecentWorkspace[]>),
  },
  project: {
    listFiles: method('project:list-files', (root?: string) => one({ root }), reply<ProjectFilesReply>),
    listDir: method(
      'project:list-dir',
      (root: string | null, dir: string) => one({ root, dir }),
      reply<DirListing>,
    ),
    info: method('project:info', nothing, reply<WorkspaceInfo>),
    openRecent: method('project:open-recent', (root: string) => one({ root }), reply<OpenRecentReply>),
    closeRoot: method('project:close-root', nothing, reply<Done>),
    closeFile: method('project:close-file', nothing, reply<Done>),
    pickSourceFolder: method('project:pick-source-folder', nothing, reply<PickSourceReply>),
    importData: method('project:import-data', (token: string) => one({ token }), reply<ImportReply>),
    loadAnnotations: method(
      'project:annotations-load',
      (path: string) => one({ path }),
      reply<AnnotationsReply>,
    ),
    saveAnnotations: method(
      'project:annotations-save',
      (path: string, list: readonly Annotation[], baseRev?: number) => one({ path, list, baseRev }),
      reply<AnnotationWriteReply>,
    ),
    addAnnotation: method(
      'project:annotation-add',
      (path: string, annotation: Annotation, baseRev?: number, operationId?: string) =>
        one({ path, annotation, baseRev, operationId }),
      reply<AnnotationWriteReply<{ readonly id: string }>>,
    ),
    updateAnnotation: method(
      'project:annotation-update',
      (
        path: string,
        id: string,
        patch: Readonly<Record<string, unknown>>,
        baseRev?: number,
        operationId?: string,
      ) => one({ path, id, patch, baseRev, operationId }),
      reply<AnnotationWriteReply>,
    ),
    deleteAnnotation: method(
      'project:annotation-delete',
      (path: string, id: string, baseRev?: number, operationId?: string) =>
        one({ path, id, baseRev, operationId }),
      reply<AnnotationWriteReply>,
    ),
    mergeAnnotations: method(
      'project:merge-annotations',
      (
        path: string,
        remoteList: readonly Annotation[],
        remoteRev: number,
        localList: readonly Annotation[],
      ) => one({ path, remoteList, remoteRev, localList }),
      reply<
        AnnotationWriteReply<{
          readonly conflicts: readonly MergeConflict[];
          readonly merged: readonly Annotation[];
        }>
      >,
    ),
    saveConflictBackup: method(
      'project:save-conflict-backup',
      (path: string, conflicts: readonly MergeConflict[]) => one({ path, conflicts }),
      reply<BackupReply>,
    ),
    loadView: method('project:view-load', (path: string) => one({ path }), reply<ViewLoadReply>),
    saveView: method(
      'project:view-save',
      (path: string, entry: ViewEntry | null, base?: string) => one({ path, entry, base }),
      reply<ViewSaveReply>,
    ),
    loadFog: method('project:fog-load', (path: string) => one({ path }), reply<FogBlob | null>),
    saveFog: method(
      'project:fog-save',
      (path: string, blob: FogBlob | null) => one({ path, blob }),
      reply<boolean>,
    ),
    loadPosition: method(
      'project:position-load',
      (path: string) => one({ path }),
      reply<ReadingPosition | null>,
    ),
    savePosition: method(
      'project:position-save',
      (path: string, position: ReadingPosition | null) => one({ path, position }),
      reply<{ readonly ok: boolean }>,
    ),
    loadStyle: method('project:style-load', (path: string) => one({ path }), reply<ViewEntry | null>),
  },
  bigfile: {
    readLines: method(
      'bigfile:read-lines',
      (path: string, start: number, count: number) => one({ path, start, count }),
      reply<LinesReply>,
    ),
    lineCount: method('bigfile:line-count', (path: string) => one({ path }), reply<LineCountReply>),
    search: method(
      'bigfile:search',
      (
        path: string,
        query: QueryInput,
        opts: { limit?: number; fromByte?: number; fromLine?: number } = {},
      ) => one({ path, query, ...opts }),
      reply<SearchPage>,
    ),
    filter: method(
      'bigfile:filter',
      (path: string, query: QueryInput) => one({ path, query }),
      reply<FilterReply>,
    ),
    toOriginalLine: method(
      'bigfile:map-line',
      (path: string, filteredIndex: number): [MapLineRequest] => [{ path, filteredIndex }],
      reply<MapLineReply>,
    ),
    toFilteredIndex: method(
      'bigfile:map-line',
      (path: string, originalLine: number): [MapLineRequest] => [{ path, originalLine }],
      reply<MapLineReply>,
    ),
    extend: method('bigfile:extend', (path: string) => one({ path }), reply<ExtendReply>),
    promote: method('bigfile:promote', (path: string) => one({ path }), reply<OpenResult>),
    extract: method(
      'bigfile:extract',
      (path: string, query: QueryInput, opts: { limit?: number; maxBytes?: number } = {}) =>
        one({ path, query, ...opts }),
      reply<ExtractResult>,
    ),
    previewReplace: method(
      'bigfile:replace-preview',
      (path: string, query: QueryInput, replacement: string, opts: { limit?: number } = {}) =>
        one({ path, query, replacement, ...opts }),
      reply<ReplacePreviewResult>,
    ),
    saveReplace: method(
      'bigfile:replace-save',
      (
        path: string,
        query: QueryInput,
        replacement: string,
        opts: NewFileOptions & { onlyLines?: readonly number[] } = {},
      ) => one({ path, query, replacement, ...opts }),
      reply<SaveAsReply<ReplaceWriteResult>>,
    ),
    saveExtract: method(
      'bigfile:extract-save',
      (path: string, query: QueryInput, opts: LineCopyOptions = {}) => one({ path, query, ...opts }),
      reply<SaveAsReply<ExtractWriteResult>>,
    ),
    saveRows: method(
      'bigfile:save-rows',
      (rows: readonly ExtractRow[], opts: LineCopyOptions = {}) => one({ rows, ...opts }),
      reply<SaveAsReply<ExtractWriteResult>>,
    ),
    scanAll: method(
      'bigfile:scan-all',
      (path: string, query: QueryInput, opts: ScanOptions = {}) => one({ path, query, ...opts }),
      reply<ScanSummary>,
    ),
    scanAllCancel: method('bigfile:scan-all-cancel', (jobId: string) => one({ jobId }), reply<Done>),
    scanAllReplace: method(
      'bigfile:replace-scan-all',
      (path: string, query: QueryInput, replacement: string, opts: ScanOptions = {}) =>
        one({ path, query, replacement, ...opts }),
      reply<ReplaceScanSummary>,
    ),
    scanAllReplaceCancel: method(
      'bigfile:replace-scan-all-cancel',
      (jobId: string) => one({ jobId }),
      reply<Done>,
    ),
  },
  encoding: {
    info: method(
      'encoding:info',
      (path: string) => one({ path }),
      reply<(EncodingInfo & { error?: undefined }) | Failure>,
    ),
    list: method('encoding:list', nothing, reply<EncodingList>),
    set: method(
      'encoding:set',
      (path: string, encoding: EncodingId) => one({ path, encoding }),
      reply<(EncodingChange & { error?: undefined }) | Failure>,
    ),
    transcode: method(
      'encoding:transcode',
      (path: string, target: EncodingId, defaultName?: string) => one({ path, target, defaultName }),
      reply<SaveAsReply<TranscodeResult>>,
    ),
  },
  table: {
    describe: method('table:describe', (path: string) => one({ path }), reply<TableReply>),
    sort: method(
      'table:sort',
      (path: string, col: number, dir: SortDirection, delim: string, headerDepth: number) =>
        one({ path, col, dir, delim, headerDepth }),
      reply<TableViewReply>,
    ),
    facet: method(
      'table:facet',
      (path: string, col: number, delim: string, headerDepth: number) =>
        one({ path, col, delim, headerDepth }),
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
    negate: method(
      'table:negate',
      (path: string, column: string) => one({ path, column }),
      reply<TableReply>,
    ),
    ambiguousGroups: method('table:ambiguous-groups', (path: string) => one({ path }), reply<TableReply>),
    confirmGroup: method(
      'table:confirm-group',
      (path: string, members: readonly GroupMember[], spec: unknown) => one({ path, members, spec }),
      reply<TableReply>,
    ),
    saveReport: method('table:save-report', (path: string) => one({ path }), reply<TableReply>),
  },
  diff: {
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
    summary: method(
      'diff:summary',
      (pathA: string, pathB: string) => one({ pathA, pathB }),
      reply<DiffReply>,
    ),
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
  },
  voices: {
    catalog: method('voice:catalog', nothing, reply<VoiceReply>),
    installed: method('voice:installed', nothing, reply<VoiceReply>),
    status: method('voice:install-status', nothing, reply<VoiceReply>),
    tarAvailable: method('voice:tar-available', nothing, reply<boolean>),
    install: method('voice:install', (id: string) => one(id), reply<VoiceReply>),
    remove: method('voice:remove', (id: string) => one(id), reply<VoiceReply>),
    setDefault: method('voice:set-default', (id: string) => one(id), reply<VoiceReply>),
    requestTtsPort: method('voice:tts-port', nothing, reply<Done>),
    releaseEngine: method('voice:engine-release', nothing, reply<Done>),
    getPosition: method('narration:get', (filePath: string) => one(filePath), reply<NarrationRecord | null>),
    recordPosition: method(
      'narration:record',
      (filePath: string, position: Omit<NarrationRecord, 'updatedAt'>) => one({ filePath, position }),
      reply<{ readonly ok: boolean }>,
    ),
    clearPosition: method(
      'narration:clear',
      (filePath: string) => one(filePath),
      reply<{ readonly ok: boolean }>,
    ),
  },
} as const;

export interface MapLineRequest {
  readonly path: string;
  readonly filteredIndex?: number;
  readonly originalLine?: number;
}
