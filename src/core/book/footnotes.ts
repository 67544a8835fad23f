/**
 * The references to notes in a chapter. Books say where theirs lead. In a text that doesn't, a reference is known by what it
 * says: a number in brackets with which a later paragraph of the chapter begins.
 */

import type { BookReference, Chapter, DocumentModel } from './document.ts';

export interface NoteReference extends BookReference {
  /** What stands for it on the page, where the text has nothing. */
  readonly mark: string;
}

type References = ReadonlyMap<number, readonly NoteReference[]>;

const REFERENCE = /[[［〔【][注註]?\s?\d{1,3}[\]］〕】]/g;
/** The number or sign with which a note begins. Letters are a number only in brackets. */
const NUMBER =
  /^[\s[(（［〔【]*(?:[注註]\s*)?(\d{1,4}|[*＊†‡§①-⑳]|(?<=\[)[ivxlcdm]+(?=\]))(?=[\s\])）］〕】.．、:：])/;

const known = new WeakMap<Chapter, References>();

/** Stands for the chapter's title among its paragraphs. */
export const IN_TITLE = -1;

/** A chapter's references to notes, by paragraph. */
export function noteReferences({ chapters }: DocumentModel, index: number): References {
  const chapter = chapters[index]!;
  const found = known.get(chapter) ?? toldReferences(chapters, chapter) ?? findReferences(chapter, index);
  known.set(chapter, found);
  return found;
}

function toldReferences(
  chapters: DocumentModel['chapters'],
  { looks = [], titleReferences = [] }: Chapter,
): References | null {
  const references = new Map<number, readonly NoteReference[]>();
  let count = 0;
  const inText = looks.map((look, paragraph) => [paragraph, look?.references ?? []] as const);
  for (const [paragraph, all] of [[IN_TITLE, titleReferences] as const, ...inText]) {
    if (all.length === 0) continue;
    const told = all.map((reference) => {
      const { start, end, note } = reference;
      if (end > start) return { ...reference, mark: '' };
      count += 1;
      const [, number = String(count)] = NUMBER.exec(chapters[note.chapter]!.paragraphs[note.from]!) ?? [];
      return { ...reference, mark: number };
    });
    references.set(paragraph, told);
  }
  return references.size > 0 ? references : null;
}

/** Where the numbers begin anew within a chapter, the next note is meant. */
function findReferences({ paragraphs }: Chapter, chapter: number): References {
  const references = new Map<number, readonly NoteReference[]>();
  const notes = new Map<string, number>();
  for (let paragraph = paragraphs.length - 1; paragraph >= 0; paragraph--) {
    const numbers = [...paragraphs[paragraph]!.matchAll(REFERENCE)];
    const leading = numbers[0]?.index === 0 ? numbers.shift() : undefined;
    const known = numbers.flatMap(({ 0: number, index: start }) => {
      const from = notes.get(number);
      if (from === undefined) return [];
      return [{ start, end: start + number.length, note: { chapter, from, to: from + 1 }, mark: '' }];
    });
    if (known.length > 0) references.set(paragraph, known);
    if (leading) notes.set(leading[0], paragraph);
  }
  return references;
}
