/**
 * Where the words of stored annotations stand in the book as it is read today. A record says where they stood when it was made;
 * a book that was read by an older version may have more paragraphs now, characters where it had their names, or other
 * numbers before its notes.
 */

import { decodeEntities } from '../text/entities.ts';
import { type Annotation, isAnchorValid } from './annotation.ts';
import type { BookRange, DocumentModel, ParagraphPlace } from './document.ts';
import { withoutNoteNumber } from './note-number.ts';
import { findWords } from './word-places.ts';

type Places = Map<Annotation, BookRange>;

/** An annotation, and the words to look for. */
type Wanted = readonly [annotation: Annotation, words: string];

/**
 * One has no place when nobody can tell it. Of words that stand several times, only those in the same paragraph are meant, or
 * the only ones in the same chapter. However many annotations there are, the book is gone through a few times at most.
 */
export function markedPlaces(
  annotations: readonly Annotation[],
  doc: DocumentModel,
): ReadonlyMap<Annotation, BookRange> {
  const places: Places = new Map();
  const moved: Wanted[] = [];
  for (const annotation of annotations) {
    const { chapter, paragraph, start, end, text } = annotation;
    const place = isAnchorValid(annotation, doc)
      ? { chapter, paragraph, start, end }
      : (placeInNote(annotation, doc) ?? placeOverFields(annotation, doc));
    if (place) places.set(annotation, place);
    else if (text) moved.push([annotation, text]);
  }
  findInBook(moved, doc, places);
  for (const changed of [decodeEntities, withoutNoteNumber]) {
    const left = moved.map(([annotation, text]): Wanted => [annotation, changed(text)]);
    findInBook(
      left.filter(([annotation, words]) => words && words !== annotation.text && !places.has(annotation)),
      doc,
      places,
    );
  }
  return places;
}

/** For a mark that begins with the number of its note: that has another one by now, and another note may have the old one. */
function placeInNote(
  { chapter, paragraph, start, text = '' }: Annotation,
  doc: DocumentModel,
): BookRange | null {
  const words = withoutNoteNumber(text);
  if (start > 0 || words === text || words === '') return null;
  const whole = doc.chapters[chapter]?.paragraphs[paragraph] ?? '';
  const note = withoutNoteNumber(whole);
  return note.startsWith(words) ? rangeOf({ chapter, paragraph }, whole.length - note.length, words) : null;
}

/**
 * For a mark on words between which Word draws something by a field, such as a formula: they may lack it, or have other blanks
 * beside it. So they stand behind their old place, if not there.
 */
function placeOverFields(
  { chapter, paragraph, start, text: marked = '' }: Annotation,
  doc: DocumentModel,
): BookRange | null {
  const { paragraphs, looks } = doc.chapters[chapter] ?? {};
  const spans = looks?.[paragraph]?.spans?.filter(({ kind }) => kind === 'field') ?? [];
  const words = withoutBlanks(marked);
  if (spans.length === 0 || words === '') return null;
  const fields = new Map(spans.map(({ start, end }) => [start, end]));
  const text = paragraphs![paragraph]!;
  for (let from = text.indexOf(words[0]!, start); from >= 0; from = text.indexOf(words[0]!, from + 1)) {
    const end = endOfWords(words, text, from, fields);
    if (end >= 0) return { chapter, paragraph, start: from, end };
  }
  return null;
}

const withoutBlanks = (text: string) => text.replaceAll(' ', '');

/** −1 when they don't stand there. */
function endOfWords(words: string, text: string, from: number, fields: ReadonlyMap<number, number>): number {
  let at = from;
  for (let found = 0; found < words.length; ) {
    const end = fields.get(at);
    if (end && !words.startsWith(withoutBlanks(text.slice(at, end)), found)) at = end;
    else if (text[at] === ' ') at++;
    else if (text[at++] !== words[found++]) return -1;
  }
  return at;
}

function findInBook(wanted: readonly Wanted[], doc: DocumentModel, places: Places): void {
  if (wanted.length === 0) return;
  const paragraphs = doc.chapters.flatMap((chapter, index) =>
    chapter.paragraphs.map((text, paragraph) => ({ text, chapter: index, paragraph })),
  );
  const inBook = findWords(
    wordsOf(wanted),
    paragraphs.map(({ text }) => text),
  );
  const byChapter = new Map<number, Wanted[]>();
  for (const [annotation, words] of wanted) {
    const place = inBook.get(words);
    if (place) places.set(annotation, rangeOf(paragraphs[place.text]!, place.start, words));
    // They stand there several times.
    if (place !== null) continue;
    const { chapter, paragraph, start } = annotation;
    const near = nearestIn(doc.chapters[chapter]?.paragraphs[paragraph] ?? '', words, start);
    if (near >= 0) places.set(annotation, rangeOf(annotation, near, words));
    else if (byChapter.has(chapter)) byChapter.get(chapter)!.push([annotation, words]);
    else byChapter.set(chapter, [[annotation, words]]);
  }
  for (const [chapter, left] of byChapter) {
    const inChapter = findWords(wordsOf(left), doc.chapters[chapter]?.paragraphs ?? []);
    for (const [annotation, words] of left) {
      const place = inChapter.get(words);
      if (place) places.set(annotation, rangeOf({ chapter, paragraph: place.text }, place.start, words));
    }
  }
}

const wordsOf = (wanted: readonly Wanted[]) => new Set(wanted.map(([, words]) => words));

function rangeOf({ chapter, paragraph }: ParagraphPlace, start: number, words: string): BookRange {
  return { chapter, paragraph, start, end: start + words.length };
}

/** −1 when the words don't stand in the text. */
function nearestIn(text: string, words: string, start: number): number {
  const before = text.lastIndexOf(words, start);
  const after = text.indexOf(words, start);
  return before < 0 || (after >= 0 && after - start < start - before) ? after : before;
}
