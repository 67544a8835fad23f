/**
 * Finds a text in a book that is held in memory. It can be taken in steps, so that a long book never holds up whoever
 * draws the hits, and both ways find the same.
 */

import type { BookRange, DocumentModel } from './document.ts';

export const DEFAULT_SNIPPET_RADIUS = 18;
const DEFAULT_MAX_HITS = 1000;
const DEFAULT_CHAPTERS_PER_STEP = 8;

export interface BookHit extends BookRange {
  readonly chapterTitle: string;
  /** What stands around the match, with "…" where the paragraph goes on. */
  readonly before: string;
  /** As the book has it. */
  readonly match: string;
  readonly after: string;
}

export interface BookSearch {
  /** The query that was looked for. */
  readonly query: string;
  readonly hits: readonly BookHit[];
  /** There are more than the limit allowed. */
  readonly truncated: boolean;
}

export interface BookSearchStep {
  /** Of this step alone. */
  readonly hits: readonly BookHit[];
  readonly done: boolean;
  /** So far. */
  readonly chaptersScanned: number;
  readonly totalChapters: number;
}

export function searchBook(
  doc: DocumentModel,
  {
    query = '',
    caseSensitive = false,
    maxHits = DEFAULT_MAX_HITS,
    snippetRadius = DEFAULT_SNIPPET_RADIUS,
  } = {},
): BookSearch {
  const wanted = query.trim();
  const hits: BookHit[] = [];
  for (const chapter of doc.chapters.keys()) {
    for (const hit of findInChapter(doc, chapter, wanted, !caseSensitive, snippetRadius)) {
      if (hits.length >= maxHits) return { query: wanted, hits, truncated: true };
      hits.push(hit);
    }
  }
  return { query: wanted, hits, truncated: false };
}

/** Nothing is searched before it is asked for; whoever has seen enough just stops asking. */
export function* searchBookSteps(
  doc: DocumentModel,
  query: string,
  { ignoreCase = true, chaptersPerStep = DEFAULT_CHAPTERS_PER_STEP } = {},
): Generator<BookSearchStep, void, undefined> {
  const totalChapters = doc.chapters.length;
  const wanted = query.trim();
  const step = wanted ? Math.max(1, Math.trunc(chaptersPerStep) || 1) : totalChapters;
  let scanned = 0;
  do {
    const hits: BookHit[] = [];
    const end = Math.min(totalChapters, scanned + step);
    for (; scanned < end; scanned += 1) {
      // One after another: a long chapter can have more hits than a call takes arguments.
      for (const hit of findInChapter(doc, scanned, wanted, ignoreCase, DEFAULT_SNIPPET_RADIUS))
        hits.push(hit);
    }
    yield { hits, done: scanned === totalChapters, chaptersScanned: scanned, totalChapters };
  } while (scanned < totalChapters);
}

/** In reading order, without overlaps. An empty query finds nothing. */
function* findInChapter(
  { chapters }: DocumentModel,
  chapter: number,
  query: string,
  ignoreCase: boolean,
  radius: number,
): Generator<BookHit, void, undefined> {
  const { title: chapterTitle, paragraphs } = chapters[chapter]!;
  const wanted = ignoreCase ? lowerCase(query) : query;
  if (!wanted) return;
  for (const [paragraph, text] of paragraphs.entries()) {
    const searched = ignoreCase ? lowerCase(text) : text;
    let start = searched.indexOf(wanted);
    while (start >= 0) {
      const end = start + wanted.length;
      const from = Math.max(0, start - radius);
      const to = Math.min(text.length, end + radius);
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
      start = searched.indexOf(wanted, end);
    }
  }
}

/** As long as the text, so that places in both are the same: only this letter becomes two. */
function lowerCase(text: string): string {
  return text.replaceAll('İ', 'i').toLowerCase();
}
