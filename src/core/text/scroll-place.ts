/**
 * Reading counts pixels, the scroll bar counts rows. Where rows differ in height, or outnumber the pixels a page can
 * scroll, the two part: the place of the reader is then a row and the pixels of it above the viewport, and the bar is
 * set to that place whenever scrolling rests. Numbers in, numbers out.
 */

import { type ScrollMap, scrollMapper } from './virtual-window.ts';

export interface ReadingPlace {
  readonly row: number;
  /** Pixels from the row's top to the viewport's. May reach beyond the row until the rows there are measured. */
  readonly inside: number;
}

/** Measured rows, in pixels from the top of the first: one edge a row and the bottom of the last. */
export interface DrawnRows {
  readonly start: number;
  readonly edges: readonly number[];
}

export interface BarRequest {
  readonly totalRows: number;
  readonly lineHeight: number;
  readonly viewportHeight: number;
  readonly heightLimit: number;
}

export interface BarPosition {
  /** The height of the scrolling content. */
  readonly height: number;
  readonly scrollTop: number;
}

/** Pages report positions that are off by a fraction of a pixel. */
const EPSILON = 0.5;

/** Room that the bar keeps on both sides while there is text, in viewports: what one stroke of the wheel may use up. */
const ROOM_SCREENS = 2;

export const TOP: ReadingPlace = { row: 0, inside: 0 };

/** The last row's end at the lower edge of the viewport, whatever the height of that row. */
export const endPlace = (totalRows: number, viewport: number): ReadingPlace => ({
  row: totalRows,
  inside: -viewport,
});

export const endOf = (drawn: DrawnRows): number => drawn.start + drawn.edges.length - 1;

export const bottomOf = (drawn: DrawnRows): number => drawn.edges.at(-1) ?? 0;

/** The viewport's top in pixels from the top of the drawn rows; null when the place lies elsewhere. */
export function offsetOf(place: ReadingPlace, drawn: DrawnRows): number | null {
  const edge = drawn.edges[place.row - drawn.start];
  return edge === undefined ? null : edge + place.inside;
}

/** The inverse. An offset beyond the drawn rows counts from the nearest of their ends. */
export function placeAt(offset: number, drawn: DrawnRows): ReadingPlace {
  const { start, edges } = drawn;
  let index = 0;
  for (let step = 1 << Math.floor(Math.log2(edges.length)); step >= 1; step /= 2) {
    if (index + step < edges.length && edges[index + step]! <= offset + EPSILON) index += step;
  }
  return { row: start + index, inside: offset - (edges[index] ?? 0) };
}

/** Nothing lies above the first row and below the last; a text shorter than the viewport hangs from its top. */
export function keepInText(offset: number, drawn: DrawnRows, viewport: number, totalRows: number): number {
  const low = drawn.start === 0 ? 0 : Number.NEGATIVE_INFINITY;
  const high = endOf(drawn) >= totalRows ? bottomOf(drawn) - viewport : Number.POSITIVE_INFINITY;
  return Math.max(low, Math.min(high, offset));
}

/** Whether the drawn rows fill the viewport, as far as there is text. */
export function fillsViewport(
  offset: number,
  drawn: DrawnRows,
  viewport: number,
  totalRows: number,
): boolean {
  const above = drawn.start === 0 || offset >= -EPSILON;
  return above && (endOf(drawn) >= totalRows || offset + viewport <= bottomOf(drawn) + EPSILON);
}

function mapOf(request: BarRequest): ScrollMap {
  const { totalRows, lineHeight, viewportHeight, heightLimit } = request;
  return scrollMapper(totalRows, lineHeight, viewportHeight, heightLimit);
}

/**
 * Where the bar stands for an offset within the drawn rows: by row, yet never nearer to an end than the text is, so
 * that the next stroke can reach it. With rows of one line height each this is the row's own position.
 */
export function barAt(offset: number, drawn: DrawnRows, request: BarRequest): BarPosition {
  const { totalRows, lineHeight, viewportHeight } = request;
  const bottom = bottomOf(drawn);
  const end = endOf(drawn);
  if (drawn.start === 0 && end >= totalRows) return { height: bottom, scrollTop: Math.max(0, offset) };

  const map = mapOf(request);
  // Rows that are not measured count as one line each. Where that is too much, the bar has room left at the end.
  const above = Math.max(0, offset + drawn.start * lineHeight);
  const below = Math.max(0, bottom - offset - viewportHeight + Math.max(0, totalRows - end) * lineHeight);
  const room = viewportHeight * ROOM_SCREENS;
  const [roomAbove, roomBelow] = [Math.min(room, above), Math.min(room, below)];
  const height = Math.max(map.scrollHeight, roomAbove + viewportHeight + roomBelow);
  const range = height - viewportHeight;
  if (below < 1) return { height, scrollTop: range };

  const { row, inside } = placeAt(offset, drawn);
  const edge = drawn.edges[row - drawn.start] ?? 0;
  const rowHeight = (drawn.edges[row - drawn.start + 1] ?? edge + lineHeight) - edge;
  const byRow = map.toScroll(row) + (inside / rowHeight) * (map.toScroll(row + 1) - map.toScroll(row));
  const stretched = map.scrollRange > 0 ? (byRow * range) / map.scrollRange : byRow;
  return {
    height,
    scrollTop: Math.round(Math.max(roomAbove, Math.min(range - roomBelow, stretched))),
  };
}

/** The place that a person means who puts the bar at a position; the last position means the end of the text. */
export function placeOnBar(bar: BarPosition, request: BarRequest): ReadingPlace {
  const range = bar.height - request.viewportHeight;
  if (bar.scrollTop < 1 || range <= 0) return TOP;
  if (bar.scrollTop >= range - 1) return endPlace(request.totalRows, request.viewportHeight);
  const map = mapOf(request);
  const position = (bar.scrollTop * map.scrollRange) / range;
  const row = map.toLine(position);
  return { row, inside: map.scaled ? 0 : Math.max(0, position - map.toScroll(row)) };
}

/**
 * The top of a line of wrapped text near an offset: with `Math.floor` of the line that the offset cuts, with `Math.ceil`
 * of the first one below it, with `Math.round` of the nearer one. Rows consist of lines, and perhaps a gap below the last.
 */
export function lineTop(
  offset: number,
  drawn: DrawnRows,
  lineHeight: number,
  toLine: (lines: number) => number,
): number {
  const { row, inside } = placeAt(offset, drawn);
  const [edge, next] = drawn.edges.slice(row - drawn.start, row - drawn.start + 2);
  if (edge === undefined || next === undefined) return offset;
  const lines = Math.max(1, Math.floor((next - edge + EPSILON) / lineHeight));
  const slack = toLine === Math.ceil ? -EPSILON : EPSILON;
  const line = toLine((inside + slack) / lineHeight);
  return line < lines ? edge + line * lineHeight : next;
}

/**
 * Where the next page begins: at the first line that the viewport doesn't show whole. Null at the end of the text. A
 * line taller than the viewport is read in viewports.
 */
export function nextPageOffset(
  offset: number,
  drawn: DrawnRows,
  lineHeight: number,
  viewport: number,
): number | null {
  const bottom = offset + viewport;
  if (bottom >= bottomOf(drawn) - EPSILON) return null;
  const start = lineTop(bottom, drawn, lineHeight, Math.floor);
  return start > offset + EPSILON ? start : bottom;
}
