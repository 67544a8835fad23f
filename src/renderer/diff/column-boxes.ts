/**
 * The columns of compared tables: one set of widths for every row, for both panes and for their names. All sums are in
 * characters: in pixels they would drift by a column over sixty.
 */

import type { DiffSide, DiffSummary } from '../../bridge/families/diff.ts';
import { type CellLayoutEntry, cellLayout } from '../../table/diff/layout.ts';
import { COL_MIN_WIDTH } from '../../table/widths.ts';

export interface TableColumns {
  readonly layout: readonly CellLayoutEntry[];
  /** 0: as wide as what is in it. */
  readonly widths: readonly number[];
  readonly delims: Readonly<Record<DiffSide, string>>;
}

/** The columns that are drawn, and the room of the others. */
export interface ColumnWindow {
  readonly from: number;
  /** The first that isn't drawn. */
  readonly to: number;
  readonly padLeft: number;
  readonly padRight: number;
}

/** What a separator takes. */
const SEPARATOR_CH = 1.2;
/** The room for the sign before the name of a column that only one table has. */
const SIGN_CH = 2;
/** Fewer are always drawn: stand-ins cost something, too. */
const MOST_WHOLE = 12;
/** Drawn on either side of the viewport, so that a person who scrolls doesn't see the end of it. */
const BESIDE_CH = 24;

/** Null for anything but tables. */
export function columnsOf({ mode, columns, delimA, delimB }: DiffSummary): TableColumns | null {
  const { order, widthsA, widthsB } = columns;
  if (mode !== 'table' || order.length === 0) return null;
  const widthOf = ({ aCol, bCol, status }: CellLayoutEntry) => {
    const sign = status === 'common' ? 0 : SIGN_CH;
    return widthsA && widthsB ? Math.max(COL_MIN_WIDTH, widthsA[aCol] ?? 0, widthsB[bCol] ?? 0) + sign : 0;
  };
  const layout = cellLayout(order);
  return { layout, widths: layout.map(widthOf), delims: { a: delimA || ',', b: delimB || ',' } };
}

/** `left` and `viewport` in characters. */
export function columnWindow(widths: readonly number[], left: number, viewport: number): ColumnWindow {
  const count = widths.length;
  const all = { from: 0, to: count, padLeft: 0, padRight: 0 };
  if (count <= MOST_WHOLE || widths.includes(0) || !(viewport > 0)) return all;
  const starts = startsOf(widths);
  const isNear = (column: number) =>
    starts[column + 1]! > left - BESIDE_CH && starts[column]! < left + viewport + BESIDE_CH;
  const near = [...widths.keys()].filter(isNear);
  const [from, last] = [near[0], near.at(-1)];
  if (from === undefined || last === undefined) return all;
  const to = last + 1;
  return { from, to, padLeft: starts[from]!, padRight: starts[count]! - starts[to]! };
}

/** Where each column begins, and at the end the width of all. */
export function startsOf(widths: readonly number[]): number[] {
  const starts = [0];
  for (const [column, width] of widths.entries()) {
    const separator = column < widths.length - 1 ? SEPARATOR_CH : 0;
    starts.push(starts[column]! + width + separator);
  }
  return starts;
}
