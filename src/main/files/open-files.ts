/**
 * How windows look at the open line files: one view a window and path, each holding the path's session. What is a fact of
 * the file is asked of the session, what may differ between windows of the view.
 */

import { IndexClosedError, type LineIndex } from '../../bigfile/line-index.ts';
import type { OpenedFile } from '../../bigfile/opened-file.ts';
import type { readAsync } from '../../bigfile/reads.ts';
import type { ScanRunner } from '../../bigfile/scan/pass.ts';
import type { AllPushes } from '../../bridge/catalogue.ts';
import type { EncodingChange } from '../../bridge/families/encoding.ts';
import type { IndexedOpen, ReloadOptions } from '../../bridge/families/files.ts';
import type { OfView } from '../../bridge/families/in-force.ts';
import type { ExtendOptions, ExtendReply } from '../../bridge/families/lines.ts';
import type { Pusher } from '../../bridge/handlers.ts';
import type { PageId } from '../../bridge/transport.ts';
import { messageOf } from '../../core/app/faults.ts';
import type { Rows, RowsName } from '../../core/app/reading.ts';
import { sentenceOf } from '../../core/app/system-errors.ts';
import { PathMap } from '../../core/project/path-map.ts';
import { detectKind } from '../../core/text/domains.ts';
import type { EncodingId } from '../../core/text/encodings.ts';
import { PageRecords } from '../windows/records.ts';
import { FileView } from './file-view.ts';
import { createReadAhead, type ReadAhead } from './read-ahead.ts';
import type { BigFileSession } from './session.ts';
import { createSessions, type Hold, type Rewritten, type Sessions } from './sessions.ts';

export interface RegistryContext {
  readonly handlers: Pusher;
  readonly logError: (message: string) => void;
  isPageAlive(page: PageId): boolean;
  /** Without it the views end only where they are dropped by hand. */
  readonly records?: PageRecords | undefined;
  /** Where whole-file scans run; default: in slices on this very thread. */
  readonly scanRunner?: ScanRunner | undefined;
  /** With the event loop going on: the system's own, but for tests. */
  readonly read?: typeof readAsync;
}

export interface FileRegistry extends Pick<Sessions, 'isOpen' | 'sessionFor' | 'hold' | 'onChanged'> {
  /** To be called before a path is opened or read anew, so that no window waits for its disk meanwhile. */
  readonly readAhead: ReadAhead;
  /** Whatever the work's window does meanwhile, the file stays open until the work is done, and no longer. It is opened if it isn't. */
  whileHeld<Result>(path: string, work: (hold: Hold) => Result | Promise<Result>): Promise<Result>;
  /**
   * Answers with the first screen at once and builds the index behind it. Fails when the file can't be read. `file`: the one at the
   * path, where it was opened for this. `again`: reads it anew for everybody, though it may be open.
   */
  openBigFile(path: string, page?: PageId, file?: OpenedFile, again?: ReloadOptions): IndexedOpen;
  /** Fails for a path that isn't open. */
  viewOf(page: PageId, path: string): FileView;
  /**
   * The window shows the file anew: rows that an earlier look at it has chosen are gone, unless they are those that it goes
   * on showing. Answers the rows in force.
   */
  showWhole(page: PageId, path: string, shown?: RowsName): Rows;
  /** Reads the file otherwise, for all windows, and tells them. */
  setEncoding(path: string, encoding: EncodingId): EncodingChange;
  /**
   * Takes up what was appended to an open file, and answers once all its lines are counted. Another file at the path
   * ends the filters of the old one.
   */
  extend(path: string, options?: ExtendOptions): Promise<ExtendReply>;
  /**
   * Reads an open file anew for everybody. When it is another one now, the windows are told, all but the `reader`, who asked
   * for it. The views lose their rows, unless the lines seem to be the same.
   */
  rebuildSession(path: string, options?: RebuildOptions): BigFileSession;
  /**
   * The application has rewritten the file in place, and this index describes the new one. All windows are told. Where lines
   * have moved, no window's rows hold.
   */
  rewritten(path: string, index: LineIndex, news: Rewritten): void;
  /** Tells each window that looks at the file, with the rows in force there. */
  sendToViewsOf<P extends ViewPush>(path: string, channel: P, payload: Omit<AllPushes[P], 'rows'>): void;
  /** The files of which the page has a view. */
  filesOf(page: PageId): readonly string[];
  /** Drops the page's views of one path, or of all. */
  dropViews(page: PageId, path?: string): void;
  closeAll(): void;
}

