/** Translates between places in the page and places in the text, for rows that show all or a part of their line. */

import type { Box } from '../../core/fog/circle.ts';
import { caretAt, type DomPoint, type Position, within } from '../dom/marking.ts';
import { visibleArea } from '../fog/hit.ts';
import type { ScreenRow } from './numberings.ts';

export interface TextPoint {
  readonly row: ScreenRow;
  /** In UTF-16 units of the line's text. */
  readonly offset: number;
}

const elementOf = (node: Node) => (node instanceof Element ? node : node.parentElement);

function rowOf(win: HTMLElement, node: Node): HTMLElement | null {
  const row = elementOf(node)?.closest<HTMLElement>('.line') ?? null;
  return row && win.contains(row) ? row : null;
}

/** `lastRow`: of the whole text. */
export function textPointOf(win: HTMLElement, { node, offset }: DomPoint, lastRow: ScreenRow): TextPoint {
  const row = rowOf(win, node);
  const body = row?.querySelector<HTMLElement>('.line-body');
  if (!row || !body) return pointBeside(win, { node, offset }, lastRow);
  const number = Number(row.dataset.lineNo);
  // Beside the text, at the line number.
  if (!body.contains(node)) return { row: number, offset: 0 };
  const part = elementOf(node)?.closest<HTMLElement>('[data-from]') ?? body;
  const before = document.createRange();
  before.setStart(part, 0);
  before.setEnd(node, offset);
  return { row: number, offset: Number(part.dataset.from ?? 0) + before.toString().length };
}

/** Between two rows or elsewhere in the window. What has no place there, as the page itself, means the text's own ends. */
function pointBeside(win: HTMLElement, { node, offset }: DomPoint, lastRow: ScreenRow): TextPoint {
  const point = document.createRange();
  point.setStart(node, offset);
  const inside = node === win ? win.children[offset] : undefined;
  const { x, y } = (inside ?? point).getBoundingClientRect();
  const nearest = x !== 0 || y !== 0 ? pointNear(win, { x, y }) : null;
  if (nearest) return nearest;
  const isBefore = point.comparePoint(win, 0) >= 0;
  return isBefore ? { row: 0, offset: 0 } : { row: lastRow, offset: Number.POSITIVE_INFINITY };
}

/** The place in the visible text that is nearest to a point of the window; null on an empty page. */
export function pointNear(win: HTMLElement, point: Position): TextPoint | null {
  const at = within(win.parentElement!.parentElement!, point);
  const caret = caretAt(win, at);
  if (caret && rowOf(win, caret.node)) return textPointOf(win, caret, 0);
  const rows = [...win.querySelectorAll<HTMLElement>(':scope > .line')];
  const row = rows.findLast((each) => each.getBoundingClientRect().top <= at.y) ?? rows[0];
  if (!row) return null;
  const text = (row.querySelector('.line-body') ?? row).getBoundingClientRect();
  const isBefore = at.y < text.top || (at.y < text.bottom && at.x < text.left);
  return { row: Number(row.dataset.lineNo), offset: isBefore ? 0 : Number.POSITIVE_INFINITY };
}

/** The nearest point in the page, which may show neither the row nor that part of it. */
export function domPointOf(win: HTMLElement, { row, offset }: TextPoint): DomPoint {
  const exact = win.querySelector(`:scope > [data-line-no="${row}"]`);
  if (exact) return pointInRow(exact, offset);
  // Never a blank row: it has no text to hold the point, and a drag would make the engine move it to a neighbour.
  const written = [...win.querySelectorAll<HTMLElement>(':scope > .line:not(.blank)')];
  const [first, last] = [written[0], written.at(-1)];
  if (!first || !last) return { node: win, offset: 0 };
  return row < Number(first.dataset.lineNo)
    ? pointInRow(first, 0)
    : pointInRow(last, Number.POSITIVE_INFINITY);
}

/** Where a character stands on the screen, an empty line as a whole; null when it is not in the page. */
export function boxOf(win: HTMLElement, { row, offset }: TextPoint): DOMRect | null {
  const element = win.querySelector(`:scope > [data-line-no="${row}"]`);
  if (!element) return null;
  const parts = [...element.querySelectorAll<HTMLElement>('[data-from]')];
  const isDrawn = ({ dataset, textContent }: HTMLElement) =>
    Number(dataset.from) <= offset && offset < Number(dataset.from) + textContent.length;
  if (parts.length > 0 && !parts.some(isDrawn)) return null;
  const end = pointInRow(element, offset + 1);
  if (!(end.node instanceof Text) || end.offset === 0) return element.getBoundingClientRect();
  const character = document.createRange();
  character.setStart(end.node, end.offset - 1);
  character.setEnd(end.node, end.offset);
  // One that begins a line may have a second, empty box at the end of the line before.
  return [...character.getClientRects()].find(({ width }) => width > 0) ?? character.getBoundingClientRect();
}

/** Where text is in sight: what was scrolled under the line numbers is not. */
export function textArea(host: HTMLElement): Box {
  const area = visibleArea(host);
  const numbers = host.querySelector('.line-no')?.getBoundingClientRect();
  return { ...area, left: Math.max(area.left, numbers?.right ?? 0) };
}

function pointInRow(row: Element, offset: number): DomPoint {
  const body = row.querySelector<HTMLElement>('.line-body') ?? row;
  const parts = [...body.querySelectorAll<HTMLElement>('[data-from]')];
  const part = parts.findLast(({ dataset }) => Number(dataset.from) <= offset) ?? parts[0] ?? body;
  const texts = document.createTreeWalker(part, NodeFilter.SHOW_TEXT);
  let left = Math.max(0, offset - Number((part as HTMLElement).dataset.from ?? 0));
  let last: Text | null = null;
  for (let text = texts.nextNode() as Text | null; text; text = texts.nextNode() as Text | null) {
    if (left <= text.length) return { node: text, offset: left };
    left -= text.length;
    last = text;
  }
  return last ? { node: last, offset: last.length } : { node: part, offset: 0 };
}
