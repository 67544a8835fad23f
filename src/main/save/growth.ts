/**
 * What another program appends to a file whose text is being edited belongs to the file, and the edits still fit: no line has
 * moved. So it is when the file was only touched, or when the same bytes stand there as a new file. Only other lines refuse
 * them.
 */

import { appendFileSync } from 'node:fs';
import {
  fateOf,
  type ReadVersion,
  readVersionOf,
  versionAt,
  versionOfOpen,
} from '../../bigfile/file-version.ts';
import { IndexClosedError } from '../../bigfile/line-index.ts';
import { endsWithLineFeed, restOf } from '../../bigfile/reads.ts';
import type { FileRegistry } from '../files/open-files.ts';
import type { BigFileSession } from '../files/session.ts';
import type { Hold } from '../files/sessions.ts';
import { changedMeanwhile, Refusal } from './refusal.ts';

export type GrowingFiles = Pick<FileRegistry, 'sessionFor' | 'extend' | 'rebuildSession'>;

const MOST_ATTEMPTS = 3;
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
      return await ask(session);
    } catch (error) {
      if (!(error instanceof IndexClosedError) || sessionFor(path) === session) throw error;
    }
  }
}

/** Knows all lines of the file. */
export const indexedSession = (files: OpenFiles, path: string): Promise<BigFileSession> =>
  askLatest(files, path, async (session) => {
    await session.buildIndex();
    return session;
  });

/** False: the lines at the path are others, and each window goes on with those that it shows. */
export async function takeUpGrowth(files: GrowingFiles, path: string): Promise<boolean> {
  // One that was deleted meanwhile can be written again.
  if (versionAt(path) === null) return true;
  const [session, fate] = await askLatest(
    files,
    path,
    async (session) => [session, await session.settledFate()] as const,
  );
  if (fate !== 'replaced') return !(await askLatest(files, path, () => files.extend(path))).truncated;
  if (!session.canTakeEdits) return false;
  // Of a large file only samples are alike: all that is read and copied from now on comes from the one that is there.
  const { reading, index } = session;
  files.rebuildSession(path, { keepEncoding: true });
  const anew = await indexedSession(files, path);
  // A space in place of a line feed leaves the size as it was, and moves all lines below.
  if (anew.index.lineCount !== index.lineCount) anew.refuseEdits();
  return anew.reading.lines === reading.lines;
}

/** Saves again when the file was written to meanwhile, unless its lines are others: another window may know of it already. */
export async function saveGrowing<Result>(
  files: GrowingFiles,
  hold: Hold,
  save: (isLast: boolean) => Promise<Result>,
): Promise<Result> {
  for (let left = MOST_ATTEMPTS - 1; ; left--) {
    const { path, index } = hold.session;
    if (index.complete && !(await takeUpGrowth(files, path))) throw changedMeanwhile();
    try {
      return await save(left === 0);
    } catch (error) {
      const isLate = error instanceof Refusal && error.code === 'stamp-mismatch';
      if (!isLate || left === 0) throw error;
    }
  }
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
  if (versionAt(path) === null || fateOf(path, fd, copied) !== 'grown') return null;
  let end = copied.size;
  for (const piece of restOf(fd, end)) {
    appendFileSync(copy, piece);
    end += piece.length;
  }
  return readVersionOf(fd, end);
}
