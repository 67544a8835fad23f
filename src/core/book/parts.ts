/** What is laid out as a whole: a chapter, and of one that would keep the reader waiting, a stretch of its paragraphs. */

import type { DocumentModel, ParagraphPlace, Passage } from './document.ts';

/** Characters that are laid out in a tenth of a second. No ordinary chapter has so many, and no paragraph has more. */
export const PART_LENGTH = 200_000;
/** However short, a paragraph takes a line. */
const LEAST_LENGTH = 35;

export function partsOf({ chapters }: DocumentModel): readonly Passage[] {
  return chapters.flatMap(({ paragraphs }, chapter) => {
    const parts: Passage[] = [];
    let [from, length] = [0, 0];
    for (const [at, text] of paragraphs.entries()) {
      length += Math.max(text.length, LEAST_LENGTH);
      if (length < PART_LENGTH) continue;
      parts.push({ chapter, from, to: at + 1 });
      [from, length] = [at + 1, 0];
    }
    const isRest = from < paragraphs.length || parts.length === 0;
    return isRest ? [...parts, { chapter, from, to: paragraphs.length }] : parts;
  });
}

/** The index of the part in which a paragraph stands; −1 for a chapter that the book doesn't have. */
export function partWith(parts: readonly Passage[], { chapter, paragraph }: ParagraphPlace): number {
  return parts.findLastIndex((part) => part.chapter === chapter && part.from <= paragraph);
}
