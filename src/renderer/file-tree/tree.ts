/**
 * What the file tree knows of one workspace folder, and the rows that follow from it. Every root gets a record of its own,
 * so a listing that comes late stays with the root it was asked for.
 */

import type { DirEntry, DirListing } from '../../core/project/shown-entries.ts';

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
  /** Counted from 1, among the `siblings`: those of its folder that show. */
  readonly position: number;
  readonly siblings: number;
  readonly isExpanded: boolean;
  /** What a filter looks for in the name; "" without one. */
  readonly query: string;
}

/** Says below an expanded folder why nothing else is there. */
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

/** All rows of the list, from top to bottom. Which one is selected changes none of them. */
export function treeItems(tree: Tree): TreeItem[] {
  return itemsIn(tree, '', 0, queryOf(tree));
}

/** What is to be said below so many rows, or in their place; "" for nothing. */
export function wordsBelow(tree: Tree, rows: number): string {
  if (tree.root === null) return '还没有打开文件夹';
  const root = tree.loaded.get('');
  if (!root) return '加载中…';
  if (root.status !== 'ok') return troubleOf(root);
  if (queryOf(tree) !== '') return (rows === 0 ? NOTHING_FOUND : STILL_TO_COME)[tree.scan];
  return rows === 0 ? troubleOf(root) : '';
}

const NOTHING_FOUND = {
  none: '没有匹配的文件',
  running: '正在检索…',
  truncated: '没有匹配的文件（检索已达上限，展开目录后再试）',
} as const;

const STILL_TO_COME = {
  none: '',
  running: '正在检索其余目录…',
  truncated: `只检索了前 ${FT_FILTER_MAX_DIRS} 个目录，深层可能未包含`,
} as const;

/** The rows in a folder; with a query, files by their name and the folders that lead to them, as far as they are listed. */
function itemsIn(tree: Tree, folder: string, depth: number, query: string): TreeItem[] {
  const all = tree.loaded.get(folder)?.entries ?? [];
  const shown = all
    .map((entry) => ({ entry, below: itemsBelow(tree, entry, depth + 1, query) }))
    .filter(({ entry, below }) =>
      entry.type === 'file' ? entry.name.toLowerCase().includes(query) : query === '' || below.length > 0,
    );
  return shown.flatMap(({ entry, below }, index): TreeItem[] => {
    const isExpanded = entry.type === 'dir' && tree.expanded.has(entry.rel);
    const place = { depth, position: index + 1, siblings: shown.length };
    return [{ kind: 'entry', entry, ...place, isExpanded, query }, ...below];
  });
}

const NOTHING: readonly TreeItem[] = [];

function itemsBelow(tree: Tree, { type, rel }: DirEntry, depth: number, query: string): readonly TreeItem[] {
  if (type === 'file') return NOTHING;
  if (query !== '') return itemsIn(tree, rel, depth, query);
  const listing = tree.expanded.has(rel) && tree.loaded.get(rel);
  if (!listing) return NOTHING;
  const hasEntries = listing.status === 'ok' && listing.entries.length > 0;
  return hasEntries ? itemsIn(tree, rel, depth, query) : [{ kind: 'note', text: troubleOf(listing), depth }];
}

function troubleOf({ status }: DirListing): string {
  if (status === 'denied') return '无权限';
  return status === 'ok' ? '空目录' : '目录不可读';
}
