/**
 * What a page can ask about its window's workspace and about what is kept for a file. The window is known from the
 * request itself: no page names a window, a root or a store.
 */

import { stat } from 'node:fs/promises';
import type { PageId } from '../../bridge/transport.ts';
import { JsonText } from '../../bridge/wire/json-text.ts';
import { mayFail, messageOf } from '../../core/app/faults.ts';
import type { ReadingPosition } from '../../core/project/positions.ts';
import type { ProjectSettings } from '../../core/project/settings.ts';
import type { DirListing } from '../../core/project/shown-entries.ts';
import { entryOf } from '../../core/project/stored-json.ts';
import type { RunFileWork } from '../files/file-work.ts';
import type { FileService } from '../files/service.ts';
import type { Part } from '../windows/records.ts';
import { type ImportContext, registerImportChannels } from './import-channels.ts';
import { listProjectFiles } from './list-folders.ts';
import { openProject, type ProjectStore } from './store.ts';

/**
 * What the channels need from the rest of the main process. Window state is held in maps keyed by
 * page id, so handlers get from the request's page to its root and file without asking the page.
 */
export interface ProjectContext extends ImportContext {
  /** The file each window shows. */
  readonly windowActiveFile: Part<string>;
  readonly files: Pick<FileService, 'cancelOpen' | 'releaseFilesOf'>;
  readonly fileWork: RunFileWork;
  /** Notes for the next start what the window shows. */
  recordWindowActivity(page: PageId, path?: string | null, position?: ReadingPosition | null): Promise<void>;
}

export function registerProjectChannels(ctx: ProjectContext): void {
  registerWorkspaceChannels(ctx);
  registerAnnotationChannels(ctx);
  registerReadingChannels(ctx);
  registerImportChannels(ctx);
}

const DONE = { ok: true } as const;

function registerWorkspaceChannels(ctx: ProjectContext): void {
  const { handle } = ctx.handlers;
  const roots = ctx.workspaces.windowProjectRoot;

  // Needs the root alone, so it works for a window that has a folder but no file open.
  async function settingsOf(root: string): Promise<ProjectSettings> {
    return (await openProject(root, ctx).readProject()).project;
  }

  handle('open-folder', async (page) => {
    const root = await ctx.pickFolder(page);
    // A cancelled dialog changes nothing: the window keeps the root it had. An error from the
    // dialog goes on to the page.
    if (!root) return null;
    roots.set(page, root);
    // Not awaited, so that the page gets its folder without waiting for the record, and a failure
    // to write it doesn't turn the reply into an error.
    ctx.recordWindowActivity(page).catch(mayFail);
    return { root, name: nameOf(root), files: [] };
  });

  handle('project:info', async (page) => {
    const root = roots.get(page);
    if (root === undefined) return { root: null };
    return { root, name: nameOf(root), project: await settingsOf(root) };
  });

  handle('project:open-recent', async (page, { root }) => {
    // The test is on the text, so a folder with two dots inside its name is refused too.
    if (!root || typeof root !== 'string' || root.includes('..')) return { ok: false, error: 'invalid-root' };
    // A failed stat leaves no status, whatever the reason, and is answered as 'not-found'. The
    // root is set after both checks, so a refused folder leaves the window where it was.
    const status = await stat(root).catch(mayFail);
    if (!status) return { ok: false, error: 'not-found' };
    if (!status.isDirectory()) return { ok: false, error: 'not-directory' };
    roots.set(page, root);
    return { ok: true, root, name: nameOf(root), project: await settingsOf(root) };
  });

  handle('project:close-file', async (page) => {
    // A slower open that is still under way must not bring its file back as the window's.
    ctx.files.cancelOpen(page);
    ctx.files.releaseFilesOf(page);
    ctx.windowActiveFile.delete(page);
    ctx.workspaces.leaveFile(page);
    // The root outlives the file, so the window's record is written anew without a path. A window
    // that has no root either is not recorded here.
    if (roots.has(page)) await ctx.recordWindowActivity(page).catch(mayFail);
    return DONE;
  });

  // Forgets the root and the active file. Opens under way and held files are the concern of
  // close-file, which this handler doesn't call.
  handle('project:close-root', (page) => {
    roots.delete(page);
    ctx.windowActiveFile.delete(page);
    return DONE;
  });

  handle('project:list-files', async (page) => {
    const root = roots.get(page);
    return root === undefined ? { root: null, files: [] } : { root, files: await listProjectFiles(root) };
  });

  handle('project:list-dir', async (page, { dir }) => {
    const root = roots.get(page);
    if (root === undefined) return { status: 'no-project', entries: [] };
    // The result of the file work is passed on wrapped as JSON text. The double cast merely
    // satisfies the declared reply type: the value has no status or entries to read on this side.
    return new JsonText(await ctx.fileWork('list', root, dir)) as unknown as DirListing;
  });
}

/** The root's last part; a root that ends with a separator is its own name. */
function nameOf(root: string): string {
  // Splits at both kinds of separator: '/home/books' and 'C:\books' both give 'books'. For
  // '/home/books/' the last part is empty, so the whole root is returned.
  return root.split(/[/\\]/).at(-1) || root;
}

