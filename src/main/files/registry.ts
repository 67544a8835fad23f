/**
 * The open line files: one session a path, shared by all windows, and one view a window and path. A session lives while
 * a view or a comparison holds it. What is a fact of the file is asked of the session, what may differ between windows
 * of the view.
 */

import { IndexClosedError } from '../../bigfile/line-index.ts';
import type { ScanRunner } from '../../bigfile/scan/pass.ts';
import type { AllPushes } from '../../bridge/catalogue.ts';
import type { IndexedOpen } from '../../bridge/families/files.ts';
import type { ExtendReply } from '../../bridge/families/lines.ts';
import type { Pusher } from '../../bridge/handlers.ts';
import type { PageId } from '../../bridge/transport.ts';
import { messageOf } from '../../core/project/json.ts';
import { detectKind } from '../../parsers/kind.ts';
import { BigFileSession } from './session.ts';
import { FileView } from './view.ts';

export const MAX_VIEWS_PER_WINDOW = 8;

export interface RegistryContext {
  readonly handlers: Pusher;
  readonly logError: (message: string) => void;
  isPageAlive(page: PageId): boolean;
  /** Where whole-file scans run; default: in slices on this very thread. */
  readonly scanRunner?: ScanRunner | undefined;
}

export interface FileRegistry {
  readonly bigSessions: ReadonlyMap<string, BigFileSession>;
  /** Answers with the first screen at once and builds the index behind it. Fails when the file can't be read. */
  openBigFile(path: string, page?: PageId): IndexedOpen;
  /** Fails for a path that isn't open, like the next one. */
  viewOf(page: PageId, path: string): FileView;
  sessionFor(path: string): BigFileSession;
  /** The window shows the file anew: rows that an earlier look at it has chosen are gone. */
  showWhole(page: PageId, path: string): void;
  /**
   * Takes up what was appended to an open file, and answers once all its lines are counted. Another file at the path
   * ends the filters of the old one.
   */
  extend(path: string): Promise<ExtendReply>;
  /**
   * Replaces the session of a path whose file is another one now, and moves the views to the new one without their
   * rows. On failure the old session stays. `keepEncoding`: a person's choice outlasts the application's own save.
   */
  rebuildSession(path: string, options?: { readonly keepEncoding?: boolean }): BigFileSession;
  /** For a holder that isn't a view: it has added itself to `refs`. */
  releaseSession(session: BigFileSession): void;
  sendToViewsOf<P extends keyof AllPushes>(path: string, channel: P, payload: AllPushes[P]): void;
  /** Of one path, or of all. */
  dropViews(page: PageId, path?: string): void;
  closeAll(): void;
}

export function createFileRegistry(ctx: RegistryContext): FileRegistry {
  const bigSessions = new Map<string, BigFileSession>();
  /** By window and path, the least recently used first. */
  const fileViews = new Map<PageId, Map<string, FileView>>();

  function sessionFor(path: string): BigFileSession {
    const session = bigSessions.get(path);
    if (!session || session.closed) throw new Error('文件尚未打开或已关闭');
    return session;
  }

  function viewOf(page: PageId, path: string): FileView {
    const session = sessionFor(path);
    // A late request of a closed window is answered, but nothing would release its view.
    if (!ctx.isPageAlive(page)) return new FileView(session);
    const views = fileViews.get(page) ?? new Map<string, FileView>();
    fileViews.set(page, views);
    let view = views.get(path);
    if (!view) {
      view = new FileView(session);
      session.refs++;
    }
    views.delete(path);
    views.set(path, view);
    for (const oldest of views.keys()) {
      if (views.size <= MAX_VIEWS_PER_WINDOW) break;
      dropViews(page, oldest);
    }
    return view;
  }

  function dropViews(page: PageId, path?: string): void {
    const views = fileViews.get(page);
    for (const [each, view] of [...(views ?? [])]) {
      if (path !== undefined && each !== path) continue;
      views!.delete(each);
      view.invalidateFilter();
      releaseSession(view.session);
    }
    if (views?.size === 0) fileViews.delete(page);
  }

  function releaseSession(session: BigFileSession): void {
    session.refs--;
    if (session.refs > 0) return;
    session.close();
    if (bigSessions.get(session.path) === session) bigSessions.delete(session.path);
  }

  function* viewsOf(path: string): Generator<readonly [PageId, FileView]> {
    for (const [page, views] of fileViews) {
      const view = views.get(path);
      if (view) yield [page, view];
    }
  }

  function rebuildSession(path: string, { keepEncoding = false } = {}): BigFileSession {
    const old = bigSessions.get(path);
    const encoding = keepEncoding && old?.userChosenEncoding ? old.encoding : undefined;
    const session = new BigFileSession(path, { encoding, runner: ctx.scanRunner });
    old?.close();
    bigSessions.set(path, session);
    for (const [, view] of viewsOf(path)) {
      view.session = session;
      view.invalidateFilter();
      session.refs++;
    }
    return session;
  }

  function sendToViewsOf<P extends keyof AllPushes>(path: string, channel: P, payload: AllPushes[P]): void {
    for (const [page] of viewsOf(path)) ctx.handlers.push(page, channel, payload);
  }

  function startBuild(session: BigFileSession): void {
    const { path } = session;
    session
      .buildIndex((progress) => sendToViewsOf(path, 'bigfile:index-progress', { path, ...progress }))
      .then((result) => sendToViewsOf(path, 'bigfile:index-done', { path, ...result }))
      .catch((error) => {
        if (error instanceof IndexClosedError) return;
        ctx.logError(`[bigfile] 建索引失败：${messageOf(error)}`);
        sendToViewsOf(path, 'bigfile:index-error', { path, message: messageOf(error) });
      });
  }

  return {
    bigSessions,
    sessionFor,
    viewOf,
    dropViews,
    releaseSession,
    rebuildSession,
    sendToViewsOf,
    showWhole: (page, path) => void fileViews.get(page)?.get(path)?.resetTableView(),

    openBigFile(path, page) {
      let session = bigSessions.get(path);
      if (!session || session.closed || session.extend().truncated) session = rebuildSession(path);
      // Before the build: its first progress is for this window too.
      if (page !== undefined) viewOf(page, path);
      // When its window has closed before the request came, nobody needs an index.
      const isWanted = page === undefined || session.refs > 0;
      // First, so that the answer already tells how many lines a small file has.
      if (isWanted) startBuild(session);
      const meta = session.open();
      if (!isWanted) releaseSession(session);
      const kind = detectKind(session.name) === 'table' ? 'table' : 'text';
      return { ...meta, kind, channel: 'indexed' };
    },

    async extend(path) {
      const session = sessionFor(path);
      const { index } = session;
      const before = index.lineCount;
      const { grew, truncated } = session.extend();
      if (truncated) for (const [, view] of viewsOf(path)) view.invalidateFilter();
      else if (!index.complete) {
        if (!session.building) startBuild(session);
        await session.buildIndex();
      }
      const { lineCount } = index;
      return { grew, addedLines: grew ? lineCount - before : 0, truncated, lineCount };
    },

    closeAll() {
      for (const session of bigSessions.values()) session.close();
      bigSessions.clear();
      fileViews.clear();
    },
  };
}
