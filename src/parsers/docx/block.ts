/** A paragraph as it is read from a Word document, and what can be put before and behind it. */

import type { ParagraphLook } from '../../core/book/document.ts';

export interface DocxBlock {
  /** The level of a heading, 1 to 6; 0 for body text. */
  readonly level: number;
  /** The title of the whole document, which is no heading. */
  readonly isTitle?: boolean;
  /**
   * Manual line breaks are line feeds, and an item of a list begins with a dot. Empty where nothing of a paragraph is seen:
   * it still has its number.
   */
  readonly text: string;
  readonly look: ParagraphLook | null;
  readonly isInTable?: boolean;
  readonly notes: readonly DocxReference[];
}

/** Refers to a footnote or an endnote. `end` is the same as `start` where Word numbers it by itself. */
export interface DocxReference {
  readonly start: number;
  readonly end: number;
  /** The kind and the id of the note. */
  readonly note: string;
}

export function withPrefix(prefix: string, block: DocxBlock): DocxBlock {
  const by = prefix.length;
  const shifted = <Place extends { readonly start: number; readonly end: number }>(
    places: readonly Place[],
  ) => places.map((each) => ({ ...each, start: each.start + by, end: each.end + by }));
  const { breaks = [], spans = [], emptyCells = [] } = block.look ?? {};
  const look = block.look && {
    ...block.look,
    breaks: breaks.map((each) => ({ ...each, at: each.at + by })),
    spans: shifted(spans),
    emptyCells: emptyCells.map((each) => ({ ...each, at: each.at + by })),
  };
  return { ...block, text: `${prefix}${block.text}`, look, notes: shifted(block.notes) };
}

/** The heading becomes the last line of a paragraph, whose places stay as they are. */
export function withHeading(block: DocxBlock, heading: DocxBlock): DocxBlock {
  if (!block.text) return { ...heading, level: block.level, look: { ...block.look, ...heading.look } };
  const { text, look, notes } = withPrefix(`${block.text}\n`, heading);
  const { breaks = [], spans = [], emptyCells = [] } = block.look ?? {};
  const start = block.text.length + 1;
  return {
    ...block,
    text,
    look: {
      ...block.look,
      breaks: [...breaks, { at: start, lines: 1, indent: 0 }, ...(look?.breaks ?? [])],
      spans: [...spans, { start, end: text.length, kind: 'strong' }, ...(look?.spans ?? [])],
      emptyCells: [...emptyCells, ...(look?.emptyCells ?? [])],
    },
    notes: [...block.notes, ...notes],
  };
}
