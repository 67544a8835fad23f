/**
 * What is laid out as a whole: a chapter, and of one that would keep the reader waiting, a stretch of its paragraphs. All
 * that is drawn counts, whatever few characters a book needs to ask for it.
 */

import type { Chapter, DocumentModel, ParagraphLook, ParagraphPlace, Passage } from './document.ts';

/** Characters that are laid out in a tenth of a second. No ordinary chapter has so many, and no paragraph has more. */
export const PART_LENGTH = 200_000;
/** However short, a paragraph takes a line, and so does what stands before a break. */
const LINE_LENGTH = 35;
/** A raised character, a reading, a picture, a note's number: each takes the browser as long as so many characters. */
const ITEM_LENGTH = 25;
/** The most spans, and the most pictures, of one paragraph: where many follow each other, each takes longer. */
const MOST_ITEMS = 2000;
/** Elements in each other: of more, the browser takes seconds for each formula. */
const DEEPEST_FORMULA = 50;

export function partsOf({ chapters }: DocumentModel): readonly Passage[] {
  return chapters.flatMap((contents, chapter) => {
    const { paragraphs } = contents;
    const parts: Passage[] = [];
    let [from, length] = [0, 0];
    for (const at of paragraphs.keys()) {
      length += lengthOf(contents, at);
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

/** What is drawn of all that a book wants of one paragraph. The rest is plain text, but what the book hides stays hidden. */
export function drawnLook(look: ParagraphLook): ParagraphLook {
  const { spans = [], pictures = [] } = look;
  let sources = 0;
  const drawn = spans.filter(({ kind, source = '' }, at) => {
    sources += source.length;
    return kind === 'hidden' || (at < MOST_ITEMS && sources <= PART_LENGTH && !isTooDeep(source));
  });
  return { ...look, spans: drawn, pictures: pictures.slice(0, MOST_ITEMS) };
}

function isTooDeep(formula: string): boolean {
  let depth = 0;
  for (const [tag] of formula.matchAll(/<[^>]*>/g)) {
    if (tag.startsWith('</')) depth -= 1;
    else if (!tag.endsWith('/>')) depth += 1;
    if (depth > DEEPEST_FORMULA) return true;
  }
  return false;
}

/** The length of a paragraph, in characters that would take as long. */
function lengthOf({ paragraphs, looks }: Chapter, at: number): number {
  const { spans = [], pictures = [], references = [], breaks = [] } = looks?.[at] ?? {};
  const items = spans.length + pictures.length + references.length;
  const text = Math.max(paragraphs[at]!.length, LINE_LENGTH * (1 + breaks.length));
  return spans.reduce((sum, { source = '' }) => sum + source.length, text + ITEM_LENGTH * items);
}
