/**
 * Places in a laid-out book, as characters of its paragraphs. The page's own layout is asked, a few boxes each time, however
 * long the chapter is.
 */

import type { BookPlace, BookRange, ParagraphPlace } from '../../core/book/document.ts';
import { firstWhere } from '../../core/book/first-where.ts';
import { textPointAt } from '../fog/hit.ts';
import type { PartBox } from './part-box.ts';

/** Whether text in this box, or its end, has its place on the page or after it. */
export type IsReached = (box: DOMRect) => boolean;

export interface FoundPlace extends BookPlace {
  /** The paragraph's; none in an empty chapter. */
  readonly element: HTMLElement | undefined;
}

/** The first paragraph in a box that reaches the page, and its first character there. */
export function firstPlace(
  { part, paragraphs: drawn }: Pick<PartBox, 'part' | 'paragraphs'>,
  isReached: IsReached,
): FoundPlace {
  const paragraphs = drawn ?? [];
  const found = firstWhere(paragraphs.length, (index) =>
    isReached(paragraphs[index]!.getBoundingClientRect()),
  );
  // Behind the last one there may be an empty end of a page.
  const element = paragraphs[Math.min(found, paragraphs.length - 1)];
  const length = element?.matches('.unseen') ? 0 : (element?.textContent.length ?? 0);
  const pointAt = element && pointFinder(element);
  const offset = firstWhere(length, (at) => isReached(boxOf(element!, at, pointAt)));
  const place = element ? placeOf(element) : { chapter: part[0].chapter, paragraph: 0 };
  return { ...place, offset: offset === length ? 0 : offset, element };
}

/** Of a paragraph's element. */
export function placeOf({ dataset }: HTMLElement): ParagraphPlace {
  return { chapter: Number(dataset.ch), paragraph: Number(dataset.p) };
}

type PointAt = (offset: number) => ReturnType<typeof textPointAt>;

/** For many characters of one paragraph, which may have thousands of pieces: they are gone through once. */
function pointFinder(paragraph: HTMLElement): PointAt {
  const pieces: { readonly text: Text; readonly from: number }[] = [];
  const walker = document.createTreeWalker(paragraph, NodeFilter.SHOW_TEXT);
  for (let from = 0; walker.nextNode(); from += pieces.at(-1)!.text.length) {
    pieces.push({ text: walker.currentNode as Text, from });
  }
  return (offset) => {
    const piece =
      pieces[firstWhere(pieces.length, (at) => pieces[at]!.from + pieces[at]!.text.length >= offset)];
    return piece ? [piece.text, offset - piece.from] : [paragraph, paragraph.childNodes.length];
  };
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
export function boxOf(
  paragraph: HTMLElement,
  offset: number,
  pointAt: PointAt = (at) => textPointAt(paragraph, at),
): DOMRect {
  for (let at = offset; at >= 0; at--) {
    const [node, end] = pointAt(at + 1);
    if (!(node instanceof Text)) break;
    range.setStart(node, end - 1);
    range.setEnd(node, end);
    const box = range.getClientRects()[0] ?? node.parentElement!.closest('[data-drawn]')?.getClientRects()[0];
    if (box) return box;
  }
  // Figures have no characters, nor have empty paragraphs.
  return paragraph.getClientRects()[0] ?? paragraph.getBoundingClientRect();
}
