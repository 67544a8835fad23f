/**
 * The parts in which a book is laid out, each as a whole and from a new page on. All that is drawn counts for their length,
 * whatever few characters a book needs to ask for it.
 */

import type { Chapter, DocumentModel, ParagraphLook, ParagraphPlace, Passage } from './document.ts';

/** Characters that are laid out in a tenth of a second. No ordinary chapter has so many, and no paragraph has more. */
export const PART_LENGTH = 200_000;
/** However short, a paragraph takes a line, and so does what stands before a break. */
const LINE_LENGTH = 35;
/** A raised character, a reading, a picture, a note's number: each takes the browser as long as so many characters. */
const ITEM_LENGTH = 25;
/** The most spans, pictures and empty cells of one paragraph: where many follow each other, each takes longer. */
const MOST_ITEMS = 2000;
/** Elements in each other: of more, the browser takes seconds for each formula. */
const DEEPEST_FORMULA = 50;

/**
 * A chapter, or a stretch of one that would keep the reader waiting. Where chapters share their pages, as many whole ones as
 * are laid out in time. Its paragraphs follow each other as its passages do.
 */
export type Part = readonly [Passage, ...Passage[]];

export function partsOf({ chapters, chaptersSharePages }: DocumentModel): readonly Part[] {
  const parts: [Passage, ...Passage[]][] = [];
  /** The length that the last part can still take. */
  let room = 0;
  for (const [chapter, contents] of chapters.entries()) {
    // One that has its pages for itself leaves no room for another.
    const length = chaptersSharePages ? chapterLength(contents) : PART_LENGTH;
    const last = parts.at(-1);
    if (last && length <= room) last.push({ chapter, from: 0, to: contents.paragraphs.length });
    else {
      parts.push(...passagesOf(contents, chapter).map((passage): [Passage] => [passage]));
      room = PART_LENGTH;
    }
    room -= length;
  }
  return parts;
}

function passagesOf(contents: Chapter, chapter: number): readonly Passage[] {
  const { paragraphs } = contents;
  const passages: Passage[] = [];
  let [from, length] = [0, 0];
  for (const at of paragraphs.keys()) {
    length += lengthOf(contents, at);
    if (length < PART_LENGTH) continue;
    passages.push({ chapter, from, to: at + 1 });
    [from, length] = [at + 1, 0];
  }
  const isRest = from < paragraphs.length || passages.length === 0;
  return isRest ? [...passages, { chapter, from, to: paragraphs.length }] : passages;
}

/** The index of the part in which a paragraph stands; −1 for a chapter that the book doesn't have. */
export function partWith(parts: readonly Part[], { chapter, paragraph }: ParagraphPlace): number {
  return parts.findLastIndex((part) =>
    part.some((passage) => passage.chapter === chapter && passage.from <= paragraph),
  );
}

/** The place of a paragraph among those of its part; −1 where it isn't one of them. */
export function indexIn(part: Part, { chapter, paragraph }: ParagraphPlace): number {
  let before = 0;
  for (const passage of part) {
    const { from, to } = passage;
    if (passage.chapter === chapter && paragraph >= from && paragraph < to) return before + paragraph - from;
    before += to - from;
  }
  return -1;
}

/** What is drawn of all that a book wants of one paragraph. The rest is plain text, but what the book hides stays hidden. */
export function drawnLook(look: ParagraphLook): ParagraphLook {
  const { spans = [], pictures = [], emptyCells = [] } = look;
  let sources = 0;
  const drawn = spans.filter(({ kind, source = '' }, at) => {
    sources += source.length;
    return kind === 'hidden' || (at < MOST_ITEMS && sources <= PART_LENGTH && !isTooDeep(source));
  });
  return {
    ...look,
    spans: drawn,
    pictures: pictures.slice(0, MOST_ITEMS),
    emptyCells: emptyCells.slice(0, MOST_ITEMS),
  };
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

/** With its heading: a thousand chapters of a word each take time as well. */
const chapterLength = (chapter: Chapter) =>
  chapter.paragraphs.reduce((sum, _, at) => sum + lengthOf(chapter, at), LINE_LENGTH + chapter.title.length);

/** The length of a paragraph, in characters that would take as long. */
function lengthOf({ paragraphs, looks }: Chapter, at: number): number {
  const { spans = [], pictures = [], references = [], breaks = [], emptyCells = [] } = looks?.[at] ?? {};
  const items = spans.length + pictures.length + references.length + emptyCells.length;
  const text = Math.max(paragraphs[at]!.length, LINE_LENGTH * (1 + breaks.length));
  return spans.reduce((sum, { source = '' }) => sum + source.length, text + ITEM_LENGTH * items);
}
