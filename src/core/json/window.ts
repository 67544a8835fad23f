/**
 * The block window: expanding line-wise JSON costs the same whatever the size of the file. File rows are cut into blocks;
 * only blocks near the screen are expanded, and a table over the blocks converts between file rows and view lines. A
 * block that was ever expanded keeps its exact number of view lines, the others are estimated from the rows seen so far.
 */

import { JSON_WINDOW_BLOCK_ROWS, JSON_WINDOW_MIN_SAMPLE_ROWS } from './json-limits.ts';
import type { ViewLines } from './view-lines.ts';

export type WindowShape = 'lines' | 'embedded';

/** The expanded text of a block, while it is in memory. */
interface BlockText extends ViewLines {
  /** View lines of each row of the block. */
  readonly counts: readonly number[];
}

interface Block {
  /** View lines, exact, also after the text was dropped. */
  readonly total: number;
  text: BlockText | null;
}

export interface JsonWindowState {
  readonly shape: WindowShape;
  /** Exact: the bounds of the blocks follow from it. */
  rowCount: number;
  readonly blockSize: number;
  /** The blocks ever expanded, in the order they first were. */
  readonly blocks: Map<number, Block>;
  observedRows: number;
  observedViewLines: number;
  /** View lines before each block, with the total at the end; made again after a change. */
  prefix: readonly number[] | null;
}

/** Both inclusive; −1 for a block that does not exist. */
export interface RowRange {
  readonly from: number;
  readonly to: number;
}

export interface WindowPlan {
  readonly firstBlock: number;
  readonly lastBlock: number;
  /** The view line on which the first block begins. */
  readonly baseViewLine: number;
  /** Blocks to read before the plan can be sliced. */
  readonly missing: readonly number[];
}

/** A place that stays put while blocks are read around it: a file row, and view lines into its expansion. */
export interface WindowAnchor {
  readonly row: number;
  readonly offset: number;
}

export interface WindowOptions {
  readonly shape: string;
  readonly rowCount: number;
  readonly blockSize?: number;
}

export function createWindowState({ shape, rowCount, blockSize = 0 }: WindowOptions): JsonWindowState {
  return {
    shape: shape === 'embedded' ? 'embedded' : 'lines',
    rowCount: wholeNumber(rowCount),
    blockSize: Math.max(1, Math.floor(blockSize || JSON_WINDOW_BLOCK_ROWS)),
    blocks: new Map(),
    observedRows: 0,
    observedViewLines: 0,
    prefix: null,
  };
}

const wholeNumber = (value: number) => Math.max(0, Math.floor(value) || 0);
const clamp = (value: number, max: number) => Math.min(Math.max(0, value), Math.max(0, max));

// Blocks and rows.

const blockCount = (state: JsonWindowState) => Math.ceil(state.rowCount / state.blockSize);

export function blockRangeOf(state: JsonWindowState, index: number): RowRange {
  if (index < 0 || index >= blockCount(state)) return { from: -1, to: -1 };
  const from = index * state.blockSize;
  return { from, to: Math.min(state.rowCount, from + state.blockSize) - 1 };
}

export const blockOfRow = (state: JsonWindowState, row: number) =>
  Math.floor(Math.max(0, row) / state.blockSize);

function rowsIn(state: JsonWindowState, index: number): number {
  const { from, to } = blockRangeOf(state, index);
  return from < 0 ? 0 : to - from + 1;
}

export const isRecorded = (state: JsonWindowState, index: number) => state.blocks.has(index);
export const isMaterialized = (state: JsonWindowState, index: number) => !!state.blocks.get(index)?.text;

/** The file has grown. What was its last row may be longer now, so the block is read again, and counts as before until then. */
export function growWindow(state: JsonWindowState, rowCount: number): void {
  const last = blockCount(state) - 1;
  const rowsBefore = rowsIn(state, last);
  state.rowCount = wholeNumber(rowCount);
  const block = state.blocks.get(last);
  if (block) {
    block.text = null;
    state.observedRows += rowsIn(state, last) - rowsBefore;
  }
  state.prefix = null;
}