type ViewPush = {
  [P in keyof AllPushes]: AllPushes[P] extends OfView ? P : never;
}[keyof AllPushes];

interface RebuildOptions {
  readonly reader?: PageId | undefined;
  /** A person's choice outlasts the application's own save. */
  readonly keepEncoding?: boolean | undefined;
  readonly file?: OpenedFile | undefined;
}

interface HeldView {
  readonly view: FileView;
  readonly hold: Hold;
}

export function createFileRegistry(ctx: RegistryContext): FileRegistry {
  const sessions = createSessions(ctx.scanRunner);
  const { sessionFor } = sessions;
  /** By window and path. */
  const fileViews = (ctx.records ?? new PageRecords()).part<PathMap<HeldView>>((page) => dropViews(page));

  function viewOf(page: PageId, path: string): FileView {
    const session = sessionFor(path);
    // A late request of a closed window is answered, but nothing would release its view.
    if (!ctx.isPageAlive(page)) return new FileView({ session });
    const views = fileViews.get(page) ?? new PathMap<HeldView>();
    fileViews.set(page, views);
    const held = views.get(path) ?? holdView(path);
    views.set(path, held);
    return held.view;
  }

  function holdView(path: string): HeldView {
    const hold = sessions.hold(path, ({ linesMoved }) => linesMoved && view.showWhole());
    const view = new FileView(hold);
    return { view, hold };
  }

  function dropViews(page: PageId, path?: string): void {
    const views = fileViews.get(page);
    for (const each of path === undefined ? (views?.paths() ?? []) : [path]) {
      const held = views?.get(each);
      if (!held) continue;
      views!.delete(each);
      held.view.showWhole();
      held.hold.release();
    }
    if (views?.size === 0) fileViews.delete(page);
  }

  function* viewsOf(path: string): Generator<readonly [PageId, FileView]> {
    for (const [page, views] of fileViews.entries()) {
      const held = views.get(path);
      if (held) yield [page, held.view];
    }
  }

  function rebuildSession(
    path: string,
    { reader, keepEncoding = false, file }: RebuildOptions = {},
  ): BigFileSession {
    const { old, news } = sessions.replace(path, { keepEncoding, file });
    const session = sessionFor(path);
    if (session.encoding !== old.encoding) {
      sendToViewsOf(path, 'encoding:changed', { path, encoding: session.encodingInfo() });
    }
    if (news) {
      tellReplaced(path, news, reader);
      // The windows that show it count anew, and wait to hear how many lines there are.
      startBuild(session);
    }
    return session;
  }

  /** In the very turn in which the lines have become others: whoever asks about the old ones knows why it is refused. */
  function tellReplaced(path: string, { linesMoved }: Rewritten, except?: PageId): void {
    for (const [page, { rows }] of viewsOf(path)) {
      if (page !== except) ctx.handlers.push(page, 'bigfile:replaced', { path, rows, linesMoved });
    }
  }

  /** A window that showed rows of its own must not go on taking lines for them. */
  function dropRows(path: string): void {
    for (const [page, view] of viewsOf(path)) {
      if (!view.hasOwnRows) continue;
      view.showWhole();
      ctx.handlers.push(page, 'bigfile:replaced', { path, rows: view.rows, linesMoved: true });
    }
  }

  const sendToViewsOf: FileRegistry['sendToViewsOf'] = (path, channel, payload) => {
    for (const [page, { rows }] of viewsOf(path)) {
      ctx.handlers.push(page, channel, { ...payload, rows } as AllPushes[typeof channel]);
    }
  };

  function startBuild(session: BigFileSession): void {
    const { path } = session;
    const { lines } = session.reading;
    session
      .buildIndex((progress) => sendToViewsOf(path, 'bigfile:index-progress', { path, ...progress }))
      .then((result) => {
        // Taken for the old ones, they have turned out to be others.
        if (session.reading.lines !== lines) {
          for (const [, view] of viewsOf(path)) view.showWhole();
          tellReplaced(path, { linesMoved: true });
        }
        sendToViewsOf(path, 'bigfile:index-done', { path, ...result });
      })
      .catch((error) => {
        if (error instanceof IndexClosedError) return;
        ctx.logError(`[bigfile] 建索引失败：${messageOf(error)}`);
        sendToViewsOf(path, 'bigfile:index-error', { path, message: sentenceOf(error) });
      });
  }

  // Every window of the file learns how many lines it has now, whoever wanted to know.
  sessions.onGrown((path) => {
    const session = sessionFor(path);
    if (!session.building) startBuild(session);
  });

  const readAhead = createReadAhead(sessions.lastOf, ctx.read);

  return {
    isOpen: sessions.isOpen,
    sessionFor,
    hold: sessions.hold,
    onChanged: sessions.onChanged,
    readAhead,
    async whileHeld(path, work) {
      const take = (file?: OpenedFile) => sessions.hold(path, () => {}, file);
      const hold = sessions.isOpen(path) ? take() : await readAhead(path, take);
      try {
        return await work(hold);
      } finally {
        hold.release();
      }
    },
    rewritten(path, index, news) {
      sessions.rewritten(path, index, news);
      tellReplaced(path, news);
    },
    viewOf,
    filesOf: (page) => fileViews.get(page)?.paths() ?? [],
    dropViews,
    rebuildSession,
    sendToViewsOf,
    showWhole(page, path, shown) {
      const view = viewOf(page, path);
      if (view.rows.id !== shown?.rows) view.showWhole();
      return view.rows;
    },

    setEncoding(path, encoding) {
      const change = sessionFor(path).setEncoding(encoding);
      if (change.changed) sendToViewsOf(path, 'encoding:changed', { path, encoding: change.encoding });
      return change;
    },

    openBigFile(path, page, file, again) {
      const isReadAnew = again !== undefined && sessions.isOpen(path);
      // Its window may have closed before the request came: then nothing stays open.
      const opening = sessions.hold(path, () => {}, file);
      try {
        const { session: known } = opening;
        if (isReadAnew || known.closed || known.extend().truncated) {
          rebuildSession(path, { reader: page, ...again, file });
        }
        const { session } = opening;
        // Before the build: its first progress is for this window too.
        const { rows } = page === undefined ? new FileView(opening) : viewOf(page, path);
        // First, so that the answer already tells how many lines a small file has.
        startBuild(session);
        const kind = detectKind(session.name) === 'table' ? 'table' : 'text';
        return { ...session.open(), kind, channel: 'indexed', rows };
      } finally {
        opening.release();
      }
    },

    async extend(path, { keepsRows = false } = {}) {
      const session = sessionFor(path);
      const { index } = session;
      const before = index.lineCount;
      const { grew, truncated } = session.extend(await session.settledFate());
      if (!truncated) await session.buildIndex();
      else if (!keepsRows) dropRows(path);
      const { lineCount, size: bytes } = index;
      return { grew, addedLines: grew ? lineCount - before : 0, truncated, lineCount, bytes };
    },

    closeAll() {
      sessions.closeAll();
      for (const [page] of [...fileViews.entries()]) fileViews.delete(page);
    },
  };
}
