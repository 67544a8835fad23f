/** All that the notes need of the view that shows a book. The list of annotations is theirs; the view draws it. */

import type { Annotation } from '../../core/book/annotation.ts';
import type { BookRange } from '../../core/book/document.ts';

export interface BookSelection {
  /** In each paragraph that a sign parts from the one before it. Empty when it reaches over more: that can't be marked. */
  readonly ranges: readonly BookRange[];
  /** Around the selected text, in window coordinates. */
  readonly rect: Pick<DOMRect, 'left' | 'top' | 'width'>;
}

export interface NotesReader {
  /** Holds the text. Each annotation is a `mark` in it, with the annotation's id as `data-id`. */
  readonly content: HTMLElement;
  /** Has the keyboard while the book is read. */
  readonly viewport: HTMLElement;
  /** Draws these in place of the ones before. Nothing moves on the page. */
  setAnnotations(list: readonly Annotation[]): void;
  /** What is selected of the book's text; null for nothing, or for blanks. */
  selection(): BookSelection | null;
  /** Goes to an annotation with the keyboard, and lets it flash. */
  revealAnnotation(id: string): void;
}
