/** What the page and the main process tell each other about a folder: its files, annotations, display entries, reading state. */

import type { Failure } from './files.ts';

/** What a read of a stored file reports with its data. */
export type ReadState = 'none' | 'empty' | 'ok' | 'legacy' | 'unsupported' | 'collision' | 'corrupted';

export interface DirEntry {
  readonly name: string;
  readonly type: 'dir' | 'file';
  /** Relative to the window's root, with forward slashes. */
  readonly rel: string;
}

export interface DirListing {
  readonly status: 'ok' | 'denied' | 'error' | 'no-project';
  readonly entries: readonly DirEntry[];
}

export interface ProjectFileItem {
  readonly rel: string;
  readonly name: string;
  readonly ext: string;
}

export type ProjectFilesReply =
  | {
      readonly root: string;
      readonly files: { readonly items: readonly ProjectFileItem[]; readonly truncated: boolean };
    }
  | { readonly root: null; readonly files: readonly [] };

/** The settings stored for a folder; other members of its file are kept untouched. */
export type ProjectSettings = Readonly<Record<string, unknown>>;

export interface Workspace {
  readonly root: string;
  readonly name: string;
  readonly project: ProjectSettings | null;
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

/** A highlight, underline or note; only the note may change later. The store keeps every field as it was given. */
export interface Annotation {
  readonly id: string;
  readonly [field: string]: unknown;
}

export interface AnnotationsReply {
  readonly list: readonly Annotation[];
  /** Look here first: in state "collision" the list belongs to another file. */
  readonly state: ReadState;
  readonly rel?: string;
  readonly rev?: number;
  readonly recentOps?: readonly unknown[];
}

export interface AnnotationConflict {
  readonly ok: false;
  readonly conflict: true;
  readonly currentRev: number;
  readonly currentList: readonly Annotation[];
}

export interface AnnotationRefusal {
  readonly ok: false;
  readonly conflict?: undefined;
  readonly error: string;
  readonly detail?: string;
  readonly currentRev?: number;
  readonly currentList?: readonly Annotation[];
}

/** false: the file system refused the write. */
export type AnnotationWriteReply<Extra = unknown> =
  ({ readonly ok: true; readonly rev: number } & Extra) | AnnotationConflict | AnnotationRefusal | false;

export interface MergeConflict {
  readonly originalId: string;
  readonly local: Annotation;
  readonly remote: Annotation;
}

export type BackupReply =
  { readonly ok: true; readonly file: string } | { readonly ok: false; readonly error?: string };

/** The stored per-file record of display options: a preset and only the values that differ from it. */
export interface ViewEntry {
  readonly preset?: string;
  readonly diff?: Readonly<Record<string, string>>;
  readonly [field: string]: unknown;
}

/** What the store answers to a load; the page's side keeps `base` and hands on the entry alone. */
export type ViewLoadReply =
  { readonly entry: ViewEntry | null; readonly base: string | null } | ViewEntry | null;

export type ViewSaveReply =
  | { readonly ok: true; readonly rev: string }
  | { readonly ok: false; readonly conflict: true; readonly currentRev: string; readonly error: 'stale-base' }
  | false;

/** Stored fog progress: flat rows of a key followed by pairs of range starts and ends. */
export type FogBlob = readonly (readonly number[])[];

export interface ImportReport {
  readonly annotations: {
    readonly imported: number;
    readonly skipped: number;
    readonly conflicts: number;
    readonly errors: readonly ImportError[];
  };
  readonly views: {
    readonly imported: number;
    readonly skipped: number;
    readonly errors: readonly ImportError[];
  };
}

export interface ImportError {
  readonly rel: string;
  readonly error: string;
}

export type PickSourceReply =
  | { readonly ok: true; readonly token: string }
  | { readonly ok: false; readonly canceled: true }
  | { readonly ok: false; readonly canceled?: undefined; readonly error: string };

export type ImportReply =
  { readonly ok: true; readonly report: ImportReport } | ({ readonly ok: false } & Failure);
