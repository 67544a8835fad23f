/** A book as it is compared: its titles and paragraphs, each a line. */

import type { Chapter, DocumentModel } from '../book/document.ts';
import { withoutNoteNumber } from '../book/note-number.ts';
import { struckWithin, struckWordsOf, tellStruckWords } from '../book/struck-words.ts';
import { headingsOf } from '../book/title.ts';
import { inOneLine } from '../text/short-title.ts';

export interface BookLines {
  readonly lines: readonly string[];
  /** For each line whether it is the title of a chapter. */
  readonly isTitle: readonly boolean[];
}

/** Titles have lines of their own, so a new chapter doesn't look like changed sentences. */
export function bookLines({ chapters, chaptersSharePages }: DocumentModel): BookLines {
  const all = chapters.flatMap((chapter) => [
    ...headingsAbove(chapter).map((text) => ({ text: text.trim(), isTitle: true })),
    ...chapter.paragraphs.map((_, at) => {
      const text = wordsOf(chapter, at);
      const kind = chaptersSharePages ? chapter.kinds?.[at] : 'p';
      // Where notes are counted through all chapters, a new one changes the numbers of all behind it, and none of their words.
      if (kind === 'note') return { text: withoutNoteNumber(text), isTitle: false };
      // The line above notes is made up there, and moves with the first one.
      return { text: kind === 'h3' ? '' : text, isTitle: isTitle(chapter, at) };
    }),
  ]);
  const shown = all.filter(({ text }) => text !== '');
  return { lines: shown.map(({ text }) => text), isTitle: shown.map(({ isTitle }) => isTitle) };
}

const isTitle = ({ looks }: Chapter, paragraph: number) => looks?.[paragraph]?.isTitle === true;

/** With a dash for each empty cell, drawn or not: a number or a tick that stands in another column is a change. */
function wordsOf(chapter: Chapter, paragraph: number): string {
  const text = chapter.paragraphs[paragraph]!;
  const struck = struckWordsOf(chapter, paragraph);
  const cells = chapter.looks?.[paragraph]?.emptyCells?.filter(({ isTaken }) => !isTaken) ?? [];
  const ends = [...cells.map(({ at }) => at), text.length];
  return ends
    .map((end, next) => {
      const start = ends[next - 1] ?? 0;
      return tellStruckWords(text.slice(start, end), struckWithin(struck, start, end));
    })
    .join('— ');
}

/** None where the book has none, or a paragraph says the same title. */
function headingsAbove(chapter: Chapter): readonly string[] {
  const { title, struckTitle = [], isUntitled, continues, paragraphs } = chapter;
  const isSaid = paragraphs.some((text, at) => isTitle(chapter, at) && inOneLine(text) === title);
  return isUntitled || continues || isSaid ? [] : headingsOf(tellStruckWords(title, struckTitle));
}
