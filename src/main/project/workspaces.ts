/**
 * The workspace root of each window and the stores its files belong to. Windows on one root share one store; a
 * store is forgotten when the last window that used it has closed, its queued writes still complete.
 */

import { dirname } from 'node:path';
import type { PageId } from '../../bridge/transport.ts';
import { isPathWithin, relativeInProject } from '../../core/project/paths.ts';
import type { StoreOptions } from './frame.ts';
import { openProject, type ProjectStore } from './store.ts';

export interface SharedStore {
  readonly store: ProjectStore;
  readonly windows: Set<PageId>;
}

export interface Workspaces {
  /** Each root exactly as it was chosen. */
  readonly windowProjectRoot: Map<PageId, string>;
  readonly projectStores: ReadonlyMap<string, SharedStore>;
  /** The window's root, else the file's folder; changes nothing. */
  effectiveRootFor(page: PageId, path?: string | null): string | null;
  /** After a file was opened: keeps a root that holds it, else moves the window to the file's folder. */
  ensureWorkspaceRootFor(page: PageId, path?: string | null): string | null;
  /** The store that keeps what belongs to this file; never moves the window's root. */
  projectStoreForWindow(page: PageId, path: string): ProjectStore;
  /** The same, to read from: once it holds what windows, also one that just closed, are still saving. */
  savedStoreForWindow(page: PageId, path: string): Promise<ProjectStore>;
  storeOfRoot(page: PageId, root: string | null): ProjectStore;
  /** A window that closed still has its late requests answered, but holds no store any more. */
  releaseWindowStores(page: PageId): void;
}

export function createWorkspaces(options: StoreOptions): Workspaces {
  const windowProjectRoot = new Map<PageId, string>();
  const projectStores = new Map<string, SharedStore>();
  const closed = new Set<PageId>();

  function storeOfRoot(page: PageId, root: string | null): ProjectStore {
    const key = storeCacheKey(root);
    const shared = projectStores.get(key) ?? { store: openProject(root, options), windows: new Set() };
    if (!closed.has(page)) {
      shared.windows.add(page);
      projectStores.set(key, shared);
    }
    return shared.store;
  }

  function projectStoreForWindow(page: PageId, path: string): ProjectStore {
    const roots = [windowProjectRoot.get(page), dirname(path)];
    return storeOfRoot(page, roots.find((root) => root !== undefined && holds(root, path)) ?? null);
  }

  return {
    windowProjectRoot,
    projectStores,
    storeOfRoot,
    effectiveRootFor: (page, path) => windowProjectRoot.get(page) ?? (path ? dirname(path) : null),
    ensureWorkspaceRootFor(page, path) {
      const root = windowProjectRoot.get(page) ?? null;
      if (!path || (root !== null && holds(root, path))) return root;
      const folder = dirname(path);
      windowProjectRoot.set(page, folder);
      return folder;
    },
    projectStoreForWindow,
    async savedStoreForWindow(page, path) {
      const store = projectStoreForWindow(page, path);
      await store.changesDone();
      return store;
    },
    releaseWindowStores(page) {
      closed.add(page);
      for (const [key, { windows }] of projectStores) {
        if (windows.delete(page) && windows.size === 0) projectStores.delete(key);
      }
    },
  };
}

/**
 * A root that gives the file no key could keep nothing about it. That is so for the root "/", and for a folder that
 * differs in letter case alone where case matters.
 */
function holds(root: string, path: string): boolean {
  return isPathWithin(path, root) && Boolean(relativeInProject(root, path));
}

/** Only the drive letter is folded. */
export function storeCacheKey(root: string | null): string {
  if (root === null) return '__loose__';
  return /^[A-Z]:/.test(root) ? root[0]!.toLowerCase() + root.slice(1) : root;
}
