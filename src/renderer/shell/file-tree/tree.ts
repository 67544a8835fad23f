/**
 * What the file tree knows of one workspace folder, and the rows that follow from it. Every root gets a record of its own,
 * so a listing that comes late stays with the root it was asked for.
 */

import type { DirEntry, DirListing } from '../../../core/project/listing.ts';

/** Folders that one filter scan reads, and how far below the root. */
export const FT_FILTER_MAX_DIRS = 240;
export const FT_FILTER_MAX_DEPTH = 8;

/** Paths are relative to the root, with forward slashes; "" is the root itself. */
export interface Tree {
  /** In the platform's own form; null for no workspace. */
  readonly root: string | null;
  readonly expanded: Set<string>;
  /** Complete listings; one that is still on its way is missing. */
  readonly loaded: Map<string, DirListing>;
  selected: string | null;
  /** As typed. */
  filter: string;
  scan: 'none' | 'running' | 'truncated';
}

export interface EntryItem {
  readonly kind: 'entry';
  readonly entry: DirEntry;
  readonly depth: number;
  readonly isExpanded: boolean;
  readonly isSelected: boolean;
  /** What a filter looks for in the name; "" without one. */
  readonly query: string;
}

export interface NoteItem {
  readonly kind: 'note';
  readonly text: string;
  readonly depth: number;
}

export type TreeItem = EntryItem | NoteItem;

export function createTree(root: string | null): Tree {
  return {
    root,
    expanded: new Set(),
    loaded: new Map(),
    selected: null,
    filter: '',
    scan: 'none',
  };
}

export function queryOf(tree: Tree): string {
  return tree.filter.trim().toLowerCase();
}

/** Everything the list shows, from top to bottom. */
export function treeItems(tree: Tree): TreeItem[] {
  if (tree.root === null) return [];
  const root = tree.loaded.get('');
  if (!root) return [note('加载中…')];
  if (root.status !== 'ok') return [note(troubleOf(root))];

  const query = queryOf(tree);
  const rows = query === '' ? expandedRows(tree, '', 0) : matchingRows(tree, query, '', 0);
  if (rows.length === 0) return [note(query === '' ? '空目录' : NOTHING_FOUND[tree.scan])];
  const rest = query === '' ? null : STILL_TO_COME[tree.scan];
  return rest === null ? rows : [...rows, note(rest)];
}

const NOTHING_FOUND = {
  none: '没有匹配的文件',
  running: '正在检索…',
  truncated: '没有匹配的文件（检索已达上限，展开目录后再试）',
} as const;

const STILL_TO_COME = {
  none: null,
  running: '正在检索其余目录…',
  truncated: `只检索了前 ${FT_FILTER_MAX_DIRS} 个目录，深层可能未包含`,
} as const;

function expandedRows(tree: Tree, folder: string, depth: number): TreeItem[] {
  return entriesOf(tree, folder).flatMap((entry) => {
    const row = rowOf(tree, entry, depth, '');
    if (!row.isExpanded) return [row];
    const listing = tree.loaded.get(entry.rel);
    const trouble = listing && (listing.status !== 'ok' || listing.entries.length === 0);
    if (trouble) return [row, note(troubleOf(listing), depth + 1)];
    return [row, ...expandedRows(tree, entry.rel, depth + 1)];
  });
}

/** Files by their name, and the folders that lead to them, as far as the listings are there. */
function matchingRows(tree: Tree, query: string, folder: string, depth: number): TreeItem[] {
  return entriesOf(tree, folder).flatMap((entry) => {
    const row = rowOf(tree, entry, depth, query);
    if (entry.type === 'file') return entry.name.toLowerCase().includes(query) ? [row] : [];
    const inside = matchingRows(tree, query, entry.rel, depth + 1);
    return inside.length > 0 ? [row, ...inside] : [];
  });
}

function entriesOf(tree: Tree, folder: string): readonly DirEntry[] {
  return tree.loaded.get(folder)?.entries ?? [];
}

function rowOf(tree: Tree, entry: DirEntry, depth: number, query: string): EntryItem {
  const isExpanded = entry.type === 'dir' && tree.expanded.has(entry.rel);
  return { kind: 'entry', entry, depth, isExpanded, isSelected: entry.rel === tree.selected, query };
}

function note(text: string, depth = 0): NoteItem {
  return { kind: 'note', text, depth };
}

function troubleOf({ status }: DirListing): string {
  if (status === 'denied') return '无权限';
  return status === 'ok' ? '空目录' : '目录不可读';
}