// Totals and estimates. A row gives at least one view line: before anything was seen the scroll bar starts too short
// rather than too long.

const viewLinesPerRow = (state: JsonWindowState) =>
  state.observedRows === 0 ? 1 : state.observedViewLines / state.observedRows;

export const isEstimateConfident = (state: JsonWindowState) =>
  state.observedRows >= JSON_WINDOW_MIN_SAMPLE_ROWS;

const blockViewLines = (state: JsonWindowState, index: number) =>
  state.blocks.get(index)?.total ?? exactFraction(rowsIn(state, index) * viewLinesPerRow(state));

/** Fractions that add up without loss: a sum that ended just below a whole number would show the line before. */
const exactFraction = (value: number) => Math.round(value * 1024) / 1024;

/** Entry k counts the view lines before block k; fractions come from estimated blocks. */
function prefixViewLines(state: JsonWindowState): readonly number[] {
  if (state.prefix) return state.prefix;
  const prefix = [0];
  for (let index = 0; index < blockCount(state); index++) {
    prefix.push(prefix[index]! + blockViewLines(state, index));
  }
  state.prefix = prefix;
  return prefix;
}

export const totalViewLines = (state: JsonWindowState) => prefixViewLines(state).at(-1)!;

/** The last block that begins at or before a view line. */
function blockOfViewLine(prefix: readonly number[], viewLine: number): number {
  let low = 0;
  let high = prefix.length - 1;
  while (low < high) {
    const middle = (low + high) >> 1;
    if (prefix[middle]! > viewLine) high = middle;
    else low = middle + 1;
  }
  return Math.max(0, low - 1);
}

// A window of view lines: plan it, read what is missing, slice it.

export function planWindow(state: JsonWindowState, startViewLine: number, count: number): WindowPlan {
  if (blockCount(state) === 0) {
    return { firstBlock: 0, lastBlock: -1, baseViewLine: 0, missing: [] };
  }
  const prefix = prefixViewLines(state);
  const start = clamp(Math.floor(startViewLine), totalViewLines(state) - 1);
  const end = start + wholeNumber(count);
  // One block more than needed: an estimate too high would otherwise put the start before the first block.
  const firstBlock = Math.max(0, blockOfViewLine(prefix, start) - 1);
  let lastBlock = firstBlock;
  while (prefix[lastBlock + 1]! < end && lastBlock + 1 < blockCount(state)) lastBlock++;
  const missing: number[] = [];
  for (let index = firstBlock; index <= lastBlock; index++) {
    if (!isMaterialized(state, index)) missing.push(index);
  }
  return { firstBlock, lastBlock, baseViewLine: prefix[firstBlock]!, missing };
}

/** Takes in a block's expansion. A block that was read before counts only once in the mean. */
export function recordBlock(state: JsonWindowState, index: number, projection: ViewLines): boolean {
  const rows = rowsIn(state, index);
  if (rows === 0) return false;
  const { lines, originalLineNumbers, depths } = projection;
  const firstRow = index * state.blockSize;
  const counts = new Array<number>(rows).fill(0);
  for (const line of originalLineNumbers) {
    const row = line - firstRow;
    if (row >= 0 && row < rows) counts[row]!++;
  }
  const before = state.blocks.get(index);
  if (!before) state.observedRows += rows;
  state.observedViewLines += lines.length - (before?.total ?? 0);
  state.blocks.set(index, { total: lines.length, text: { lines, originalLineNumbers, depths, counts } });
  state.prefix = null;
  return true;
}

