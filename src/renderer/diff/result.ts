/**
 * One result of a comparison, as far as the page has it. Each result is a record of its own: what arrives late for an older
 * one belongs to that one, and changes nothing on the screen.
 */

import type { KoviReader } from '../../bridge/api.ts';
import type { DiffHunk, DiffJsonFold, DiffPair, DiffSummary } from '../../bridge/families/diff.ts';
import { mayFail } from '../../core/app/faults.ts';
import type { RowRange } from '../../core/diff/fold.ts';
import { columnsOf, type TableColumns } from './column-boxes.ts';
import { type ReadRow, RowCache } from './row-cache.ts';
import { allRows, onlyDifferences, rowsOutside, type ShownRows } from './shown-rows.ts';

export interface Result {
  readonly summary: DiffSummary;
  /** Its rows, shown or not. */
  readonly total: number;
  readonly rows: RowCache;
  /** Null for anything but tables. */
  readonly columns: TableColumns | null;
  /** In rows of the result; null until they have come. */
  changes: readonly DiffHunk[] | null;
  shown: ShownRows;
  /** Equal rows that a person has unfolded among the differences. */
  opened: readonly RowRange[];
  /** What he has folded of JSON, by the node. */
  readonly folded: Map<string, DiffJsonFold>;
}

export type DiffApi = KoviReader['diff'];

export function createResult(api: DiffApi, { pathA, pathB }: DiffPair, summary: DiffSummary): Result {
  const { total, stats } = summary;
  return {
    summary,
    total,
    rows: new RowCache({
      readRows: (start, count) => api.readRows(pathA, pathB, start, count),
      readPart: (row, sought) => api.readPart(pathA, pathB, row, sought),
    }),
    columns: columnsOf(summary),
    changes: stats.added + stats.removed + stats.changed === 0 ? [] : null,
    shown: allRows(total),
    opened: [],
    folded: new Map(),
  };
}

const CHANGES_AT_ONCE = 20_000;

/** Null when they don't come, or nobody wants them any more. */
export async function readChanges(
  api: DiffApi,
  { pathA, pathB }: DiffPair,
  isWanted: () => boolean,
): Promise<readonly DiffHunk[] | null> {
  const changes: DiffHunk[] = [];
  for (;;) {
    const from = (changes.at(-1)?.[1] ?? -1) + 1;
    const reply = await api.hunks(pathA, pathB, { from, most: CHANGES_AT_ONCE }).catch(mayFail);
    if (!isWanted() || !reply?.ready) return null;
    for (const change of reply.hunks) changes.push(change);
    // The summary counts some: an empty list is a failure.
    if (reply.hunks.length < CHANGES_AT_ONCE) return changes.length > 0 ? changes : null;
  }
}

/** `context`: how many equal rows show around each difference; null shows all of them. */
export function foldRows(result: Result, context: number | null): void {
  const { changes, total, opened, folded } = result;
  if (context !== null && changes) result.shown = onlyDifferences(changes, total, context, opened);
  else if (folded.size === 0) result.shown = allRows(total);
  else
    result.shown = rowsOutside(
      [...folded.values()].flatMap(({ ranges }) => ranges),
      total,
    );
}

/** What stands in a row of the list: a row of the result, or a ruler over some that are folded. */
export type Item =
  | { readonly aligned: number; readonly read: ReadRow }
  | { readonly aligned: null; readonly foldStart: number; readonly foldCount: number };

export function readItems(
  { shown, rows }: Result,
  start: number,
  count: number,
): readonly Item[] | Promise<readonly Item[]> {
  const places = Array.from({ length: count }, (_, index) => shown.at(start + index)).filter(
    (place) => place !== null,
  );
  const itemsOf = (read: readonly ReadRow[]) => {
    const inOrder = read.values();
    return places.map((place) =>
      place.aligned === null ? place : { aligned: place.aligned, read: inOrder.next().value! },
    );
  };
  const read = rows.read(places.flatMap(({ aligned }) => aligned ?? []));
  return read instanceof Promise ? read.then(itemsOf) : itemsOf(read);
}
