/** A book as it is compared: its titles and paragraphs, each a line. */

import type { DocumentModel } from '../book/document.ts';

export interface BookLines {
  readonly lines: readonly string[];
  /** For each line whether it is the title of a chapter. */
  readonly isTitle: readonly boolean[];
}

/** Titles have lines of their own, so a new chapter doesn't look like changed sentences. */
export function bookLines({ chapters }: DocumentModel): BookLines {
  const all = chapters.flatMap(({ title, continues, paragraphs }) => [
    { text: continues ? '' : title.trim(), isTitle: true },
    ...paragraphs.map((text) => ({ text, isTitle: false })),
  ]);
  const shown = all.filter(({ text }) => text !== '');
  return { lines: shown.map(({ text }) => text), isTitle: shown.map(({ isTitle }) => isTitle) };
}