const INVALID_PATH = { ok: false, error: 'invalid-path' } as const;
const INVALID_ARGS = { ok: false, error: 'invalid-args' } as const;

function registerAnnotationChannels({ handlers: { handle }, workspaces }: ProjectContext): void {
  // Finds the records for this window and file and runs use on them. The callbacks take their path
  // from recordsOf and not from the request; the parameter of the same name hides the outer one so
  // that the two can't be mixed up.
  const marksOf = <Reply>(
    page: PageId,
    path: string,
    use: (store: ProjectStore, path: string) => Promise<Reply>,
  ) => workspaces.recordsOf(page, path)('annotations', use);

  // An empty path gets a reply in the shape the page expects: an empty list for loading, an error
  // for the writing channels.
  handle('project:annotations-load', (page, { path }) =>
    path ? marksOf(page, path, (store, path) => store.readAnnotations(path)) : { list: [], state: 'none' },
  );
  handle('project:annotations-save', (page, { path, list, baseRev }) =>
    path ? marksOf(page, path, (store, path) => store.writeAnnotations(path, list, baseRev)) : INVALID_PATH,
  );
  handle('project:merge-annotations', (page, { path, remoteList, remoteRev, localList }) =>
    path
      ? marksOf(page, path, (store, path) => store.mergeAnnotations(path, remoteList, remoteRev, localList))
      : INVALID_PATH,
  );
  // The ?? also turns a null from the page into 0, which the store's default parameter would not
  // do, as it applies to undefined alone.
  handle('project:annotation-add', (page, { path, annotation, baseRev, operationId }) =>
    path && annotation
      ? marksOf(page, path, (store, path) => store.addAnnotation(path, annotation, baseRev ?? 0, operationId))
      : INVALID_ARGS,
  );
  // A missing patch becomes an empty one, so the store is given an object in either case.
  handle('project:annotation-update', (page, { path, id, patch, baseRev, operationId }) =>
    path && id
      ? marksOf(page, path, (store, path) =>
          store.updateAnnotation(path, id, patch ?? {}, baseRev ?? 0, operationId),
        )
      : INVALID_ARGS,
  );
  handle('project:annotation-delete', (page, { path, id, baseRev, operationId }) =>
    path && id
      ? marksOf(page, path, (store, path) => store.deleteAnnotation(path, id, baseRev ?? 0, operationId))
      : INVALID_ARGS,
  );
}

function registerReadingChannels({ handlers: { handle }, workspaces, logError }: ProjectContext): void {
  const { recordsOf } = workspaces;

  handle('project:view-load', async (page, { path }) => {
    if (!path) return null;
    return recordsOf(page, path)('views', async (store, path) => {
      const key = store.viewKeyFor(path);
      // Waiting for pending changes first means that the entry and the revision include them. The
      // page sends this revision back as base when it saves, and one taken too early would cause a
      // conflict with a write that was already queued.
      if (!key) return null;
      // Other files' entries stand there too, and the revision covers them all.
      await store.changesDone();
      const { map, rev } = await store.readViews();
      return { entry: entryOf(map, key), base: rev };
    });
  });
  // A missing entry is passed on as null. The base is the revision from view-load, by which the
  // store can tell that another window has saved in the meantime.
  handle('project:view-save', (page, { path, entry, base }) =>
    path
      ? recordsOf(page, path)('views', (store, path) => store.writeView(path, entry ?? null, base))
      : false,
  );
  // Asks the window's project store directly and not through recordsOf, since the style belongs to
  // the project's settings and not to the records of one file.
  handle('project:style-load', async (page, { path }) =>
    path ? (await workspaces.projectStoreForWindow(page, path).readProject()).project.style : null,
  );
  handle('project:fog-load', (page, { path }) => {
    if (!path) return null;
    // Notes that this window is reading the current fog. After a move of the lines, its changes
    // are dropped by fog-change until this has happened.
    workspaces.fogRead(page, path);
    return recordsOf(page, path)('fog', (store, path) => store.readFog(path));
  });
  handle('project:fog-save', (page, { path, blob }) =>
    path ? recordsOf(page, path)('fog', (store, path) => store.writeFog(path, blob ?? null)) : false,
  );
  handle('project:fog-change', (page, { path, change }) => {
    if (!path) return false;
    // Sent before the window has heard that another one has moved the lines: it will read what is stored by now.
    if (workspaces.hasOldFog(page, path)) return true;
    return recordsOf(page, path)('fog', (store, path) => store.changeFog(path, change));
  });
  handle('project:position-load', (page, { path }) =>
    path ? recordsOf(page, path)('positions', (store, path) => store.readPosition(path)) : null,
  );
  // Reports a failed save as { ok: false } and logs it, so the page's call doesn't reject. The
  // await inside the try is needed for that: a promise returned as it is would reject outside the
  // catch.
  handle('project:position-save', async (page, { path, position }) => {
    if (!path) return { ok: false };
    try {
      const reply = await recordsOf(page, path)('positions', (store, path) =>
        store.writePosition(path, position ?? null),
      );
      // The store's reply can be falsy, and that counts as not saved.
      return { ok: reply ? reply.ok : false };
    } catch (error) {
      logError(`[positions] 保存失败：${messageOf(error)}`);
      return { ok: false };
    }
  });
}
