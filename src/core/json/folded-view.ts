/**
 * What is done to the state of the text view's JSON mode while it shows. A whole JSON text is expanded once and can be folded; line-wise JSON goes through the block window. The two exclude
 * each other. Lines of the file and view lines count from 0.
 */

import { type FoldRanges, foldRanges, visibleLines } from './fold-ranges.ts';
import { type JsonIssue, type JsonLintResult, lintJson, lintJsonLines, type SourceRow } from './lint.ts';
import { addIssues, createJsonState, type JsonViewState } from './state.ts';
import { type JsonProjection, projectJson, type ViewLines } from './view-lines.ts';
import type { WholeExpansion } from './whole.ts';
import {
  anchorAt,
  anchorToViewLine,
  blockRangeOf,
  createWindowState,
  growWindow,
  isRecorded,
  type JsonWindowState,
  planWindow,
  type RowRange,
  recordBlock,
  rowToViewLine,
  sliceWindow,
  totalViewLines,
  trimBlocks,
  type WindowAnchor,
  type WindowOptions,
  type WindowPlan,
} from './window.ts';

export { foldSummary } from './fold-ranges.ts';
export type { JsonViewState } from './state.ts';

export interface ExpandResult {
  readonly ok: boolean;
  readonly viewLines: number;
  readonly error: Pick<JsonIssue, 'message'> | null;
}

// Whole expansion.

/** The caller empties `collapsed` and `window` when it goes over to the new expansion. */
export function acceptExpansion(
  state: JsonViewState,
  { projection, roundtripFailed }: WholeExpansion,
): ExpandResult {
  state.errors.clear();
  state.notes.clear();
  state.foldRanges = null;
  const viewLines = projection.lines.length;
  if (roundtripFailed !== undefined) {
    state.expanded = null;
    return { ok: false, viewLines, error: { message: roundtripFailed } };
  }
  addIssues(state, projection);
  state.expanded = projection;
  return { ok: state.errors.size === 0, viewLines, error: projection.errors[0] ?? null };
}

// The block window. Each answers for itself when there is none.

export function enterWindow(state: JsonViewState, options: WindowOptions): JsonWindowState {
  const { detect } = state;
  const window = createWindowState(options);
  Object.assign(state, createJsonState(), { detect, window });
  return window;
}

export const windowPlanOf = (
  { window }: JsonViewState,
  startViewLine: number,
  count: number,
): WindowPlan | null => window && planWindow(window, startViewLine, count);

export const windowSliceWith = (
  { window }: JsonViewState,
  plan: WindowPlan | null,
  startViewLine: number,
  count: number,
): ViewLines | null => window && plan && sliceWindow(window, plan, startViewLine, count);

/** Writes nothing into the state: `windowRecord` does. */
export const projectBlock = ({ window, detect }: JsonViewState, rows: readonly SourceRow[]): JsonProjection =>
  projectJson(rows, { shape: window?.shape ?? detect?.shape, tolerant: true });

/** A block that is read again, after its text was dropped, adds no issue twice. */
export function windowRecord(state: JsonViewState, index: number, projection: JsonProjection): boolean {
  const { window } = state;
  if (!window) return false;
  const known = isRecorded(window, index);
  const recorded = recordBlock(window, index, projection);
  if (recorded && !known) addIssues(state, projection);
  return recorded;
}

export const windowTrim = (
  { window }: JsonViewState,
  options: { readonly aroundBlock?: number; readonly max?: number },
): number[] => (window ? trimBlocks(window, options) : []);

export const windowTotal = ({ window }: JsonViewState): number => (window ? totalViewLines(window) : 0);

export function windowGrow({ window }: JsonViewState, rowCount: number): void {
  if (window) growWindow(window, rowCount);
}

export const windowRowToViewLine = ({ window }: JsonViewState, row: number): number =>
  window ? rowToViewLine(window, row) : row;

