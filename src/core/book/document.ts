/**
 * A book as its parsers hand it on: chapters of paragraphs, text only. It is made once for each open and then only read.
 * Notes, marks and fog are anchored to its paragraphs, so the same file always gives the same chapters and strings.
 */

export interface DocumentModel {
  readonly title: string;
  /** In reading order. */
  readonly chapters: readonly Chapter[];
  /** The book's own table of contents; never empty. */
  readonly toc?: readonly TocEntry[];
}

export interface Chapter {
  /** "正文" stands for text before any heading. */
  readonly title: string;
  readonly paragraphs: readonly string[];
  /** As long as `paragraphs`; without it every paragraph is an ordinary one. */
  readonly kinds?: readonly ParagraphKind[];
  /** As long as `paragraphs`: for a figure the name of its picture in the archive, else null. */
  readonly assets?: readonly (string | null)[];
}

export type ParagraphKind = 'p' | 'h2' | 'h3' | 'cap' | 'note' | 'fig';

export interface TocEntry {
  readonly label: string;
  /** From 1. */
  readonly depth: number;
  readonly chapter: number;
  readonly paragraph: number;
}

/** A paragraph of a book. */
export interface ParagraphPlace {
  readonly chapter: number;
  readonly paragraph: number;
}

/** A character of a book; `offset` counts the UTF-16 units of the paragraph before it. */
export interface BookPlace extends ParagraphPlace {
  readonly offset: number;
}

/** A stretch of one paragraph, in UTF-16 units of its text; `end` stands behind its last character. */
export interface BookRange extends ParagraphPlace {
  readonly start: number;
  readonly end: number;
}

export const BODY_TITLE = '正文';

/** For what comes from a file. */
export function isBookPlace(value: unknown): value is BookPlace {
  const { chapter, paragraph, offset } = (value ?? {}) as Partial<Record<keyof BookPlace, unknown>>;
  return [chapter, paragraph, offset].every((index) => Number.isSafeInteger(index) && Number(index) >= 0);
}
