/**
 * A book as its parsers hand it on: chapters of paragraphs, text only. It is made once for each open and then only read.
 * Notes, marks and fog are anchored to its paragraphs, so the same file always gives the same chapters and strings.
 */

export interface DocumentModel {
  readonly title: string;
  /** In reading order. */
  readonly chapters: readonly Chapter[];
  /** A chapter begins where the one before ends, as the clauses of a contract do, and not on a new page. */
  readonly chaptersSharePages?: boolean;
  /** The book's own table of contents; never empty. */
  readonly toc?: readonly TocEntry[];
}

export interface Chapter {
  /** "正文" stands for text before any heading. It may have several lines (`title.ts`). */
  readonly title: string;
  /** The book has no title for it: this one is made up, and tells nothing of what the book says. */
  readonly isUntitled?: boolean;
  /** The stretches of the title that are struck out, in their order. */
  readonly struckTitle?: readonly TextStretch[];
  /** The notes to which the title refers, in their order. */
  readonly titleReferences?: readonly BookReference[];
  /** The text of the chapter before goes on here, under the same title: no heading, and no row in the contents. */
  readonly continues?: boolean;
  readonly paragraphs: readonly string[];
  /** As long as `paragraphs`; without it every paragraph is an ordinary one. */
  readonly kinds?: readonly ParagraphKind[];
  /** As long as `paragraphs`: for a figure the name of its picture in the archive, or a `data:` address, else null. */
  readonly assets?: readonly (string | null)[];
  /** As long as `paragraphs`; null for one that is set plainly. */
  readonly looks?: readonly (ParagraphLook | null)[];
  /** As long as `paragraphs`. Without it none stands in a table. */
  readonly areInTables?: readonly boolean[];
}

export type ParagraphKind = 'p' | 'h2' | 'h3' | 'cap' | 'note' | 'fig';

/**
 * How a paragraph is set beyond its kind. All of it stands beside the text and adds no character to it. Places count the
 * UTF-16 units before them.
 */
export interface ParagraphLook {
  /** Stands in the line of the paragraph before it: right behind it, or with a gap, as the cells of a table's row do. */
  readonly joins?: 'line' | 'cell';
  /** What a picture stands for that the book shows no higher than a line. */
  readonly sign?: SignKind;
  /** The chapter's title, which is drawn here and not as a heading of its own. */
  readonly isTitle?: boolean;
  /** The chapter's number above this title, which no paragraph has. */
  readonly number?: string;
  /** Stands above the chapter's title and is drawn with it, as a number is. */
  readonly isAboveTitle?: boolean;
  /** The number that stands before a step of a list. */
  readonly marker?: string;
  /** How many quotations it stands in. */
  readonly inset?: number;
  /** A blank line before it: another scene begins, or another stanza. */
  readonly isApart?: boolean;
  /** It has its place on the page, and nothing of it is seen. */
  readonly isHidden?: boolean;
  /** In their order. */
  readonly breaks?: readonly LineBreak[];
  /** By their start, an outer one before those in it. They never overlap otherwise. */
  readonly spans?: readonly TextSpan[];
  /** The pictures within the text, such as characters that no font has, in their order. */
  readonly pictures?: readonly TextPicture[];
  /** In their order. */
  readonly references?: readonly BookReference[];
  /** The cells without text before others of a table's row, in their order. The last ones of a row are none. */
  readonly emptyCells?: readonly EmptyCell[];
}

/** A character that no font has, or the sign of a note that nothing but the picture's own words say. */
export type SignKind = 'character' | 'note';

export interface EmptyCell {
  readonly at: number;
  /** A reader would miss something there. Any other cell only keeps its room. */
  readonly hasDash: boolean;
  /** It goes on from the one above or before it, or holds what isn't shown. */
  readonly isTaken?: true;
}

export interface LineBreak {
  /** Behind the blank that stands for it in the text. */
  readonly at: number;
  /** How many lines end there: 2 leave one of them empty. */
  readonly lines: number;
  /** The room before the next line, in characters. */
  readonly indent: number;
}

/**
 * `ruby` holds a text with its reading (`rt`), and the brackets around that (`rp`), which nobody sees. `hidden` is what would
 * be said twice, or what the book hides. `gap` is the blank between two cells of a table's row, drawn as wide as between
 * others, and `s` holds words that are struck out. `field` is what Word draws by a code: the words of a mark may lack it.
 */
export type TextSpanKind =
  'sup' | 'sub' | 'strong' | 's' | 'ruby' | 'rt' | 'rp' | 'math' | 'hidden' | 'gap' | 'field';

export interface TextStretch {
  readonly start: number;
  readonly end: number;
}

export interface TextSpan extends TextStretch {
  readonly kind: TextSpanKind;
  /** The MathML of a formula as the book has it. It is drawn in place of the characters. */
  readonly source?: string;
}

export interface TextPicture {
  readonly at: number;
  /** The name of the picture in the archive, or a `data:` address. */
  readonly asset: string;
  readonly alt: string;
  /** The book shows it no wider than a character, whatever the file holds. */
  readonly isSmall: boolean;
  /** `alt` is a note, and this its sign. */
  readonly isNote?: boolean;
}

/** Leads from the text to a note, which may stand in another chapter. */
export interface BookReference {
  readonly start: number;
  /** The same as `start` where the text has no mark of its own. */
  readonly end: number;
  readonly note: Passage;
}

/** Paragraphs of a chapter from `from` on, without `to`. */
export interface Passage {
  readonly chapter: number;
  readonly from: number;
  readonly to: number;
}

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
