/** What a reader selects in a book. */

import type { BookRange, DocumentModel } from '../../core/book/document.ts';
import { textOffsetOf } from '../fog/hit.ts';
import type { BookSelection } from '../notes/annotated-view.ts';
import { placeOf } from './places.ts';

/** Null when nothing of the book is selected, or only blanks. */
export function selectionIn(content: HTMLElement, doc: DocumentModel): BookSelection | null {
  const selection = document.getSelection();
  if (!selection || selection.isCollapsed || selection.toString().trim() === '') return null;
  const selected = selection.getRangeAt(0);
  if (!content.contains(selected.commonAncestorContainer)) return null;
  return { ranges: rangesOf(selected, doc), rect: selected.getBoundingClientRect() };
}

/** Within a paragraph, or in several of which signs make a single line. */
function rangesOf(selected: Range, doc: DocumentModel): readonly BookRange[] {
  const first = paragraphOf(selected.startContainer);
  if (!first) return [];
  const { paragraphs } = doc.chapters[placeOf(first).chapter]!;
  const ranges: BookRange[] = [];
  for (let each: Element | null = first; each instanceof HTMLElement; each = each.nextElementSibling) {
    const place = placeOf(each);
    const { length } = paragraphs[place.paragraph]!;
    const start = each === first ? textOffsetOf(each, selected.startContainer, selected.startOffset) : 0;
    const end = textOffsetOf(each, selected.endContainer, selected.endOffset);
    if (!each.matches('.sign')) ranges.push({ ...place, start, end: end < 0 ? length : end });
    if (end >= 0 || isEndedBefore(each, selected)) return ranges.filter((range) => range.end > range.start);
    if (!each.matches('.sign') && !each.nextElementSibling?.matches('.sign')) break;
  }
  return [];
}

/** A triple click ends at the start of the next paragraph. */
function isEndedBefore(paragraph: Element, { endContainer, endOffset }: Range): boolean {
  const next = paragraph.nextElementSibling ?? paragraph.closest('.one-line')?.nextElementSibling;
  return next != null && textOffsetOf(next, endContainer, endOffset) === 0;
}

function paragraphOf(node: Node): HTMLElement | null {
  const element = node instanceof Element ? node : node.parentElement;
  return element?.closest<HTMLElement>('p[data-ch]') ?? null;
}

/**
 * Keeps a selection that is drawn with the mouse on the page. Beside the text the browser looks for the nearest line, and
 * would find it in the next page's columns, which lie there unseen.
 */
export function keepSelectionOnPage(viewport: HTMLElement, content: HTMLElement): void {
  let pointer: MouseEvent | null = null;
  const keep = () => {
    const selection = document.getSelection();
    if (!pointer || !selection?.anchorNode || !content.contains(selection.anchorNode)) return;
    const place = nearestPlace(viewport, content, pointer);
    if (!place || (place[0] === selection.focusNode && place[1] === selection.focusOffset)) return;
    if (selection.isCollapsed) selection.collapse(...place);
    else selection.extend(...place);
  };
  viewport.addEventListener('pointerdown', (event) => {
    pointer = event.button === 0 ? event : null;
  });
  addEventListener('pointermove', (event) => {
    if (pointer) pointer = event;
  });
  document.addEventListener('selectionchange', keep);
  addEventListener('pointerup', () => {
    // The browser may tell of the last change only later, when the selection has been read.
    keep();
    pointer = null;
  });
}

/** Null where the browser finds the place itself. */
function nearestPlace(
  viewport: HTMLElement,
  content: HTMLElement,
  { clientX, clientY }: MouseEvent,
): readonly [node: Node, offset: number] | null {
  const column = nearestColumn(content, clientX);
  // A scrolled book goes on behind the bars above and below it.
  const view = viewport.getBoundingClientRect();
  const [top, bottom] = [Math.max(column.top, view.top), Math.min(column.bottom, view.bottom)];
  const x = Math.min(Math.max(clientX, column.left + 1), column.right - 1);
  const y = Math.min(Math.max(clientY, top + 1), bottom - 1);
  const caret = document.caretPositionFromPoint(x, y);
  if (!caret || !content.contains(caret.offsetNode)) return null;
  const flow = content.querySelector(':scope > .on > .flow');
  if (flow && !flow.contains(caret.offsetNode)) {
    // Behind the chapter's last line, its start would be found.
    const last = [...flow.querySelectorAll('p')].at(-1);
    return last ? [last, last.childNodes.length] : null;
  }
  return x === clientX && y === clientY ? null : [caret.offsetNode, caret.offset];
}

/** Where lines of the page can stand: the page itself is wider, and beyond them the chapter's start is found. */
function nearestColumn(content: HTMLElement, x: number): Omit<DOMRect, 'toJSON'> {
  const page = content.getBoundingClientRect();
  const text = content.querySelector(':scope > .on') ?? content.firstElementChild;
  if (!text) return page;
  const { width } = text.getBoundingClientRect();
  const { columnCount, columnGap } = getComputedStyle(text);
  const [count, gap] = [Number(columnCount) || 1, Number.parseFloat(columnGap) || 0];
  const step = (width + gap) / count;
  const start = page.left + (page.width - width) / 2;
  const column = Math.round((x - start - (step - gap) / 2) / step);
  const left = start + step * Math.min(Math.max(0, column), count - 1);
  return new DOMRect(left, page.top, step - gap, page.height);
}
