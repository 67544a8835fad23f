/**
 * The workspace root of each window and the stores its files belong to. Windows on one root share one store, which knows what
 * its files hold. It is forgotten once no window uses it any more; its queued writes still complete.
 */

import { dirname } from 'node:path';
import type { PageId } from '../../bridge/transport.ts';
import { isPathWithin, relativeInProject } from '../../core/project/paths.ts';
import { PageRecords, type Part } from '../windows/records.ts';
import type { StoreOptions } from './frame.ts';
import { type FileRecords, OpenFiles } from './records.ts';
import { StateFolders } from './state-folders.ts';
import { openProject, type ProjectStore } from './store.ts';

export interface SharedStore {
  readonly store: ProjectStore;
  /** The windows that use it, and whether each has done so since it opened its last file. */
  readonly windows: Map<PageId, boolean>;
}

export interface Workspaces {
  /** Each root exactly as it was chosen. */
  readonly windowProjectRoot: Part<string>;
  readonly projectStores: ReadonlyMap<string, SharedStore>;
  /** The window's root, else the file's folder; changes nothing. */
  effectiveRootFor(page: PageId, path?: string | null): string | null;
  /** To be called after a file was opened: keeps a root that holds it, else moves the window to the file's folder. */
  ensureWorkspaceRootFor(page: PageId, path?: string | null): string | null;
  /** The store of the window's root, else of the file's folder: new records of the file go there. */
  projectStoreForWindow(page: PageId, path: string): ProjectStore;
  /** What is kept about a file, wherever it lies. */
  recordsOf(page: PageId, path: string): FileRecords;
  /** The `fileIdentityKey` of a file that a window shows, as it was when the file was read last. Its disk isn't asked. */
  identityOf(path: string): string | undefined;
  /** To be called after a file was read anew: a link may lead elsewhere by now. Nobody waits for the answer of its disk. */
  readAgain(path: string): void;
  /** To be called before lines that move in a file move its stored fog. */
  moveFog(path: string): void;
  /** What the window tells of the file's fog means the lines of before. */
  hasOldFog(page: PageId, path: string): boolean;
  fogRead(page: PageId, path: string): void;
  /** The window has closed its file. */
  leaveFile(page: PageId): void;
  /** To be called after records were written otherwise: where those of open files lie is asked anew. */
  lookAgain(): void;
  storeOfRoot(page: PageId, root: string | null): ProjectStore;
  /** A window that closed still has its late requests answered, but holds no store any more. */
  releaseWindowStores(page: PageId): void;
}

export function createWorkspaces(options: StoreOptions, records = new PageRecords()): Workspaces {
  const windowProjectRoot = records.lastingPart<string>();
  const projectStores = new Map<string, SharedStore>();
  const closed = new Set<PageId>();
  const stateFolders = new StateFolders(options.userDataDir);
  const storeOptions = { ...options, onStateWritten: (root: string) => stateFolders.note(root) };

  function storeOfRoot(page: PageId, root: string | null): ProjectStore {
    const key = storeCacheKey(root);
    const shared = projectStores.get(key) ?? { store: openProject(root, storeOptions), windows: new Map() };
    if (!closed.has(page)) {
      shared.windows.set(page, true);
      projectStores.set(key, shared);
    }
    return shared.store;
  }

  function rootFor(page: PageId, path: string): string | null {
    const roots = [windowProjectRoot.get(page), dirname(path)];
    return roots.find((root) => root !== undefined && holds(root, path)) ?? null;
  }

  const openFiles = new OpenFiles({
    now: options.now ?? Date.now,
    rootFor,
    storeOfRoot,
    hasState: (root) => stateFolders.has(root),
  });

  function releaseStore(page: PageId, key: string, { windows }: SharedStore): void {
    if (windows.delete(page) && windows.size === 0) projectStores.delete(key);
  }

  /** The window has opened a file. What it has not asked for the one before belongs to folders that it has left. */
  function releaseUnusedStores(page: PageId): void {
    for (const [key, shared] of projectStores) {
      if (shared.windows.get(page)) shared.windows.set(page, false);
      else releaseStore(page, key, shared);
    }
  }

  function releaseWindowStores(page: PageId): void {
    closed.add(page);
    openFiles.leave(page);
    for (const [key, shared] of projectStores) releaseStore(page, key, shared);
  }
  records.onEnd(releaseWindowStores);

  return {
    windowProjectRoot,
    projectStores,
    storeOfRoot,
    effectiveRootFor: (page, path) => windowProjectRoot.get(page) ?? (path ? dirname(path) : null),
    ensureWorkspaceRootFor(page, path) {
      const root = windowProjectRoot.get(page) ?? null;
      if (path) {
        openFiles.leave(page);
        releaseUnusedStores(page);
      }
      if (!path || (root !== null && holds(root, path))) return root;
      const folder = dirname(path);
      windowProjectRoot.set(page, folder);
      return folder;
    },
    projectStoreForWindow: (page, path) => storeOfRoot(page, rootFor(page, path)),
    recordsOf: (page, path) => openFiles.recordsOf(page, path, !closed.has(page)),
    identityOf: (path) => openFiles.identityOf(path),
    readAgain: (path) => void openFiles.readAgain(path),
    moveFog: (path) => openFiles.moveFog(path),
    hasOldFog: (page, path) => openFiles.hasOldFog(page, path),
    fogRead: (page, path) => openFiles.fogRead(page, path),
    leaveFile: (page) => openFiles.leave(page),
    lookAgain: () => openFiles.lookAgain(),
    releaseWindowStores,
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
