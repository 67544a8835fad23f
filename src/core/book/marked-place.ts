/**
 * Where the words of a stored annotation stand in the book as it is read today. Its record says where they stood when it was
 * made; a book that was read by an older version may have more paragraphs now, or characters where it had their names.
 */

import { decodeEntities } from '../text/entities.ts';
import { type Annotation, isAnchorValid } from './annotation.ts';
import type { BookRange, DocumentModel, ParagraphPlace } from './document.ts';

/** Null when nobody can tell. Of words that stand several times, only those in the same paragraph are meant. */
export function markedPlace(annotation: Annotation, doc: DocumentModel): BookRange | null {
  const { chapter, paragraph, start, end, text } = annotation;
  if (isAnchorValid(annotation, doc)) return { chapter, paragraph, start, end };
  if (!text) return null;
  for (const words of new Set([text, decodeEntities(text)])) {
    const near = nearestIn(doc.chapters[chapter]?.paragraphs[paragraph] ?? '', words, start);
    if (near >= 0) return { chapter, paragraph, start: near, end: near + words.length };
    const place = onlyPlaceIn(doc, [chapter], words) ?? onlyPlaceIn(doc, doc.chapters.keys(), words);
    if (place) return place;
  }
  return null;
}

/** −1 when the words don't stand in the text. */
function nearestIn(text: string, words: string, start: number): number {
  const before = text.lastIndexOf(words, start);
  const after = text.indexOf(words, start);
  return before < 0 || (after >= 0 && after - start < start - before) ? after : before;
}

function onlyPlaceIn(
  { chapters }: DocumentModel,
  searched: Iterable<number>,
  words: string,
): BookRange | null {
  let found: (ParagraphPlace & { readonly start: number }) | null = null;
  for (const chapter of searched) {
    for (const [paragraph, text] of (chapters[chapter]?.paragraphs ?? []).entries()) {
      const start = text.indexOf(words);
      if (start < 0) continue;
      if (found || text.includes(words, start + 1)) return null;
      found = { chapter, paragraph, start };
    }
  }
  return found && { ...found, end: found.start + words.length };
}
