/**
 * The rows of line-wise JSON, of a file of any size: only the blocks around the reader are expanded, the length of the
 * others is estimated. Every block that is read moves the numbers of all rows after it. They change in one step, in
 * which the list is told where the reader now is: what is on the screen stays put.
 */

import {
  type JsonViewState,
  windowAnchorAt,
  windowAnchorLine,
  windowGrow,
  windowPlanOf,
  windowRecord,
  windowRowToViewLine,
  windowSliceWith,
  windowTotal,
  windowTrim,
} from '../../../core/json/folded-view.ts';
import { JSON_WINDOW_BLOCK_ROWS, JSON_WINDOW_MAX_BLOCKS } from '../../../core/json/json-limits.ts';
import type { JsonProjection } from '../../../core/json/view-lines.ts';
import type { WindowPlan } from '../../../core/json/window.ts';
import { syncGutterWidth } from '../gutter-width.ts';
import type { FileLine, ScreenRow } from '../numberings.ts';
import type { TextSurface } from '../seams.ts';
import { type BlockReader, createBlockReader } from './blocks.ts';
import type { JsonLines, Place } from './json-rows.ts';
import { drawJsonRow } from './row.ts';

/** Bytes that the rows of a block have at most, going by their average, so that it stays a matter of milliseconds. */
const BLOCK_BYTES = 1024 * 1024;

/** Rows whose file line and depth are kept: several screens, and what the minimap shows. */
const MAX_KNOWN_ROWS = 4000;

export const blockSizeFor = (bytes: number, rowCount: number): number =>
  Math.max(1, Math.min(JSON_WINDOW_BLOCK_ROWS, Math.floor((BLOCK_BYTES * rowCount) / Math.max(1, bytes))));

/** Expands what a screen around a place needs, so that it can show at once. */
export async function loadAround(
  json: JsonViewState,
  place: Place,
  screenRows: number,
  readBlock: BlockReader,
): Promise<void> {
  for (;;) {
    const line = Math.floor(windowAnchorLine(json, place));
    const plan = windowPlanOf(json, Math.max(0, line - screenRows), 3 * screenRows)!;
    const [index] = plan.missing;
    if (index === undefined) return trim(json, plan);
    windowRecord(json, index, await readBlock(index));
  }
}

function trim(json: JsonViewState, { firstBlock, lastBlock }: WindowPlan): void {
  const needed = lastBlock - firstBlock + 1;
  const aroundBlock = (firstBlock + lastBlock) / 2;
  windowTrim(json, { aroundBlock, max: Math.max(JSON_WINDOW_MAX_BLOCKS, needed) });
}

export function createWindowLines(view: TextSurface, json: JsonViewState): JsonLines {
  const { list } = view;
  const known = new Map<ScreenRow, { readonly fileLine: FileLine; readonly depth: number }>();
  const readBlock = createBlockReader(view, json, () => {
    if (view.rows.formatted !== self) throw new Error('JSON is no longer shown');
  });

  /** How often the file has grown: blocks that were read before may lack rows. */
  let growth = 0;

  function sliceOf(plan: WindowPlan, start: ScreenRow, count: number): readonly string[] {
    const { lines, originalLineNumbers, depths } = windowSliceWith(json, plan, start, count)!;
    lines.forEach((_, i) => {
      known.delete(start + i);
      known.set(start + i, { fileLine: originalLineNumbers[i]!, depth: depths[i]! });
    });
    for (const row of known.keys()) {
      if (known.size <= MAX_KNOWN_ROWS) break;
      known.delete(row);
    }
    return lines;
  }

  async function fetchLater(start: ScreenRow, count: number): Promise<readonly string[] | null> {
    for (;;) {
      const plan = windowPlanOf(json, start, count)!;
      if (plan.missing.length === 0) return sliceOf(plan, start, count);
      const growthBefore = growth;
      const blocks = new Map<number, JsonProjection>();
      for (const index of plan.missing) blocks.set(index, await readBlock(index));
      if (growth !== growthBefore) continue;
      // The rows have new numbers, and the list has asked for them again.
      if (takeIn(blocks, plan)) return null;
    }
  }

  /** Returns whether rows have other numbers now. */
  function takeIn(blocks: ReadonlyMap<number, JsonProjection>, plan: WindowPlan): boolean {
    const top = list.currentLine;
    const place = self.placeAt(top);
    for (const [index, block] of blocks) windowRecord(json, index, block);
    trim(json, plan);
    const row = self.rowAt(place);
    if (row === top && self.total === list.totalLines) return false;
    known.clear();
    view.textsChanged();
    syncGutterWidth(view, self.total);
    list.renumberRows(self.total, row);
    // A jump to the end or to a certain line went to an estimated row: now that the row is known, it is corrected.
    view.sought.reach();
    return true;
  }

  const self: JsonLines = {
    get total() {
      return Math.floor(windowTotal(json));
    },
    fetch(start, count) {
      const plan = windowPlanOf(json, start, count)!;
      return plan.missing.length === 0 ? sliceOf(plan, start, count) : fetchLater(start, count);
    },
    lineOf: (row) => known.get(row)?.fileLine ?? null,
    rowOf: (line) => Math.floor(windowRowToViewLine(json, line)),
    numberOf: (row) => row as number,
    grow(lines) {
      growth++;
      windowGrow(json, lines);
      view.textsChanged();
      syncGutterWidth(view, self.total);
      list.setTotalLines(self.total);
    },
    placeAt(row) {
      const place = windowAnchorAt(json, row);
      // Estimates have fractions: a file line that begins within this row is the one that shows here.
      const next = { row: place.row + 1, offset: 0 };
      return next.row < json.window!.rowCount && self.rowAt(next) === row ? next : place;
    },
    rowAt: (place) => Math.floor(windowAnchorLine(json, place)),
    draw: (draft) =>
      drawJsonRow(view, draft, { line: draft.row as number, depth: known.get(draft.row)?.depth }),
    folds: null,
  };
  return self;
}
