/**
 * How wide each column is drawn, and which columns a table that is scrolled sideways has to draw at all. The unit is the
 * character cell (`text-width.ts`). Widths are a fact of the data and never follow the rows that happen to show, so a column
 * stays where it is.
 */

import { splitRow } from './cells.ts';
import type { TableSchema } from './schema.ts';
import { visualWidth } from './text-width.ts';

export const COL_MIN_WIDTH = 3;
/** The greatest width that is inferred, in character cells: a person may set more. */
export const COL_MAX_WIDTH = 40;
/** The most that a name adds to its column. */
const COL_NAME_WIDTH_CAP = 16;
export const WIDTH_SAMPLE_ROWS = 400;
/** One value of eighteen thousand characters must not widen its column … */
const WIDTH_PERCENTILE = 0.95;
/** … but numbers that have come to one more digit are read whole. */
const SPARE_WIDTH = 2;

/** Rows that tell how many columns there are. */
const COUNT_ROWS = 20;

export function computeColumnWidths({ names, dataRows }: Pick<TableSchema, 'names' | 'dataRows'>): number[] {
  const count = Math.max(names.length, ...dataRows.slice(0, COUNT_ROWS).map((row) => row.length));
  // From all over the table: ids and dates grow towards its end.
  const step = Math.max(1, (dataRows.length - 1) / (WIDTH_SAMPLE_ROWS - 1));
  const sample = Array.from(
    { length: Math.min(WIDTH_SAMPLE_ROWS, dataRows.length) },
    (_, at) => dataRows[Math.round(at * step)]!,
  );
  return Array.from({ length: count }, (_, col) => {
    const widths = sample.flatMap((row) => (row[col] ? visualWidth(row[col]) : [])).sort((a, b) => a - b);
    const name = Math.min(visualWidth(names[col]), COL_NAME_WIDTH_CAP);
    const [usual, widest] = [quantile(widths, WIDTH_PERCENTILE), widths.at(-1) ?? 0];
    const wanted = Math.max(widest - usual <= SPARE_WIDTH ? widest : usual, name);
    return Math.min(COL_MAX_WIDTH, Math.max(COL_MIN_WIDTH, wanted));
  });
}

/** Widths going by lines of data, without those of the header. */
export function columnWidthsOfLines(
  lines: readonly string[],
  delim = ',',
  names: readonly string[] = [],
): number[] {
  const dataRows = lines.slice(0, WIDTH_SAMPLE_ROWS).map((line) => splitRow(line, delim));
  return computeColumnWidths({ names, dataRows });
}

/** Nearest rank; 0 for an empty list. */
function quantile(sorted: readonly number[], share: number): number {
  return sorted[Math.ceil(share * sorted.length) - 1] ?? 0;
}

// The columns that are drawn

/** The columns from `from` to before `to`, and what stands in for the others. Frozen columns are always drawn beside them. */
export interface ColumnWindow {
  readonly from: number;
  readonly to: number;
  /** The widths of the columns left out, and their number: each takes the fixed room of a cell as well. */
  readonly padLeft: number;
  readonly padRight: number;
  readonly padLeftCells: number;
  readonly padRightCells: number;
}

export interface SidewaysView {
  readonly scrollLeft: number;
  readonly viewportW: number;
  /** Pixels of one character cell, and what a table cell takes beyond its characters. */
  readonly chPx: number;
  readonly cellOverhead: number;
}

export function visibleColumnWindow({
  widths,
  scrollLeft,
  viewportW,
  chPx,
  cellOverhead,
  freezeCount = 0,
  buffer = 0,
}: SidewaysView & {
  readonly widths: readonly number[];
  readonly freezeCount?: number;
  /** Columns more on either side. */
  readonly buffer?: number;
}): ColumnWindow {
  const frozen = Math.min(freezeCount, widths.length);
  const pixels = widths.map((width) => width * chPx + cellOverhead);
  // What lies under the frozen columns doesn't show.
  const start = scrollLeft + sum(pixels.slice(0, frozen));
  const end = scrollLeft + viewportW;
  let first = -1;
  let last = -1;
  let x = 0;
  for (const [col, width] of pixels.entries()) {
    if (x + width > start && x < end) {
      if (first < 0) first = col;
      last = col;
    }
    x += width;
  }
  const from = Math.max(frozen, (first < 0 ? frozen : first) - buffer);
  const to = Math.max(from, Math.min(widths.length, (first < 0 ? frozen : last + 1) + buffer));
  return {
    from,
    to,
    padLeft: sum(widths.slice(frozen, from)),
    padRight: sum(widths.slice(to)),
    padLeftCells: from - frozen,
    padRightCells: widths.length - to,
  };
}

const sum = (numbers: readonly number[]) => numbers.reduce((total, each) => total + each, 0);
