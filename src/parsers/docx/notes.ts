/** The footnotes and endnotes of a Word document, with the numbers that they have in it. */

import { numeral } from '../numerals.ts';
import { type DocxBlock, withPrefix } from './block.ts';

/** The paragraphs of each note, by its kind and its id. */
export type Notes = ReadonlyMap<string, readonly DocxBlock[]>;

/**
 * Chapters share pages, and the text itself may speak of note 4: footnotes are counted through the whole document, and so are
 * endnotes, apart from them. One for which the text has a sign of its own isn't counted; it mostly begins with that sign.
 */
export function numbered(notes: Notes, blocks: readonly DocxBlock[]): Notes {
  const found = new Map(notes);
  const references = new Map(blocks.flatMap((block) => block.notes.map((each) => [each.note, each])));
  let [footnotes, endnotes] = [0, 0];
  for (const { note, start, end } of references.values()) {
    if (end > start) continue;
    const number = note.startsWith('footnote') ? ++footnotes : numeral(++endnotes, 'i');
    const [first, ...rest] = notes.get(note) ?? [];
    if (first) found.set(note, [withPrefix(`[${number}] `, first), ...rest]);
  }
  return found;
}
