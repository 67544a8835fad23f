/**
 * Lists the folders of a workspace for the file tree, a level at a time, and all its openable files up to a limit.
 * A folder that can't be read is an answer, and nothing outside the root is ever listed.
 */

import { readdir, realpath } from 'node:fs/promises';
import { isAbsolute, join, relative, resolve } from 'node:path';
import { mayFail } from '../../core/app/faults.ts';
import { isPathSafelyInside, toPosix } from '../../core/project/paths.ts';
import {
  compareNames,
  type DirEntry,
  type DirListing,
  joinRel,
  LIST_MAX_DEPTH,
  LIST_MAX_FILES,
  type ProjectFileItem,
  type ProjectFiles,
  type RawEntry,
  shownType,
} from '../../core/project/shown-entries.ts';
import { extensionOf } from '../../core/text/file-types.ts';

type ListFolder = (path: string) => Promise<readonly RawEntry[]>;

const listFolder: ListFolder = (path) => readdir(path, { withFileTypes: true });

/** The openable children of one folder, folders first. The caller has made sure that the folder may be shown. */
export async function listDirEntries(
  folder: string,
  { relPrefix = '', list = listFolder }: { readonly relPrefix?: string; readonly list?: ListFolder } = {},
): Promise<DirListing> {
  let found: readonly RawEntry[];
  try {
    found = await list(folder);
  } catch (error) {
    const { code } = error as NodeJS.ErrnoException;
    return { status: code === 'EACCES' || code === 'EPERM' ? 'denied' : 'error', entries: [] };
  }
  const entries = found.flatMap((entry): DirEntry[] => {
    const type = shownType(entry);
    return type ? [{ name: entry.name, type, rel: joinRel(relPrefix, entry.name) }] : [];
  });
  entries.sort((a, b) => (a.type === b.type ? compareNames(a.name, b.name) : a.type === 'dir' ? -1 : 1));
  return { status: 'ok', entries };
}

/** Lists a folder named relative to the root, unless the name or a link leads out of the root. */
export async function listInsideRoot(root: string, dir: unknown): Promise<DirListing> {
  const relPrefix = typeof dir === 'string' ? dir.replace(/^\/+|\/+$/g, '') : '';
  const folder = resolve(root, relPrefix);
  const way = relative(root, folder);
  if (way.startsWith('..') || isAbsolute(way)) return { status: 'denied', entries: [] };
  const realRoot = await realpath(root).catch(mayFail);
  if (realRoot === null) return { status: 'denied', entries: [] };
  const realFolder = await realpath(folder).catch(mayFail);
  if (realFolder === null) return { status: 'error', entries: [] };
  const holdsAll = toPosix(realRoot) === '';
  if (!holdsAll && !isPathSafelyInside(realRoot, realFolder)) return { status: 'denied', entries: [] };
  return listDirEntries(realFolder, { relPrefix });
}

/** Every openable file below the root, depth first, one folder after another. */
export async function listProjectFiles(root: string): Promise<ProjectFiles> {
  const items: ProjectFileItem[] = [];
  let truncated = false;

  async function walk(folder: string, rel: string, level: number): Promise<void> {
    const found = await listFolder(folder).catch(() => []);
    for (const entry of [...found].sort((a, b) => compareNames(a.name, b.name))) {
      const { name } = entry;
      const type = shownType(entry);
      if (type === 'dir' && level < LIST_MAX_DEPTH) {
        await walk(join(folder, name), joinRel(rel, name), level + 1);
      } else if (type === 'file') {
        if (items.length < LIST_MAX_FILES)
          items.push({ rel: joinRel(rel, name), name, ext: extensionOf(name) });
        else truncated = true;
      }
      if (truncated) return;
    }
  }

  await walk(root, '', 0);
  return { items, truncated };
}
