/** What a document of a book comes to: its paragraphs and figures, with all that later steps need to know of them. */

import type { ParagraphKind, ParagraphLook } from '../../core/book/document.ts';

export interface Block {
  readonly kind: ParagraphKind;
  readonly text: string;
  readonly look?: ParagraphLook | null;
  /** The entry name of a figure's picture. */
  readonly asset?: string;
  /** Ids of the elements that begin here. */
  readonly ids?: readonly string[];
  /** The links that show little enough to refer to a note. */
  readonly links?: readonly PlaceLink[];
  /** The book hides all of it. */
  readonly isHidden?: boolean;
  /** Stands in what is marked as notes. */
  readonly isNote?: boolean;
  readonly isInTable?: boolean;
}

export interface ChapterText {
  readonly blocks: readonly Block[];
  /** In their order, each behind its number. */
  readonly notes: readonly Block[];
  /** How many blocks the elements with these ids have, if there are several. */
  readonly lengths: ReadonlyMap<string, number>;
}

/** A link to a place in the book. */
export interface PlaceLink {
  /** Its place in the text that it stands in. */
  readonly start: number;
  /** The same as `start` for one that shows no text. */
  readonly end: number;
  /** The entry name of the document that it leads to, and the id in it, which may be empty. */
  readonly path: string;
  readonly fragment: string;
  readonly isMarked: boolean;
}
