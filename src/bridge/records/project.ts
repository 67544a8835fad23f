/** What the page and the main process tell each other about a folder: its files, annotations, display entries, reading state. */

import type { AnnotationReply } from '../../core/project/annotation-writes.ts';
import type { ParsedAnnotations } from '../../core/project/annotations.ts';
import type { ImportReport } from '../../core/project/import.ts';
import type { ProjectFiles } from '../../core/project/listing.ts';
import type { ProjectSettings } from '../../core/project/settings.ts';
import type { ViewWriteReply } from '../../core/project/views.ts';
import type { StoredEntry as ViewEntry } from '../../core/view/presets.ts';
import type { Failure } from './files.ts';

export type { FogBlob } from '../../core/fog/blob.ts';
export type { MergeConflict, MergeResult } from '../../core/project/annotation-writes.ts';
export type { Annotation } from '../../core/project/annotations.ts';
export type { DirListing } from '../../core/project/listing.ts';
export type { ViewEntry };

export type ProjectFilesReply =
  | { readonly root: string; readonly files: ProjectFiles }
  | { readonly root: null; readonly files: readonly [] };

export interface Workspace {
  readonly root: string;
  readonly name: string;
  readonly project: ProjectSettings;
}

export type WorkspaceInfo = Workspace | { readonly root: null };
export type OpenFolderReply = {
  readonly root: string;
  readonly name: string;
  readonly files: readonly [];
} | null;
export type OpenRecentReply =
  | ({ readonly ok: true } & Workspace)
  | { readonly ok: false; readonly error: 'invalid-root' | 'not-directory' | 'not-found' };

export interface Done {
  readonly ok: true;
}

/** A read without a stored file has neither an identity nor a revision: a missing `rev` counts as 0. */
export type AnnotationsReply = Pick<ParsedAnnotations, 'list' | 'state'> & Partial<ParsedAnnotations>;

/** false: the file system refused the write. */
export type AnnotationWriteReply<Extra = unknown> = AnnotationReply<Extra> | false;

/** What the store answers to a load; the page's side keeps `base` and hands on the entry alone. */
export type ViewLoadReply =
  { readonly entry: ViewEntry | null; readonly base: string | null } | ViewEntry | null;

/** false: the file has no place in a project, or its entries can't be written. */
export type ViewSaveReply = ViewWriteReply | false;

export type BackupReply =
  { readonly ok: true; readonly file: string } | { readonly ok: false; readonly error?: string };

export type PickSourceReply =
  | { readonly ok: true; readonly token: string }
  | { readonly ok: false; readonly canceled: true }
  | { readonly ok: false; readonly canceled?: undefined; readonly error: string };

export type ImportReply =
  { readonly ok: true; readonly report: ImportReport } | ({ readonly ok: false } & Failure);
