/**
 * Keeps the text at the top of the viewport there when lines break anew, in another width, font or measure. The place is
 * remembered as a character, and stays the same one until the reader moves: whoever tries another look and goes back
 * finds everything where it was.
 */

import type { ScreenRow } from './numberings.ts';
import type { TextSurface } from './seams.ts';
import type { ReadingPoint } from './stores.ts';
import { boxOf, type TextPoint } from './text-points.ts';
import { layoutOf, pixelsTo } from './wrapped-lines.ts';

/** Heights of text that was never laid out are estimates: each step comes nearer. */
const MAX_STEPS = 6;

/** After every paint. True when it has moved the text, which brings another paint. */
export function keepReadingPoint(view: TextSurface): boolean {
  const { list, host, reading } = view;
  if (host.clientWidth === 0 || reading.returning) return false;
  const layout = `${layoutOf(view)},${view.look.lineHeight},${list.flow}`;
  const { moves, numbering } = list;
  const { point } = reading;
  if (point?.moves !== moves || point.numbering !== numbering) {
    const top = pointAtTop(view);
    reading.point = top && { ...top, layout, moves, numbering };
    return false;
  }
  if (point.layout === layout) return false;
  reading.point = { ...point, layout };
  if (list.flow) moveBackTo(view, point);
  return list.flow;
}

function moveBackTo(view: TextSurface, point: ReadingPoint): void {
  const { list, host, reading } = view;
  reading.returning = true;
  // Very long paragraphs are drawn in parts, which end where a line of the old layout ended.
  if (view.wrapped.drawnAt.size > 0) void list.render(true);
  bringIn(view, point);
  const top = lineTopOf(view, point);
  if (top !== null) list.scrollBy(top - host.getBoundingClientRect().top - point.below);
  // The text has moved, not the reader.
  list.moves = point.moves;
  reading.returning = false;
}

/** Scrolls wrapped text until a character is in the page, which may lie screens away in its own line. */
export function bringIn(view: TextSurface, point: TextPoint): void {
  const { list } = view;
  if (boxOf(list.win, point)) return;
  list.gotoLine(point.row);
  for (let step = 0; step < MAX_STEPS && !boxOf(list.win, point); step++) {
    const row = list.win.querySelector(`:scope > [data-line-no="${point.row}"]`);
    if (row) list.scrollBy(pixelsTo(view, row, point.offset));
  }
}

/** The first character of the line at the top, which may be cut by the viewport's edge; null until its row is drawn. */
function pointAtTop(view: TextSurface): (TextPoint & { readonly below: number }) | null {
  const { list, host } = view;
  const row = list.currentLine;
  const top = host.getBoundingClientRect().top;
  const element = list.win.querySelector(`:scope > [data-line-no="${row}"]`);
  if (!element) return null;
  if (!list.flow) return { row, offset: 0, below: 0 };
  const offset = firstCharacterWhere(view, row, ({ bottom }) => bottom > top + 1);
  return { row, offset, below: (lineTopOf(view, { row, offset }) ?? top) - top };
}

/** The first character that fits in a drawn row of wrapped text, as all lines behind it do; else the row's last one. */
export function firstCharacterWhere(
  { list: { win } }: TextSurface,
  row: ScreenRow,
  fits: (box: DOMRect) => boolean,
): number {
  const element = win.querySelector(`:scope > [data-line-no="${row}"]`)!;
  const parts = element.querySelectorAll<HTMLElement>('.line-run');
  const last = parts[parts.length - 1] ?? element.querySelector<HTMLElement>('.line-body')!;
  let low = Number(parts[0]?.dataset.from ?? 0);
  let high = Math.max(low, Number(last.dataset.from ?? 0) + last.textContent.length - 1);
  while (low < high) {
    const middle = (low + high) >> 1;
    if (fits(boxOf(win, { row, offset: middle })!)) high = middle;
    else low = middle + 1;
  }
  return low;
}

/** The upper edge of a character's line, which lies above the character's own: lines differ in their leading. */
function lineTopOf({ list, look }: TextSurface, point: TextPoint): number | null {
  const box = boxOf(list.win, point);
  return box && box.top - (look.lineHeight - box.height) / 2;
}
