/**
 * Reads the folders of one workspace, each when it is needed, and keeps what the tree knows of them. A workspace that takes
 * its place gets another one: what comes late stays with the folders it was asked for.
 */

import { relativeInProject } from '../../core/project/paths.ts';
import type { DirListing } from '../../core/project/shown-entries.ts';
import { scanForFilter } from './scan-for-filter.ts';
import { createTree, queryOf, type Tree } from './tree.ts';

export interface FoldersWorld {
  listDir(root: string | null, rel: string): Promise<DirListing>;
  /** There is more, or something else, to show. */
  changed(folders: TreeFolders): void;
}

export class TreeFolders {
  readonly tree: Tree;
  readonly #world: FoldersWorld;
  #latestFilter = 0;

  constructor(root: string | null, world: FoldersWorld) {
    this.tree = createTree(root);
    this.#world = world;
    if (root !== null) void this.#open('');
  }

  toggle(rel: string): void {
    if (this.tree.expanded.delete(rel)) this.#changed();
    else {
      this.tree.expanded.add(rel);
      void this.#open(rel);
    }
  }

  /** Selects a file, and opens the folders that lead to it. False where it lies elsewhere. */
  async reveal(path: string): Promise<boolean> {
    const { root, expanded, loaded } = this.tree;
    const rel = root === null ? null : relativeInProject(root, path);
    if (!rel) return false;
    this.tree.selected = rel;
    const names = rel.split('/').slice(0, -1);
    const folders = names.map((_, depth) => names.slice(0, depth + 1).join('/'));
    const closed = folders.filter((folder) => !expanded.has(folder) || !loaded.has(folder));
    for (const folder of closed) {
      expanded.add(folder);
      await this.#fetch(folder);
    }
    if (closed.length > 0) this.#changed();
    return true;
  }

  /** Looks for files by their name, also in folders that nobody has opened; "" ends that. */
  filter(text: string): void {
    const turn = ++this.#latestFilter;
    this.tree.filter = text;
    void scanForFilter(this.tree, {
      fetchDir: (rel) => this.#fetch(rel),
      isWanted: () => turn === this.#latestFilter,
      onProgress: () => this.#changed(),
    });
  }

  /**
   * Other programs may have changed the folders. Those that show are read again, all others when they are opened. Rows
   * are drawn anew only for a change: a click that has begun on one still ends there.
   */
  async refresh(): Promise<void> {
    const { loaded, expanded } = this.tree;
    if (!loaded.has('')) return;
    const old = [...loaded.keys()];
    const folders = ['', ...expanded].filter((rel) => loaded.has(rel));
    const before = folders.map((rel) => loaded.get(rel)!);
    const listings = await Promise.all(folders.map((rel) => this.#listDir(rel)));
    const isChanged = !listings.every((listing, i) => isSameListing(listing, before[i]!));
    // What a filter has found stands in folders that nobody has opened.
    if (!isChanged && queryOf(this.tree) !== '') return;
    for (const rel of old) loaded.delete(rel);
    folders.forEach((rel, i) => void loaded.set(rel, listings[i]!));
    if (isChanged) this.filter(this.tree.filter);
  }

  async #open(rel: string): Promise<void> {
    this.#changed();
    await this.#fetch(rel);
    this.#changed();
  }

  /** One that is there is asked for again only by `refresh`, whatever it says. */
  async #fetch(rel: string): Promise<DirListing> {
    const known = this.tree.loaded.get(rel);
    if (known) return known;
    const listing = await this.#listDir(rel);
    this.tree.loaded.set(rel, listing);
    return listing;
  }

  #listDir(rel: string): Promise<DirListing> {
    return this.#world
      .listDir(this.tree.root, rel)
      .catch((): DirListing => ({ status: 'error', entries: [] }));
  }

  #changed(): void {
    this.#world.changed(this);
  }
}

function isSameListing(a: DirListing, b: DirListing): boolean {
  return (
    a.status === b.status &&
    a.entries.length === b.entries.length &&
    a.entries.every(({ rel, type }, i) => rel === b.entries[i]!.rel && type === b.entries[i]!.type)
  );
}
