/** The box of a chapter, or of a part of a long one. */

import type { Passage } from '../../core/book/document.ts';

export interface ChapterBox extends Passage {
  readonly element: HTMLElement;
  /** Holds the text: how far it reaches is the chapter's length. */
  readonly flow: HTMLElement;
  /** In their order; null until the box is drawn. */
  paragraphs: readonly HTMLElement[] | null;
  /** Known once the chapter is measured. */
  pictures: readonly PlacedPicture[];
  /** The text stands as notes and fog have it now. */
  isPainted: boolean;
  /** Pages, or px where the book scrolls. */
  length: number;
  /** The length is no estimate. */
  isMeasured: boolean;
}

export interface PlacedPicture {
  readonly image: HTMLImageElement;
  /** From the box's start, in px along the way that is read. */
  readonly at: number;
}
