/**
 * Keeps the text at the top of the viewport there when lines break anew, in another width, font or measure. The place is
 * remembered as a character, and stays the same one until the reader moves: whoever tries another look and goes back
 * finds everything where it was.
 */

import type { TextSurface } from './seams.ts';
import { boxOf, type TextPoint } from './text-points.ts';
import { layoutOf, pixelsTo } from './wrapped-lines.ts';

export interface ReadingPoint extends TextPoint {
  /** Pixels from the viewport's top down to the character. */
  readonly below: number;
  /** What it was read in, and where the list stood: tells a new layout from a reader who has moved. */
  readonly layout: string;
  readonly position: string;
  readonly numbering: number;
}

/** Heights of text that was never laid out are estimates: each step comes nearer. */
const MAX_STEPS = 6;

/** After every paint. True when it has moved the text, which brings another paint. */
export function keepReadingPoint(view: TextSurface): boolean {
  const { list, host, reading } = view;
  if (host.clientWidth === 0 || reading.returning) return false;
  const layout = `${layoutOf(view)},${view.state.lineHeight},${list.flow}`;
  const position = positionOf(view);
  const { point } = reading;
  const hasMoved = point?.layout === layout && point.position !== position;
  if (!point || hasMoved || point.numbering !== list.numbering) {
    const top = pointAtTop(view);
    reading.point = top && { ...top, layout, position, numbering: list.numbering };
    return false;
  }
  if (point.layout === layout) return false;
  if (list.flow) {
    reading.returning = true;
    // Parts of a long paragraph were cut for the old lines.
    if (view.wrapped.drawnAt.size > 0) void list.render(true);
    bringIn(view, point);
    const box = boxOf(list.win, point);
    if (box) list.scrollBy(box.top - host.getBoundingClientRect().top - point.below);
    reading.returning = false;
  }
  reading.point = { ...point, layout, position: positionOf(view) };
  return list.flow;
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

function positionOf({ list }: TextSurface): string {
  const row = list.currentLine;
  return `${row}:${Math.round(list.pixelsAbove(row))}`;
}

/** The first character of the line at the top, which may be cut by the viewport's edge; null until its row is drawn. */
function pointAtTop({ list, host }: TextSurface): (TextPoint & { readonly below: number }) | null {
  const row = list.currentLine;
  const top = host.getBoundingClientRect().top;
  const element = list.win.querySelector(`:scope > [data-line-no="${row}"]`);
  if (!element) return null;
  if (!list.flow) return { row, offset: 0, below: 0 };
  const parts = element.querySelectorAll<HTMLElement>('.line-run');
  const last = parts[parts.length - 1] ?? element.querySelector<HTMLElement>('.line-body')!;
  let low = Number(parts[0]?.dataset.from ?? 0);
  let high = Math.max(low, Number(last.dataset.from ?? 0) + last.textContent.length - 1);
  while (low < high) {
    const middle = (low + high) >> 1;
    if (boxOf(list.win, { row, offset: middle })!.bottom > top + 1) high = middle;
    else low = middle + 1;
  }
  return { row, offset: low, below: (boxOf(list.win, { row, offset: low })?.top ?? top) - top };
}
