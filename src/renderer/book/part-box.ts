/** The box in which a part of the book is drawn and laid out. */

import type { Part } from '../../core/book/parts.ts';

export interface PartBox {
  readonly part: Part;
  readonly element: HTMLElement;
  /** Holds the text: how far it reaches is the part's length. */
  readonly flow: HTMLElement;
  /** Those of all its passages, in their order; null until the box is drawn. */
  paragraphs: readonly HTMLElement[] | null;
  /** Known once the box is measured. */
  pictures: readonly PlacedPicture[];
  /** The text stands as notes and fog have it now. */
  isPainted: boolean;
  /** Pages, or px where the book scrolls. */
  length: number;
  /** Laid out as it is now. */
  isMeasured: boolean;
  /** Where the first picture stands that takes an assumed room: its own is known once it has come near. */
  firstUnknown: number;
}

export interface PlacedPicture {
  readonly image: HTMLImageElement;
  /** From the box's start, in px along the way that is read. */
  readonly at: number;
}