export const windowBlockRange = ({ window }: JsonViewState, index: number): RowRange =>
  window ? blockRangeOf(window, index) : { from: -1, to: -1 };

/**
 * Keeps a place while blocks are loaded: take the anchor of the view line, then plan at `windowAnchorLine`, load what is
 * missing and plan again, until nothing is. Then set total and scroll position from the line of that moment, and paint.
 */
export const windowAnchorAt = ({ window }: JsonViewState, viewLine: number): WindowAnchor =>
  window ? anchorAt(window, viewLine) : { row: viewLine, offset: 0 };

export const windowAnchorLine = ({ window }: JsonViewState, anchor: WindowAnchor): number =>
  window ? anchorToViewLine(window, anchor) : anchor.row;

// Folds, over a whole expansion only: the window knows no depths beyond the blocks in memory.

function ensureRanges(state: JsonViewState): FoldRanges | null {
  if (state.expanded) state.foldRanges ??= foldRanges(state.expanded.depths);
  return state.foldRanges;
}

export function foldInfoAt(state: JsonViewState, viewLine: number) {
  const ranges = ensureRanges(state);
  if (!ranges?.foldable[viewLine]) return { foldable: false, collapsed: false, hidden: 0 };
  return {
    foldable: true,
    collapsed: state.collapsed.has(viewLine),
    hidden: ranges.childCount[viewLine]!,
  };
}

export function toggleFold(state: JsonViewState, viewLine: number): boolean {
  if (!foldInfoAt(state, viewLine).foldable) return false;
  if (!state.collapsed.delete(viewLine)) state.collapsed.add(viewLine);
  return true;
}

export function expandAllFolds({ collapsed }: JsonViewState): boolean {
  const any = collapsed.size > 0;
  collapsed.clear();
  return any;
}

/** Folds the containers directly inside the outermost ones, so that the first level of members stays readable. */
export function collapseToTopLevel(state: JsonViewState): boolean {
  const depths = state.expanded?.depths ?? [];
  const heads = ensureRanges(state)?.foldable.flatMap((foldable, line) => (foldable ? [line] : [])) ?? [];
  const outermost = heads.reduce((least, line) => Math.min(least, depths[line]!), Number.POSITIVE_INFINITY);
  const next = new Set(heads.filter((line) => depths[line] === outermost + 1));
  const same = next.size === state.collapsed.size && [...next].every((line) => state.collapsed.has(line));
  if (next.size === 0 || same) return false;
  state.collapsed = next;
  return true;
}

/** Null when nothing is folded. */
export function visibleMask(state: JsonViewState): boolean[] | null {
  const ranges = ensureRanges(state);
  if (!state.expanded || !ranges || state.collapsed.size === 0) return null;
  return visibleLines(state.collapsed, ranges, state.expanded.lines.length);
}

// Errors and notes.

export const lintLinesBatch = (
  rows: readonly SourceRow[],
  { strict = true }: { readonly strict?: boolean } = {},
): JsonLintResult => lintJsonLines(rows, { tolerant: !strict });

export function lintWhole(
  rows: readonly SourceRow[],
  { strict = true }: { readonly strict?: boolean } = {},
): JsonLintResult {
  const text = rows.map((row) => row.text).join('\n');
  return { ...lintJson(text, { offsetLine: rows[0]?.line, tolerant: !strict }), checked: 1 };
}

// Lines of the file and view lines.

/** The first view line of a file line, or of the next line that exists. */
export function toViewLine(state: JsonViewState, originalLine: number): number {
  if (!state.expanded) return windowRowToViewLine(state, originalLine);
  const numbers = state.expanded.originalLineNumbers;
  let low = 0;
  let high = Math.max(0, numbers.length - 1);
  while (low < high) {
    const middle = (low + high) >> 1;
    if (numbers[middle]! >= originalLine) high = middle;
    else low = middle + 1;
  }
  return low;
}
