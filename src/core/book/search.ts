/**
 * Finds a text in a book that is held in memory, chapter by chapter, so that a long book never holds up whoever draws the
 * hits.
 */

import { withAnyBlanks } from '../text/query.ts';
import type { BookRange, DocumentModel } from './document.ts';

/** Characters shown on each side of a match. */
const SNIPPET_RADIUS = 18;

export interface BookHit extends BookRange {
  readonly chapterTitle: string;
  /** What stands around the match, with "…" where the paragraph goes on. */
  readonly before: string;
  /** The words found, as the book has them. */
  readonly match: string;
  readonly after: string;
}

export interface BookSearchStep {
  /** The hits in this chapter alone. */
  readonly hits: readonly BookHit[];
  readonly done: boolean;
  /** So far. */
  readonly chaptersScanned: number;
}

/** A step a chapter. Nothing is searched before it is asked for; whoever has seen enough just stops asking. */
export function* searchBookSteps(
  doc: DocumentModel,
  query: string,
  { ignoreCase = true } = {},
): Generator<BookSearchStep, void, undefined> {
  const wanted = query.trim();
  const last = doc.chapters.length - 1;
  for (const chapter of doc.chapters.keys()) {
    const hits = [...findInChapter(doc, chapter, wanted, ignoreCase)];
    yield { hits, done: chapter === last, chaptersScanned: chapter + 1 };
  }
}

/** In reading order, without overlaps. An empty query finds nothing, and a blank in it finds any blanks. */
function* findInChapter(
  { chapters }: DocumentModel,
  chapter: number,
  query: string,
  ignoreCase: boolean,
): Generator<BookHit, void, undefined> {
  const { title: chapterTitle, paragraphs, looks } = chapters[chapter]!;
  if (!query) return;
  const wanted = new RegExp(withAnyBlanks(ignoreCase ? lowerCase(query) : query), 'g');
  for (const [paragraph, text] of paragraphs.entries()) {
    // Nobody would see the hit.
    if (looks?.[paragraph]?.isHidden) continue;
    const searched = ignoreCase ? lowerCase(text) : text;
    // `matchAll` would copy the expression for each of a hundred thousand paragraphs.
    for (let match = wanted.exec(searched); match; match = wanted.exec(searched)) {
      const { index: start } = match;
      const end = wanted.lastIndex;
      const from = Math.max(0, start - SNIPPET_RADIUS);
      const to = Math.min(text.length, end + SNIPPET_RADIUS);
      yield {
        chapter,
        paragraph,
        start,
        end,
        chapterTitle,
        before: `${from > 0 ? '…' : ''}${text.slice(from, start)}`,
        match: text.slice(start, end),
        after: `${text.slice(end, to)}${to < text.length ? '…' : ''}`,
      };
    }
  }
}

/** The text in lower case and of the same length, so that places in both are the same: only this letter becomes two. */
function lowerCase(text: string): string {
  return text.replaceAll('İ', 'i').toLowerCase();
}
