/**
 * How the rows of compared tables are drawn: their cells with both values, told in words, and fitted into a column. Changed
 * cells are known by their place among the common columns, and drawn by their place among all: only this module translates.
 */

import { visualWidth } from '../text-width.ts';
import type { ColumnPair, ColumnStatus } from './columns.ts';

/** UTF-16 units of each value of a changed cell. */
const CELL_ARROW_SIDE_MAX_CHARS = 60;
/** Columns that the spoken description of a row names. */
const CELL_SR_MAX_COLS = 2;
const CELL_SR_VALUE_MAX_CHARS = 24;

export interface CellLayoutEntry {
  readonly name: string;
  readonly status: ColumnStatus;
  /** −1 on the side that hasn't the column. */
  readonly aCol: number;
  readonly bCol: number;
  /** The place among the common columns, −1 for any other. */
  readonly matchIndex: number;
}

/** Made once for a comparison, in the order in which columns are drawn. */
export function cellLayout(order: readonly ColumnPair[]): CellLayoutEntry[] {
  let common = 0;
  return order.map(({ name, status, aCol, bCol }) => ({
    name,
    status,
    aCol: aCol ?? -1,
    bCol: bCol ?? -1,
    matchIndex: status === 'common' ? common++ : -1,
  }));
}

export interface DiffCell {
  readonly name: string;
  readonly status: ColumnStatus;
  /** Null where the row has no such cell; "" is an empty one. */
  readonly a: string | null;
  readonly b: string | null;
  readonly changed: boolean;
}

export interface RowOfCells {
  readonly aCells: readonly string[] | null;
  readonly bCells: readonly string[] | null;
  readonly changedCols: readonly number[];
}

export function rowCells(
  layout: readonly CellLayoutEntry[],
  { aCells, bCells, changedCols }: RowOfCells,
): DiffCell[] {
  return layout.map(({ name, status, aCol, bCol, matchIndex }) => ({
    name,
    status,
    a: aCells?.[aCol] ?? null,
    b: bCells?.[bCol] ?? null,
    changed: changedCols.includes(matchIndex),
  }));
}

const clip = (text: string, most: number) => (text.length > most ? `${text.slice(0, most)}…` : text);

/** What has changed in a row, for those who hear it; "" for nothing. */
export function describeChangedCells(cells: readonly DiffCell[]): string {
  const changed = cells.filter((cell) => cell.changed);
  const told = changed.slice(0, CELL_SR_MAX_COLS).map(({ name, a, b }) => {
    const [old, now] = [a, b].map((value) => clip(value ?? '', CELL_SR_VALUE_MAX_CHARS));
    return `${name || '（未命名列）'} 由 ${old} 改为 ${now}`;
  });
  const more = changed.length - told.length;
  return told.join('、') + (more > 0 ? `（另 ${more} 列）` : '');
}

/** How a changed cell shows its old and new value. Widths are character cells. */
export interface ChangedCellFit {
  /** The column's name stands before the old value. */
  readonly withName: boolean;
  /** "": only the new value is drawn. */
  readonly oldText: string;
  /** What the old value may take. */
  readonly oldMax: number;
  readonly newText: string;
  readonly newCut: boolean;
}

/** The arrow between both values, with the space around it. */
const ARROW_WIDTH = 2;
const NAME_GAP = 1;
/** Three characters and "…": less isn't worth an old value. */
const OLD_MIN_WIDTH = 4;

/** The new value comes first: a reader looks at the new file. */
export function fitChangedCell({
  name = '',
  a = '',
  b = '',
  width = 0,
}: {
  readonly name?: string;
  readonly a?: string | null;
  readonly b?: string | null;
  readonly width?: number;
}): ChangedCellFit {
  const [old, now] = [a ?? '', b ?? ''];
  const oldText = clip(old, CELL_ARROW_SIDE_MAX_CHARS);
  const room = Math.trunc(width) || 0;
  if (room <= 0) {
    const newText = clip(now, CELL_ARROW_SIDE_MAX_CHARS);
    return { withName: true, oldText, oldMax: 0, newText, newCut: newText !== now };
  }
  const { text: newText, cut: newCut } = fitCellText(now, room);
  const spare = room - visualWidth(newText) - ARROW_WIDTH;
  if (old === '' || spare < OLD_MIN_WIDTH) {
    return { withName: false, oldText: '', oldMax: 0, newText, newCut };
  }
  const nameWidth = name === '' ? 0 : visualWidth(`〔${name}〕`) + NAME_GAP;
  const withName = nameWidth > 0 && nameWidth + OLD_MIN_WIDTH <= spare;
  return { withName, oldText, oldMax: withName ? spare - nameWidth : spare, newText, newCut };
}

/** As much of a text as fits, with "…" where it was cut. */
function fitCellText(text: string, width: number): { readonly text: string; readonly cut: boolean } {
  if (visualWidth(text) <= width) return { text, cut: false };
  let kept = '';
  let used = 0;
  for (const char of text) {
    used += visualWidth(char);
    if (used > width - 1) break;
    kept += char;
  }
  return { text: `${kept}…`, cut: true };
}
