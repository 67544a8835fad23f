/** What is struck out of the headings that are a chapter's title, each a line of it, and to which notes they refer. */

import type { TextStretch } from '../../core/book/document.ts';
import { inOneLine } from '../../core/text/short-title.ts';
import type { DocxBlock, DocxReference } from './block.ts';

export const struckInTitle = (headings: readonly DocxBlock[]): readonly TextStretch[] =>
  placesInTitle(headings, ({ look }) => look?.spans?.filter(({ kind }) => kind === 's') ?? []).map(
    ({ start, end }) => ({ start, end }),
  );

export const notesInTitle = (headings: readonly DocxBlock[]): readonly DocxReference[] =>
  placesInTitle(headings, ({ notes }) => notes);

function placesInTitle<Place extends TextStretch>(
  headings: readonly DocxBlock[],
  placesOf: (heading: DocxBlock) => readonly Place[],
): readonly Place[] {
  let line = 0;
  return headings.flatMap((heading) => {
    const from = line;
    const inTitle = (at: number) => from + inOneLine(heading.text.slice(0, at)).length;
    line += inOneLine(heading.text).length + 1;
    return placesOf(heading).map((each) => ({ ...each, start: inTitle(each.start), end: inTitle(each.end) }));
  });
}
