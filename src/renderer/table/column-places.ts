/**
 * Where the columns of a table lie sideways: which stay in sight, which are drawn, and what brings one into view. All is
 * counted in pixels from the line numbers on, from the widths alone, so nothing has to be drawn first.
 */

import { visibleColumnWindow } from '../../table/widths.ts';
import { CELL_OVERHEAD_CH, CELL_OVERHEAD_PX } from '../text-view/look.ts';
import { type DrawnColumns, freezeCount, type OpenTable, widthOf } from './open-table.ts';

/** What shows of the table, in pixels. */
export interface SidewaysView {
  /** One character of the text. */
  readonly character: number;
  readonly width: number;
  /** The line numbers, which always show. */
  readonly gutter: number;
  readonly scrollLeft: number;
}

/** A table is drawn whole unless it is so many times as wide as the view. */
const HVIRT_TRIGGER_RATIO = 3;
const HVIRT_COL_BUFFER = 8;

const overheadOf = (character: number) => character * CELL_OVERHEAD_CH + CELL_OVERHEAD_PX;

const pixelsOf = (table: OpenTable, col: number, character: number) =>
  widthOf(table, col) * character + overheadOf(character);

function startOf(table: OpenTable, col: number, character: number): number {
  let start = 0;
  for (let each = 0; each < col; each++) start += pixelsOf(table, each, character);
  return start;
}

/** How many columns stay in sight: as many as are wanted if half of the view is left to the others, else none. */
function frozenIn(table: OpenTable, { character, width, gutter }: SidewaysView): number {
  const wanted = freezeCount(table);
  return 2 * (gutter + startOf(table, wanted, character)) <= width ? wanted : 0;
}

/** The columns to draw in the view; the same record while those that are drawn last. */
export function columnsFor(table: OpenTable, view: SidewaysView): DrawnColumns {
  const { widths, drawn: before } = table;
  const { character: chPx, width: viewportW, scrollLeft } = view;
  const frozen = frozenIn(table, view);
  const windowWith = (buffer: number) =>
    visibleColumnWindow({
      ...{ widths, viewportW, chPx, scrollLeft, buffer },
      cellOverhead: overheadOf(chPx),
      freezeCount: frozen,
    });
  const isNarrow = viewportW <= 0 || startOf(table, widths.length, chPx) < viewportW * HVIRT_TRIGGER_RATIO;
  // Drawn beyond what shows, the columns last for a while of scrolling.
  const needed = isNarrow ? null : windowWith(1);
  const { window } = before;
  const isDrawn = needed && window ? window.from <= needed.from && window.to >= needed.to : needed === window;
  if (isDrawn && frozen === before.frozen) return before;
  return { frozen, window: needed && windowWith(HVIRT_COL_BUFFER) };
}

/** How far the table must be scrolled to show the column beside the frozen ones; as little as possible. */
export function scrollTo(table: OpenTable, col: number, view: SidewaysView): number {
  const { character, gutter, width, scrollLeft } = view;
  const { frozen } = table.drawn;
  if (col < frozen) return 0;
  const most = startOf(table, col, character) - startOf(table, frozen, character);
  const least = startOf(table, col + 1, character) + gutter - width;
  return Math.min(most, Math.max(least, scrollLeft));
}

/** The same columns at the left edge, in characters of another size. */
export function scrollIn(table: OpenTable, before: SidewaysView, character: number): number {
  let left = before.scrollLeft;
  for (let col = 0; col < table.widths.length; col++) {
    const width = pixelsOf(table, col, before.character);
    if (left < width) {
      return startOf(table, col, character) + (left / width) * pixelsOf(table, col, character);
    }
    left -= width;
  }
  return before.scrollLeft;
}
