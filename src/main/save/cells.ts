/**
 * Saves the changed cells of a table, as edits of whole lines. They take the road of every save; no line moves, so other
 * windows keep their sort and filters.
 */

import type { LineIndex } from '../../bigfile/line-index.ts';
import type { SaveFailure } from '../../bridge/families/edit.ts';
import type { CellEdit, CellSaveReply } from '../../bridge/families/table.ts';
import type { Handlers } from '../../bridge/handlers.ts';
import { sentenceOf } from '../../core/app/system-errors.ts';
import type { LineOp } from '../../core/edit/operations.ts';
import { withoutReturns } from '../../core/text/line-ends.ts';
import type { FileRegistry } from '../files/open-files.ts';
import { indexedSession } from './growth.ts';
import type { Saves } from './in-place.ts';

const CHANGED = '文件已被其他程序修改 —— 为避免覆盖对方的改动，本次未保存。请重新打开文件。';
/** The last one: the file has become shorter, and has no such line any more. */
const CHANGED_CODES: readonly string[] = [
  'stamp-mismatch',
  'base-mismatch',
  'line-count-mismatch',
  'invalid-ops',
];

export function registerCellChannels(
  { handlers }: { readonly handlers: Pick<Handlers, 'handle'> },
  registry: Pick<FileRegistry, 'viewOf' | 'hold' | 'sessionFor'>,
  saves: Saves,
): void {
  handlers.handle('table:save-cells', async (page, { path, edits, expect, encoding }) => {
    try {
      const view = registry.viewOf(page, path);
      // The window may close before the file is written.
      const hold = registry.hold(path, () => {});
      try {
        const { index } = await indexedSession(registry, path);
        const { lineCount: baseLineCount } = index;
        const ops = opsOf(edits, index);
        const request = { path, ops, expectStamp: expect, baseLineCount, ...(encoding && { encoding }) };
        const result = await saves.save(page, request, { linesStay: true });
        if (!result.ok) return refusalOf(result);
        // A value may have another place now.
        view.resetTableView();
        return {
          ok: true,
          touched: ops.length,
          lost: 0,
          stamp: (result.saved ? result : hold.session).stamp,
          lineCount: { count: result.lineCount, exact: true, filtered: false },
          rows: view.rows,
        };
      } finally {
        hold.release();
      }
    } catch (error) {
      return { ok: false, error: sentenceOf(error) };
    }
  });
}

/** The later of two texts for one line counts. */
function opsOf(edits: readonly CellEdit[], index: LineIndex): LineOp[] {
  if (edits.length === 0) throw new Error('没有要保存的修改');
  const { lineCount } = index;
  const returns = returnsAtEnd(index);
  return [...new Map(edits.map((edit) => [edit.row, edit])).values()]
    .sort((a, b) => a.row - b.row)
    .map(({ row, line, was }) => ({
      kind: 'replace',
      base: row,
      text: row === lineCount - 1 ? line + returns : line,
      ...(was !== undefined && { was }),
    }));
}

/** Those that no line feed follows belong to the last line. A table shows no line's returns, so its texts come without. */
function returnsAtEnd(index: LineIndex): string {
  const last = index.lineCount - 1;
  const text = index.withoutEnding(last, index.readLine(last) ?? '');
  return text.slice(withoutReturns(text).length);
}

function refusalOf({ code, error, lost, samples }: SaveFailure): CellSaveReply {
  const hasOtherLines = CHANGED_CODES.includes(code);
  return {
    ok: false,
    error: hasOtherLines ? CHANGED : error,
    ...(hasOtherLines && { hasOtherLines }),
    ...(lost !== undefined && { lost }),
    ...(samples && { samples }),
  };
}
