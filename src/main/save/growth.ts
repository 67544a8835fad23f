/**
 * What another program appends to a file whose text is being edited belongs to the file, and the edits still fit: no line has
 * moved. So it is when the file was only touched, or when the same bytes stand there as a new file. Only other lines refuse
 * them.
 */

import { appendFileSync } from 'node:fs';
import { inDiskTurn } from '../../bigfile/disk-turns.ts';
import {
  fateInTurn,
  isAsRead,
  type ReadVersion,
  readVersionOf,
  versionAt,
  versionOfOpen,
  versionSoon,
} from '../../bigfile/file-version.ts';
import { IndexClosedError, type LineIndex } from '../../bigfile/line-index.ts';
import { endsWithLineFeed, restOf } from '../../bigfile/reads.ts';
import type { FileRegistry } from '../files/open-files.ts';
import type { BigFileSession } from '../files/session.ts';
import type { Hold } from '../files/sessions.ts';
import { changedMeanwhile, Refusal } from './refusal.ts';

export type GrowingFiles = Pick<FileRegistry, 'sessionFor' | 'rebuildSession'>;

const MOST_ATTEMPTS = 3;
const LOOK_MS = 100;
/** More would hold up every window. */
const MOST_APPENDED_BYTES = 16 * 1024 * 1024;

type OpenFiles = Pick<GrowingFiles, 'sessionFor'>;

/** Asks the file's session, and once more where any window has had the file read anew meanwhile. */
async function askLatest<Answer>(
  { sessionFor }: OpenFiles,
  path: string,
  ask: (session: BigFileSession) => Promise<Answer>,
): Promise<Answer> {
  for (;;) {
    const session = sessionFor(path);
    try {
      const answer = await ask(session);
      if (sessionFor(path) === session) return answer;
    } catch (error) {
      if (!(error instanceof IndexClosedError)) throw error;
    }
  }
}

/** Knows all lines of the file. */
export const indexedSession = (files: OpenFiles, path: string): Promise<BigFileSession> =>
  askLatest(files, path, async (session) => {
    await session.buildIndex();
    return session;
  });

/**
 * Answers once all lines of the file are counted. False: those at the path are others, and each window goes on with those that it
 * shows.
 */
export async function takeUpGrowth(files: GrowingFiles, path: string): Promise<boolean> {
  // Asked first when it is the disk's turn: it may hang, and takes one thread however often somebody saves.
  const { device } = files.sessionFor(path).version;
  const isThere = (await inDiskTurn(device, () => versionSoon(path))) !== null;
  const fate = await askLatest(files, path, async (session) => {
    // One that was deleted can be written again.
    if (!isThere) return (await session.extendDeleted()) ? 'grown' : 'replaced';
    const found = await session.fateToWrite();
    return isAsRead(found) && session.extend(found).truncated ? 'replaced' : found;
  });
  if (fate === 'replaced') return false;
  const { reading } = files.sessionFor(path);
  // All that is read and copied from now on comes from the file that is there.
  if (fate === 'touched') files.rebuildSession(path, { keepEncoding: true });
  const session = await indexedSession(files, path);
  return fate !== 'touched' || session.reading.lines === reading.lines;
}

/**
 * Saves again when the file was written to meanwhile, unless its lines are others: another window may know of it already.
 * `whileCounting` is called again and again until all lines are counted; what it throws ends the save.
 */
export async function saveGrowing<Result>(
  files: GrowingFiles,
  hold: Hold,
  whileCounting: (index: LineIndex) => void,
  save: (isLast: boolean) => Promise<Result>,
): Promise<Result> {
  for (let left = MOST_ATTEMPTS - 1; ; left--) {
    const counted = takeUpGrowth(files, hold.session.path);
    if (!(await during(counted, () => whileCounting(hold.session.index)))) throw changedMeanwhile();
    try {
      return await save(left === 0);
    } catch (error) {
      const isLate = error instanceof Refusal && error.code === 'stamp-mismatch';
      if (!isLate || left === 0) throw error;
    }
  }
}

/** Waits for the work, and looks at it meanwhile. A look that fails ends the wait. */
function during<Result>(work: Promise<Result>, look: () => void): Promise<Result> {
  let timer: NodeJS.Timeout;
  const given = new Promise<never>((_, fail) => {
    timer = setInterval(() => {
      try {
        look();
      } catch (error) {
        fail(error);
      }
    }, LOOK_MS);
  });
  return Promise.race([work, given]).finally(() => clearInterval(timer));
}

/**
 * Puts behind the finished copy what was appended to the file while it was copied. Answers the version of the file that the
 * copy has now; null where it can't have it: other bytes have changed, or the last line that was copied has gone on. Of a
 * large file only samples are compared, so this is for one that leaves no other moment.
 */
export function appendGrowth(
  path: string,
  fd: number,
  copied: ReadVersion,
  copy: string,
): ReadVersion | null {
  const isSmall = versionOfOpen(fd).size - copied.size <= MOST_APPENDED_BYTES;
  if (!isSmall || !endsWithLineFeed({ fd, size: copied.size })) return null;
  if (versionAt(path) === null || fateInTurn(path, fd, copied) !== 'grown') return null;
  let end = copied.size;
  for (const piece of restOf(fd, end)) {
    appendFileSync(copy, piece);
    end += piece.length;
  }
  return readVersionOf(fd, end);
}
