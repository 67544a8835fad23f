/**
 * The open line files: one session a path, shared by whoever reads it. A session lives while somebody holds it, so a
 * window that closes never takes it away from a comparison or a save. Then its file is closed, and its disk can be taken out; what
 * took long to find out is there again when somebody comes back.
 */

import { areAlike, isAsRead } from '../../bigfile/file-version.ts';
import type { LineIndex } from '../../bigfile/line-index.ts';
import type { OpenedFile } from '../../bigfile/opened-file.ts';
import type { ScanRunner } from '../../bigfile/scan/pass.ts';
import { PathMap } from '../../core/project/path-map.ts';
import { createNotice } from '../../platform/notice.ts';
import type { Listen } from '../../platform/types.ts';
import { BigFileSession } from './session.ts';

/** Closed sessions that are kept. */
const MOST_CLOSED = 16;

export interface Hold {
  /** The file's session of now: asked for again after every wait, as the file may have been read anew meanwhile. */
  readonly session: BigFileSession;
  release(): void;
}

/** What has become of the lines, by the application's own save or by another program. */
export interface Rewritten {
  /** If not, some say something else, at the places where they were. */
  readonly linesMoved: boolean;
}

export interface Sessions {
  isOpen(path: string): boolean;
  /** Fails for a path that isn't open. */
  sessionFor(path: string): BigFileSession;
  /**
   * Opens the file unless it is open. `onReplaced` is called at once when the session has become that of another file:
   * whatever is known of the old one's lines means nothing any more. `file`: the one at the path, where it was opened for this.
   */
  hold(path: string, onReplaced: (news: Rewritten) => void, file?: OpenedFile): Hold;
  /** The path's session, also one that is closed; none that was never read, or long ago. */
  lastOf(path: string): BigFileSession | undefined;
  /**
   * Reads an open file anew, in a new session for all who hold the old one. On failure that one stays. `keepEncoding`: a
   * person's choice goes on.
   */
  replace(path: string, options: { readonly keepEncoding: boolean; readonly file?: OpenedFile }): Replacement;
  /** Tells the path of a file whose lines are other ones now, or are read in another encoding, for whatever reason. */
  readonly onChanged: Listen<string>;
  /** Tells the path of a file of which some reader has taken up what was appended. */
  readonly onGrown: Listen<string>;
  /** The application has rewritten an open file, which this index describes. Nobody's encoding changes. */
  rewritten(path: string, index: LineIndex, news: Rewritten): void;
  closeAll(): void;
}

interface Replacement {
  readonly old: BigFileSession;
  /** Null where it has not been written since, but for an append. */
  readonly news: Rewritten | null;
}

interface HeldFile {
  session: BigFileSession;
  /** Calls back each holder. */
  readonly holders: Set<(news: Rewritten) => void>;
}

export function createSessions(runner: ScanRunner | undefined): Sessions {
  const files = new PathMap<HeldFile>();
  /** The one closed last comes last. */
  const closed = new PathMap<BigFileSession>();
  const changed = createNotice<string>();
  const grown = createNotice<string>();

  const open = (path: string, file?: OpenedFile, encoding?: BigFileSession['encoding']) =>
    new BigFileSession(path, {
      file,
      encoding,
      runner,
      onChanged: () => changed.send(path),
      onGrown: () => grown.send(path),
    });

  function openAgain(path: string, file?: OpenedFile): BigFileSession {
    const session = open(path, file);
    const before = closed.get(path);
    try {
      if (before) session.recall(before);
    } catch (error) {
      session.close();
      throw error;
    }
    closed.delete(path);
    return session;
  }

  function close(path: string, session: BigFileSession): void {
    session.close();
    closed.delete(path);
    closed.set(path, session);
    const [oldest] = closed.paths();
    if (closed.size > MOST_CLOSED) closed.delete(oldest!);
  }

  function sessionFor(path: string): BigFileSession {
    const session = files.get(path)?.session;
    if (!session || session.closed) throw new Error('文件尚未打开或已关闭');
    return session;
  }

  return {
    isOpen: (path) => files.has(path),
    onChanged: changed.listen,
    onGrown: grown.listen,
    sessionFor,

    lastOf: (path) => files.get(path)?.session ?? closed.get(path),

    hold(path, onReplaced, opened) {
      const file = files.get(path) ?? { session: openAgain(path, opened), holders: new Set() };
      files.set(path, file);
      const holder = (news: Rewritten) => onReplaced(news);
      file.holders.add(holder);
      return {
        get session() {
          return file.session;
        },
        release() {
          file.holders.delete(holder);
          if (file.holders.size > 0 || files.get(path) !== file) return;
          files.delete(path);
          close(path, file.session);
        },
      };
    },

    replace(path, { keepEncoding, file: opened }) {
      const file = files.get(path)!;
      const old = file.session;
      const encoding = keepEncoding && old.userChosenEncoding ? old.encoding : undefined;
      const session = open(path, opened, encoding);
      let isAnother: boolean;
      try {
        // Closed before its time: the application itself has written the file.
        isAnother = old.closed || !isAsRead(old.fateInTurn());
      } catch (error) {
        session.close();
        throw error;
      }
      file.session = session;
      // What was edited of the lines still fits, and so do the rows that a window has chosen among them.
      const isAlike = isAnother && !old.closed && areAlike(file.session.version, old.version);
      if (!isAnother) file.session.goOnFrom(old);
      else if (isAlike) file.session.goOnWithEditsOf(old);
      old.close();
      const news = isAnother ? { linesMoved: !isAlike } : null;
      if (news) for (const tell of [...file.holders]) tell(news);
      if (file.session.reading !== old.reading) changed.send(path);
      return { old, news };
    },

    rewritten(path, index, news) {
      const { session, holders } = files.get(path)!;
      session.reindex(index);
      for (const tell of [...holders]) tell(news);
    },

    closeAll() {
      for (const { session } of files.values()) session.close();
      files.clear();
    },
  };
}
