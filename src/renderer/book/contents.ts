/** The rows of a book in the contents tab: its own table of contents, else its chapters. */

import type { Chapter, DocumentModel, ParagraphPlace } from '../../core/book/document.ts';
import { tellStruckWords } from '../../core/book/struck-words.ts';
import { headingsOf, isOpening } from '../../core/book/title.ts';
import { beginningOf } from '../../core/text/short-title.ts';
import type { ContentsRow } from '../shell/open-file.ts';
import type { ReaderView } from './reader-view.ts';

/** So many rows may begin on the page below its first paragraph. */
const MOST_BELOW = 8;

export function chapterRows({ toc, chapters }: DocumentModel, reader: ReaderView): readonly ContentsRow[] {
  const section = 'chapters';
  if (toc) {
    return toc.map(({ label, depth, chapter, paragraph }) => ({
      section,
      label,
      level: depth,
      data: { ch: String(chapter), p: String(paragraph) },
      go: () => reader.revealParagraph(chapter, paragraph),
    }));
  }
  return chapters.flatMap((each, chapter) =>
    (each.continues ? [] : titlesToShow(each)).map((label) => ({
      section,
      label,
      level: 1,
      data: { ch: String(chapter) },
      go: () => reader.gotoChapter(chapter),
    })),
  );
}

/** From above; the last one is the chapter's own. */
function titlesToShow(chapter: Chapter): readonly string[] {
  if (isOpening(chapter)) return ['开头'];
  const title = tellStruckWords(chapter.title, chapter.struckTitle ?? []);
  return headingsOf(title).map((heading) => beginningOf(heading));
}

export const titleToShow = (chapter: Chapter): string => titlesToShow(chapter).at(-1)!;

/** The row of the chapter that is read. −1 before the first. */
export function currentRow(rows: readonly ContentsRow[], reader: ReaderView): number {
  const chapters = rows.filter(({ section }) => section === 'chapters');
  if (reader.doc?.toc) return lastReached(chapters, reader);
  return chapters.findLastIndex(({ data }) => Number(data.ch) <= reader.chapter);
}

/** Of a book's own contents, the last row that the reader has reached, or one that begins on the page. */
function lastReached(chapters: readonly ContentsRow[], reader: ReaderView): number {
  const { chapter, paragraph } = reader.currentPosition();
  const places = chapters.map(({ data }) => ({ chapter: Number(data.ch), paragraph: Number(data.p ?? 0) }));
  // Contents may have an order of their own.
  let current = -1;
  for (const [row, place] of places.entries()) {
    const isReached = !isBefore({ chapter, paragraph }, place);
    if (isReached && !(current >= 0 && isBefore(place, places[current]!))) current = row;
  }
  const isOnScreen = (place?: ParagraphPlace) =>
    place !== undefined && reader.isParagraphOnScreen(place.chapter, place.paragraph);
  for (let step = 0; step < MOST_BELOW && isOnScreen(places[current + 1]); step++) current++;
  return current;
}

function isBefore(one: ParagraphPlace, other: ParagraphPlace): boolean {
  return one.chapter < other.chapter || (one.chapter === other.chapter && one.paragraph < other.paragraph);
}
