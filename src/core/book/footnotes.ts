/**
 * The references to notes in a book's text. Parsers keep text alone, so a reference is known by what it says: a number in
 * brackets with which a later paragraph of the chapter begins.
 */

import type { Chapter } from './document.ts';

/** In UTF-16 units of the paragraph that refers. */
export interface NoteReference {
  readonly start: number;
  readonly end: number;
  /** The paragraph that is the note. */
  readonly note: number;
}

const REFERENCE = /[[［〔【][注註]?\s?\d{1,3}[\]］〕】]/g;

const known = new WeakMap<Chapter, ReadonlyMap<number, readonly NoteReference[]>>();

/** By paragraph. Where the numbers begin anew within a chapter, the next note is meant. */
export function noteReferences(chapter: Chapter): ReadonlyMap<number, readonly NoteReference[]> {
  const found = known.get(chapter) ?? findReferences(chapter.paragraphs);
  known.set(chapter, found);
  return found;
}

function findReferences(paragraphs: readonly string[]): ReadonlyMap<number, readonly NoteReference[]> {
  const references = new Map<number, readonly NoteReference[]>();
  const notes = new Map<string, number>();
  for (let paragraph = paragraphs.length - 1; paragraph >= 0; paragraph--) {
    const numbers = [...paragraphs[paragraph]!.matchAll(REFERENCE)];
    const leading = numbers[0]?.index === 0 ? numbers.shift() : undefined;
    const known = numbers.flatMap(({ 0: number, index }) => {
      const note = notes.get(number);
      return note === undefined ? [] : [{ start: index, end: index + number.length, note }];
    });
    if (known.length > 0) references.set(paragraph, known);
    if (leading) notes.set(leading[0], paragraph);
  }
  return references;
}
