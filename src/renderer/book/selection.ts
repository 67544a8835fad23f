/** What a reader selects in a book. */

import type { BookRange, DocumentModel } from '../../core/book/document.ts';
import { textOffsetOf } from '../fog/hit.ts';
import type { BookSelection } from '../notes/reader.ts';
import { placeOf } from './chapters.ts';

/** Null when nothing of the book is selected, or only blanks. */
export function selectionIn(content: HTMLElement, doc: DocumentModel): BookSelection | null {
  const selection = document.getSelection();
  if (!selection || selection.isCollapsed || selection.toString().trim() === '') return null;
  const selected = selection.getRangeAt(0);
  if (!content.contains(selected.commonAncestorContainer)) return null;
  return { range: rangeOf(selected, doc), rect: selected.getBoundingClientRect() };
}

function rangeOf(
  { startContainer, startOffset, endContainer, endOffset }: Range,
  doc: DocumentModel,
): BookRange | null {
  const paragraph = paragraphOf(startContainer);
  if (!paragraph) return null;
  const place = placeOf(paragraph);
  const start = textOffsetOf(paragraph, startContainer, startOffset);
  let end = textOffsetOf(paragraph, endContainer, endOffset);
  // A triple click ends at the start of the next paragraph.
  const next = paragraph.nextElementSibling;
  if (end < 0 && next && textOffsetOf(next, endContainer, endOffset) === 0) {
    end = doc.chapters[place.chapter]!.paragraphs[place.paragraph]!.length;
  }
  return end > start ? { ...place, start, end } : null;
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
  viewport.addEventListener('pointerdown', (event) => {
    pointer = event.button === 0 ? event : null;
  });
  addEventListener('pointermove', (event) => {
    if (pointer) pointer = event;
  });
  // The selection is told of after the release, too.
  addEventListener('pointerup', () => setTimeout(() => (pointer = null)));

  document.addEventListener('selectionchange', () => {
    const selection = document.getSelection();
    if (!pointer || !selection?.anchorNode || !content.contains(selection.anchorNode)) return;
    const page = content.getBoundingClientRect();
    const x = Math.min(Math.max(pointer.clientX, page.left + 1), page.right - 1);
    const y = Math.min(Math.max(pointer.clientY, page.top + 1), page.bottom - 1);
    if (x === pointer.clientX && y === pointer.clientY) return;
    const caret = document.caretPositionFromPoint(x, y);
    if (!caret || !content.contains(caret.offsetNode)) return;
    if (caret.offsetNode === selection.focusNode && caret.offset === selection.focusOffset) return;
    if (selection.isCollapsed) selection.collapse(caret.offsetNode, caret.offset);
    else selection.extend(caret.offsetNode, caret.offset);
  });
}