/** Null while a planned block is not in memory: a window is never shown in part. */
export function sliceWindow(
  state: JsonWindowState,
  plan: WindowPlan,
  startViewLine: number,
  count: number,
): ViewLines | null {
  const texts: BlockText[] = [];
  for (let index = plan.firstBlock; index <= plan.lastBlock; index++) {
    const text = state.blocks.get(index)?.text;
    if (!text) return null;
    texts.push(text);
  }
  const available = texts.reduce((sum, text) => sum + text.lines.length, 0);
  const skip = clamp(Math.floor(startViewLine) - plan.baseViewLine, available - 1);
  const from = Math.ceil(skip);
  const to = from + wholeNumber(count);
  const slice = { lines: [] as string[], originalLineNumbers: [] as number[], depths: [] as number[] };
  let before = 0;
  for (const text of texts) {
    const end = Math.min(text.lines.length, to - before);
    for (let i = Math.max(0, from - before); i < end; i++) {
      slice.lines.push(text.lines[i]!);
      slice.originalLineNumbers.push(text.originalLineNumbers[i]!);
      slice.depths.push(text.depths[i]!);
    }
    before += text.lines.length;
  }
  return slice;
}

/** Drops the text of the blocks farthest from `aroundBlock` until at most `max` keep theirs; returns their indices. */
export function trimBlocks(
  state: JsonWindowState,
  {
    aroundBlock = 0,
    max = Number.POSITIVE_INFINITY,
  }: { readonly aroundBlock?: number; readonly max?: number } = {},
): number[] {
  const held = [...state.blocks.keys()].filter((index) => isMaterialized(state, index));
  const excess = held.length - (Number.isFinite(max) ? wholeNumber(max) : held.length);
  const distance = (index: number) => Math.abs(index - aroundBlock);
  const dropped = held.sort((a, b) => distance(b) - distance(a)).slice(0, Math.max(0, excess));
  for (const index of dropped) state.blocks.get(index)!.text = null;
  return dropped;
}

// File rows and view lines.

/** The first view line of a file row: exact, up to the estimates before its block, while the block is in memory. */
export function rowToViewLine(state: JsonWindowState, row: number): number {
  if (blockCount(state) === 0) return 0;
  const target = clamp(Math.floor(row), state.rowCount - 1);
  const index = blockOfRow(state, target);
  const inBlock = target - index * state.blockSize;
  const counts = state.blocks.get(index)?.text?.counts;
  const offset = counts
    ? counts.slice(0, inBlock).reduce((sum, count) => sum + count, 0)
    : Math.round(inBlock * meanIn(state, index));
  return prefixViewLines(state)[index]! + offset;
}

/** A block whose text was dropped still has its own mean, which keeps an estimated row inside the block. */
const meanIn = (state: JsonWindowState, index: number) => blockViewLines(state, index) / rowsIn(state, index);

/**
 * The place shown at a view line. Reading blocks turns estimates into facts and moves every view line after them: take
 * the anchor before, and after each block ask `anchorToViewLine` where it is now.
 */
export function anchorAt(state: JsonWindowState, viewLine: number): WindowAnchor {
  if (blockCount(state) === 0) return { row: 0, offset: 0 };
  const prefix = prefixViewLines(state);
  const index = blockOfViewLine(prefix, viewLine);
  const firstRow = index * state.blockSize;
  const counts = state.blocks.get(index)?.text?.counts;
  let rest = Math.max(0, Math.ceil(viewLine - prefix[index]!));
  if (!counts) {
    const mean = meanIn(state, index);
    // The last row whose estimated first line, as `rowToViewLine` rounds it, is not after this one.
    const inBlock = clamp(Math.ceil((rest + 0.5) / mean) - 1, rowsIn(state, index) - 1);
    return { row: firstRow + inBlock, offset: Math.max(0, rest - Math.round(inBlock * mean)) };
  }
  let inBlock = 0;
  while (inBlock < counts.length - 1 && rest >= counts[inBlock]!) rest -= counts[inBlock++]!;
  return { row: firstRow + inBlock, offset: rest };
}

export function anchorToViewLine(state: JsonWindowState, { row, offset }: WindowAnchor): number {
  const counts = state.blocks.get(blockOfRow(state, row))?.text?.counts;
  const lines = counts?.[row % state.blockSize];
  return rowToViewLine(state, row) + (lines === undefined ? offset : clamp(offset, lines - 1));
}
