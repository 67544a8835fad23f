/**
 * The sentence that is read aloud, on the screen: in view, and marked there. It is found by its characters in the file,
 * so it is the same one in every width and mode, and in a paragraph taller than the window.
 */

import { widthBefore } from './long-lines.ts';
import type { FileLine, ScreenRow } from './numberings.ts';
import { bringIn, firstCharacterWhere } from './reading-point.ts';
import { shownTable } from './rows.ts';
import type { TextSurface } from './seams.ts';
import { boxOf, domPointOf, type TextPoint, textPointOf } from './text-points.ts';

export interface SpokenText {
  readonly startLine: FileLine;
  readonly startCol: number;
  readonly endLine: FileLine;
  /** The last character's place in its line, in UTF-16 units. */
  readonly endCol: number;
}

export interface FilePlace {
  readonly line: FileLine;
  readonly col: number;
}

/** Where the beginning comes to stand, as a share of the window: most of the page is still to be read. */
const READING_SHARE = 0.25;
/** A paragraph of which only the first line shows at the lower edge is out of sight. */
const MARGIN_PX = 60;
/** More than this of a line above the edge, and it counts as cut. */
const CUT_PX = 2;

/** The element that scrolls what is read now. */
export const readingHost = ({ host, parts }: TextSurface): HTMLElement =>
  parts.markdown?.active ? parts.markdown.host : host;

/** The first character that stands in a whole line of the page, with the blanks before it. Null on an empty page. */
export function placeInView(view: TextSurface): FilePlace | null {
  const { list, host, parts } = view;
  if (parts.markdown?.active) return { line: parts.markdown.firstLineInView, col: 0 };
  let row = list.currentLine;
  let col = 0;
  if (list.pixelsAbove(row) > CUT_PX) {
    const edge = host.getBoundingClientRect().top - CUT_PX;
    const isWhole = ({ top }: DOMRect) => top >= edge;
    if (list.flow && rowIn(view, row)) col = firstCharacterWhere(view, row, isWhole);
    if (col === 0 || !isWhole(boxOf(list.win, { row, offset: col })!)) {
      row++;
      col = 0;
    }
  }
  const line = view.rows.lineOf(row) ?? view.rows.lineOf(list.currentLine);
  const before = (showsLines(view) && view.rows.textOf(row)?.slice(0, col)) || '';
  return line === null ? null : { line, col: before.trimEnd().length };
}

export function revealSpoken(view: TextSurface, spoken: SpokenText): boolean {
  const { list, host, parts } = view;
  const page = readingHost(view).getBoundingClientRect();
  if (parts.markdown?.active) {
    const block = parts.markdown.blockOf(spoken.startLine)?.getBoundingClientRect();
    const isShown = !block || (block.top >= page.top && block.top <= page.bottom - MARGIN_PX);
    if (!isShown) parts.markdown.gotoLine(spoken.startLine);
    return true;
  }
  const points = pointsOf(view, spoken);
  if (!points) return true;
  const { start, end } = points;
  const first = boxOf(list.win, start);
  const last = boxOf(list.win, end);
  if (!first || !last || first.top < page.top || last.bottom > page.top + host.clientHeight) {
    if (list.flow) bringIn(view, start);
    else if (!first) list.gotoLine(start.row);
    const box = boxOf(list.win, start);
    if (box) list.scrollBy(box.top - page.top - host.clientHeight * READING_SHARE);
    else if (!rowIn(view, start.row)) return false;
  }
  return list.flow || revealSideways(view, start, first);
}

/** Only the part of a very long line around the viewport is drawn, and where others begin is known roughly. */
function revealSideways(view: TextSurface, { row, offset }: TextPoint, box: DOMRect | null): boolean {
  const { host } = view;
  const left = host.clientWidth * READING_SHARE;
  if (!box) {
    host.scrollLeft = widthBefore(view, view.rows.textOf(row) ?? '', offset) - left;
    return false;
  }
  const x = box.left - host.getBoundingClientRect().left;
  if (x < 0 || x > host.clientWidth) host.scrollLeft += x - left;
  return true;
}

const rowIn = ({ list }: TextSurface, row: ScreenRow) =>
  list.win.querySelector(`:scope > [data-line-no="${row}"]`);

export function markSpoken(view: TextSurface, spoken: SpokenText | null): readonly Range[] {
  for (const row of view.list.win.querySelectorAll<HTMLElement>(':scope > .line')) {
    const line = Number(row.dataset.line) - 1;
    row.classList.toggle('narrating', !!spoken && line >= spoken.startLine && line <= spoken.endLine);
  }
  return spoken ? rangesOf(view, spoken) : [];
}

/** One for each row: between them stand the line numbers. */
function rangesOf(view: TextSurface, spoken: SpokenText): readonly Range[] {
  const { list, parts } = view;
  if (parts.markdown?.active) {
    const block = parts.markdown.blockOf(spoken.startLine);
    const range = document.createRange();
    if (block) range.selectNodeContents(block);
    return [range];
  }
  const points = pointsOf(view, spoken);
  if (!points) return [];
  const { start, end } = points;
  return [...list.win.querySelectorAll<HTMLElement>(':scope > .line:not(.blank)')]
    .map(({ dataset }) => Number(dataset.lineNo))
    .filter((row) => row >= start.row && row <= end.row)
    .map((row) => {
      const from = domPointOf(list.win, { row, offset: row === start.row ? start.offset : 0 });
      const isCut = row === end.row && showsLines(view);
      const offset = isCut ? end.offset + 1 : Number.POSITIVE_INFINITY;
      const to = domPointOf(list.win, { row, offset });
      const range = document.createRange();
      range.setStart(from.node, from.offset);
      range.setEnd(to.node, to.offset);
      return range;
    });
}

export function placeAtPoint(view: TextSurface, x: number, y: number): FilePlace | null {
  if (view.parts.markdown?.active) {
    const line = view.parts.markdown.lineAtPoint(x, y);
    return line === null ? null : { line, col: 0 };
  }
  const caret = document.caretPositionFromPoint(x, y);
  if (!caret || !view.list.win.contains(caret.offsetNode)) return null;
  const { row, offset } = textPointOf(view.list.win, { node: caret.offsetNode, offset: caret.offset }, 0);
  const line = view.rows.lineOf(row);
  return line === null ? null : { line, col: showsLines(view) ? offset : 0 };
}

/** Rows of tables and of formatted JSON don't show their line as it is written: they count as a whole. */
const showsLines = (view: TextSurface) => !view.rows.formatted && !shownTable(view);

/** Null for lines that a filter hides. */
function pointsOf(view: TextSurface, spoken: SpokenText): { start: TextPoint; end: TextPoint } | null {
  const pointAt = (line: FileLine, col: number) => ({
    row: view.rows.rowOf(line),
    offset: showsLines(view) ? col : 0,
  });
  const start = pointAt(spoken.startLine, spoken.startCol);
  const end = pointAt(spoken.endLine, spoken.endCol);
  return start.row < 0 || end.row < 0 ? null : { start, end };
}
