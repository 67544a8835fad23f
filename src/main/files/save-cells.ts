/**
 * Saves changed cells as whole lines: every other byte of the file stays. The new file takes the old one's place in one step,
 * or nothing happens at all; a file that another program has changed since it was read is left as it is.
 */

import { writeNewFile } from '../../bigfile/new-file.ts';
import { encodeEdits, rewriteLines } from '../../bigfile/rewrite.ts';
import { type FileStamp, stampOf } from '../../core/app/file-version.ts';
import { validateOps } from '../../core/edit/operations.ts';
import { type BigFileSession, replaceFile } from './session.ts';

const CHANGED = '文件已被其他程序修改 —— 为避免覆盖对方的改动，本次未保存。请重新打开文件。';

/** `lines`: the new texts by the number of their line, from 0. Answers how many were written. Fails with a sentence. */
export async function saveCells(
  session: BigFileSession,
  lines: ReadonlyMap<number, string>,
  expect: FileStamp | null,
): Promise<number> {
  if (lines.size === 0) throw new Error('没有要保存的修改');
  const { path, encoding, version } = session;
  const { mtimeMs, size } = stampOf(version);
  const isMeant = !expect || (expect.mtimeMs === mtimeMs && expect.size === size);
  if (!isMeant || session.fate() !== 'same') throw new Error(CHANGED);
  const { lines: baseLineCount } = await session.buildIndex();
  const ops = [...lines]
    .filter(([base]) => base < baseLineCount)
    .sort(([a], [b]) => a - b)
    .map(([base, text]) => ({ kind: 'replace', base, text }) as const);
  const checked = validateOps(ops, baseLineCount);
  if (!checked.ok) throw new Error(checked.error);
  const edits = encodeEdits(checked.plan, encoding);
  const source = { fd: session.index.fd!, size };
  await writeNewFile(path, (write, cut) => rewriteLines(source, edits, write, cut), {
    async replace(from, to) {
      // What was written while the copy was made must not be lost either.
      if (session.fate() !== 'same') throw new Error(CHANGED);
      await replaceFile(from, to);
    },
  });
  return checked.plan.replaced;
}
