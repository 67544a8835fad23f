/** What a folder listing shows, and in which order: folders a person made and files the reader features. */

import { isOpenable } from '../text/file-types.ts';
import { PROJECT_DIR } from './stored-files.ts';

export interface DirEntry {
  readonly name: string;
  readonly type: 'dir' | 'file';
  /** Relative to the workspace root, with forward slashes. */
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

export interface ProjectFiles {
  readonly items: readonly ProjectFileItem[];
  /** Openable files were left out because there are too many. */
  readonly truncated: boolean;
}

/** Files of a workspace that are listed at most. */
export const LIST_MAX_FILES = 2000;
/** Levels of folders that are listed for it; the root is level 0. */
export const LIST_MAX_DEPTH = 6;

/** The second picture comes before the tenth, and Chinese names stand by their sound, whatever the system's language. */
export const compareNames = new Intl.Collator('zh-CN', { numeric: true }).compare;

const SKIPPED_DIRS: ReadonlySet<string> = new Set([
  PROJECT_DIR,
  '.git',
  'node_modules',
  '.tmp',
  '.svn',
  '.hg',
]);

/** A directory entry as the file system gives it, its own kind told without following a link. */
export interface RawEntry {
  readonly name: string;
  isDirectory(): boolean;
  isFile(): boolean;
}

/** Null for what is never shown: hidden and tool folders, other files, links, devices. */
export function shownType(entry: RawEntry): DirEntry['type'] | null {
  const { name } = entry;
  if (entry.isDirectory()) return name.startsWith('.') || SKIPPED_DIRS.has(name) ? null : 'dir';
  return entry.isFile() && isOpenable(name) ? 'file' : null;
}

export function joinRel(folder: string, name: string): string {
  return folder ? `${folder}/${name}` : name;
}
