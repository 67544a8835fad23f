/** What the page and the main process tell each other about a folder: its files, annotations, display entries, reading state. */

import type { FogBlob } from '../../core/fog/blob.ts';
import type { FogChange } from '../../core/fog/change.ts';
import type { AnnotationReply, MergeConflict, MergeResult } from '../../core/project/annotation-writes.ts';
import type { Annotation, ParsedAnnotations } from '../../core/project/annotations.ts';
import type { ImportReport } from '../../core/project/import-rules.ts';
import type { ReadingPosition } from '../../core/project/positions.ts';
import type { ProjectSettings } from '../../core/project/settings.ts';
import type { DirListing, ProjectFiles } from '../../core/project/shown-entries.ts';
import type { ViewWriteReply } from '../../core/project/views.ts';
import type { StoredEntry as ViewEntry } from '../../core/view/presets.ts';
import { method, nothing, one, reply } from '../contract.ts';
import type { Done, Failure } from './replies.ts';

/**
 * `ViewEntry` is the local name of `StoredEntry` from the view presets, so a search for the one
 * name misses uses of the other. These are types alone: nothing of them is left at run time.
 */
export type { Annotation, DirListing, FogBlob, MergeConflict, MergeResult, ViewEntry };

/**
 * Testing `root` against null also settles `files`: beside a null root the type admits only the
 * empty list, so `{ root: null, files: [] }` fits, and one with a single file doesn't compile.
 */
export type ProjectFilesReply =
  | { readonly root: string; readonly files: ProjectFiles }
  | { readonly root: null; readonly files: readonly [] };

/**
 * Shared by `WorkspaceInfo` and the successful `OpenRecentReply`: a required field added here must
 * be filled in by the answers to both `info` and `openRecent`.
 */
export interface Workspace {
  readonly root: string;
  readonly name: string;
  readonly project: ProjectSettings;
}

/**
 * Without a folder the object is still there and only its `root` is null, unlike
 * `OpenFolderReply`, which is null as a whole. `name` and `project` can be read only after `root`
 * has been tested.
 */
export type WorkspaceInfo = Workspace | { readonly root: null };
/**
 * Carries no project settings, so it can't stand in for a `Workspace`; `info` is what returns
 * them.
 */
export type OpenFolderReply = {
  readonly root: string;
  readonly name: string;
  /**
   * Empty by its type, even for a folder full of files: the entries are asked for with `listFiles`
   * or `listDir`.
   */
  readonly files: readonly [];
} | null;
/**
 * On success the fields of the workspace lie beside `ok`, not nested under a key. The errors are a
 * closed set of codes, not sentences to show as they are, so a new code has to be added here too.
 */
export type OpenRecentReply =
  | ({ readonly ok: true } & Workspace)
  | { readonly ok: false; readonly error: 'invalid-root' | 'not-directory' | 'not-found' };

/** A read without a stored file has neither an identity nor a revision: a missing `rev` counts as 0. */
export type AnnotationsReply = Pick<ParsedAnnotations, 'list' | 'state'> &
  Partial<ParsedAnnotations> & {
    /** How many other folders have annotations of the file that are too many to be shown with these. */
    readonly leftOut?: number;
  };

/** false: the file system refused the write. */
export type AnnotationWriteReply<Extra = unknown> = AnnotationReply<Extra> | false;

/** What the store answers to a load; the page's side keeps `base` and hands on the entry alone. */
export type ViewLoadReply =
  { readonly entry: ViewEntry | null; readonly base: string | null } | ViewEntry | null;

/** false: the file has no place in a project, or its entries can't be written. */
export type ViewSaveReply = ViewWriteReply | false;

/**
 * A failure may come without any text, so whoever shows it needs words of its own for a missing
 * `error`.
 */
export type BackupReply =
  { readonly ok: true; readonly file: string } | { readonly ok: false; readonly error?: string };

/**
 * `ok: false` covers two outcomes: a cancelled choice, which has no `error`, and a real failure.
 * Test `canceled` before reading `error`; declaring it as undefined in the last case is what lets
 * that test tell the two apart. The `token` is what `importData` takes in place of a path.
 */
export type PickSourceReply =
  | { readonly ok: true; readonly token: string }
  | { readonly ok: false; readonly canceled: true }
  | { readonly ok: false; readonly canceled?: undefined; readonly error: string };

/**
 * Unlike in `BackupReply`, a failure here has its `error` in every case.
 */
export type ImportReply =
  { readonly ok: true; readonly report: ImportReport } | ({ readonly ok: false } & Failure);

/**
 * The channel has no `project:` prefix, and the method stands apart from the `project` table
 * below.
 */
export const projectMethods = {
  openFolder: method('open-folder', nothing, reply<OpenFolderReply>),
} as const;

/**
 * The keys of the objects built here are what is sent, and most are shorthand: renaming a
 * parameter renames the key for the receiving side as well. Optional arguments go by position, so
 * an `operationId` without a revision needs an explicit undefined for `baseRev`.
 */
export const project = {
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
    (path: string, remoteList: readonly Annotation[], remoteRev: number, localList: readonly Annotation[]) =>
      one({ path, remoteList, remoteRev, localList }),
    reply<
      AnnotationWriteReply<{
        /**
         * Has the element type that `saveConflictBackup` takes, so the list can be handed on as it
         * is. A reply of false carries neither list and must be ruled out first.
         */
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
  /** Only what was done to it: another window may have changed the same file's fog. */
  changeFog: method(
    'project:fog-change',
    (path: string, change: FogChange) => one({ path, change }),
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
} as const;
