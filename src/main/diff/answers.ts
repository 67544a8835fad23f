/** What a page asks of a finished comparison. Without a result the answers are empty and not ready. */

import type { DiffHunks, DiffHunksOptions, DiffRows, DiffStatuses } from '../../bridge/families/diff.ts';
import { hunksOf, statusesOf, totalOf } from '../../core/diff/runs.ts';
import { readDiffRows, type ShownResult } from './rows.ts';

const MAX_STATUS_ROWS = 200_000;

interface Asked {
  readonly shown: ShownResult | null;
}

export async function answerRows(asked: Asked, start: number, count: number): Promise<DiffRows> {
  const { shown } = asked;
  const rows = shown && (await readDiffRows(shown, start, count));
  // Meanwhile another result may have come, or be on its way.
  if (!rows || shown !== asked.shown) return { rows: [], total: 0, ready: false };
  return { rows, total: totalOf(shown.result.runs), ready: true };
}

export function answerHunks({ shown }: Asked, { from, most }: DiffHunksOptions = {}): DiffHunks {
  if (!shown) return { hunks: [], total: 0, ready: false };
  const { runs } = shown.result;
  return { hunks: hunksOf(runs, from, most), total: totalOf(runs), ready: true };
}

export function answerStatuses({ shown }: Asked): DiffStatuses {
  if (!shown) return { statuses: [], total: 0, ready: false };
  const { runs } = shown.result;
  const total = totalOf(runs);
  if (total > MAX_STATUS_ROWS) return { statuses: [], total, ready: true, truncated: true };
  return { statuses: statusesOf(runs), total, ready: true };
}
