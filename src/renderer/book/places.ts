/**
 * Places in a laid-out book, as characters of its paragraphs. The page's own layout is asked, a few boxes each time, however
 * long the chapter is.
 */

import type { BookPlace, BookRange } from '../../core/book/document.ts';
import { firstWhere } from '../../core/book/first-where.ts';
import { textPointAt } from '../fog/hit.ts';
import type { ChapterBox } from './chapter-box.ts';

/** Whether text in this box, or its end, has its place on the page or after it. */
export type IsReached = (box: DOMRect) => boolean;

export interface FoundPlace extends BookPlace {
  /** The paragraph's; none in an empty chapter. */
  readonly element: HTMLElement | undefined;
}

/** The first paragraph in a box that reaches the page, and its first character there. */
export function firstPlace(
  { chapter, from, paragraphs: drawn }: Pick<ChapterBox, 'chapter' | 'from' | 'paragraphs'>,
  isReached: IsReached,
): FoundPlace {
  const paragraphs = drawn ?? [];
  const found = firstWhere(paragraphs.length, (index) =>
    isReached(paragraphs[index]!.getBoundingClientRect()),
  );
  // Behind the last one there may be an empty end of a page.
  const paragraph = Math.max(0, Math.min(found, paragraphs.length - 1));
  const element = paragraphs[paragraph];
  const length = element?.textContent.length ?? 0;
  const offset = firstWhere(length, (at) => isReached(boxOf(element!, at)));
  return { chapter, paragraph: from + paragraph, offset: offset === length ? 0 : offset, element };
}

/** A stretch of a paragraph's text; null in one that has none. */
export function rangeIn(
  paragraph: HTMLElement,
  { start, end }: Pick<BookRange, 'start' | 'end'>,
): Range | null {
  // Behind its first character: the place before that may still belong to the page before.
  const [node, offset] = textPointAt(paragraph, start + 1);
  if (!(node instanceof Text)) return null;
  const range = document.createRange();
  range.setStart(node, offset - 1);
  range.setEnd(...textPointAt(paragraph, end));
  return range;
}

/** One for all: the browser corrects each range that there ever was at every change of the text. */
const range = document.createRange();

/** Where a character stands, in px of the window. One that isn't drawn stands in its formula, or behind the one before. */
export function boxOf(paragraph: HTMLElement, offset: number): DOMRect {
  for (let at = offset; at >= 0; at--) {
    const [node, end] = textPointAt(paragraph, at + 1);
    if (!(node instanceof Text)) break;
    range.setStart(node, end - 1);
    range.setEnd(node, end);
    const box = range.getClientRects()[0] ?? node.parentElement!.closest('[data-drawn]')?.getClientRects()[0];
    if (box) return box;
  }
  // Figures have no characters, nor have empty paragraphs.
  return paragraph.getClientRects()[0] ?? paragraph.getBoundingClientRect();
}
