/** The two ways through a book, in pages and as one scroll, as the reader view sees them. */

import type { BookPlace } from '../../core/book/document.ts';
import type { PageEstimate } from '../../core/view/reading-bar.ts';

/** A place, and how far below the upper edge of the page it stands. Only a scroll can bring it just there again. */
export interface HeldPlace extends BookPlace {
  readonly below: number;
  /** The page shows the chapter's beginning, heading and all, though its first picture may find no room there. */
  readonly isAtHeading: boolean;
}

/** Where every book begins, also one that has nothing. */
export const START: HeldPlace = { chapter: 0, paragraph: 0, offset: 0, below: 0, isAtHeading: true };

export interface Flow {
  /** From 0. */
  readonly page: number;
  readonly pages: number;
  readonly estimate: PageEstimate | null;
  /** From 0 to 1. */
  readonly progress: number;
  /** One page on, or back. False at the end. */
  turn(by: 1 | -1): boolean;
  gotoPage(page: number): void;
  gotoProgress(progress: number): void;
  /** Answers the place to be held: a chapter that begins in the middle of a page is not what stands first there. */
  gotoChapter(chapter: number): HeldPlace;
  /** What stands first on the page. */
  findPlace(): HeldPlace;
  /** The chapter that a reader at this place would name. */
  chapterAt(place: HeldPlace): number;
  /** Shows the page with this place, or scrolls it to where it was held. */
  show(place: HeldPlace): void;
  /** In reading order. */
  paragraphsOnScreen(): readonly HTMLElement[];
  /** The pictures that will soon be seen. */
  picturesNear(): readonly HTMLImageElement[];
}
