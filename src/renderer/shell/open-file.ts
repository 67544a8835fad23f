/**
 * What a window shows, as its shell sees it: one object for each open. Every kind of file answers the same few questions,
 * so titles, menus, keys, options and reading places never ask which kind it is.
 */

import type { ContentReplaced } from '../../bridge/families/edit.ts';
import type { BookOpen, FileOpenMeta, OpenSuccess, WholeOpen } from '../../bridge/families/files.ts';
import type { Rows, RowsName } from '../../core/app/reading.ts';
import type { BookPlace, BookRange, DocumentModel } from '../../core/book/document.ts';
import type { ReadingPosition } from '../../core/project/positions.ts';
import type { Domain } from '../../core/text/domains.ts';
import type { OptionSet } from '../../core/view/display-options.ts';
import type { ReadingBarState } from '../../core/view/reading-bar.ts';
import type { TocSection } from '../../core/view/side-tabs.ts';
import type { SearchSurface, SearchTab } from '../search/surface.ts';
import type { KeyRow } from './keys/press.ts';

export interface Shown extends ForPanels {
  /** Null for what was dropped on the window without a place on the disk. */
  readonly path: string | null;
  readonly name: string;
  /** What the file calls itself, where that is more than its name. */
  readonly title?: string;
  readonly domain: Domain;
  /** Aborted when the window shows something else, or this file anew: whatever waits for the file gives up then. */
  readonly closed: AbortSignal;
  /** Where the reader is; null where that can't be told, or isn't kept. */
  place(): ReadingPosition | null;
  /**
   * Takes up reading at a place, or at the start. Done when that is on the screen as it is to stay. Where a person can read
   * on before that, `arrived` is called first, and the answer tells whether he has.
   */
  resume(place: ReadingPosition | null, arrived: () => void): void | Promise<void> | Promise<boolean>;
  readonly options: OptionSet;
  setOptions(patch: OptionSet): OptionChange;
  /** What keys do here, the first that fits. They may differ from one press to the next. */
  readonly keys: readonly KeyRow[];
  /** The row of the contents at which the reader is; −1 before the first. Only files with contents have it. */
  contentsRow?(): number;
  /** What the person has marked and noted in it. Only books have it. */
  readonly notes?: FileNotes;
  /** Searches the file in its own way, in the search tab. Without it a text is searched line by line. */
  readonly search?: (tab: SearchTab) => SearchSurface;
  /** Leaves the screen. What was not saved yet is sent now. */
  close(): void;
}

export interface FileNotes {
  /** Reads again what is stored: it was changed from outside. */
  reload(): Promise<void>;
  /** Waits until they are stored. False when that has failed. */
  save(): Promise<boolean>;
  /** All of them as a text to keep in a file, and a name for it; null when there are none. */
  excerpt(): { readonly name: string; readonly text: string } | null;
}

/**
 * What only some kinds have, for the panels and the reading bar: a control is there where its member is. What these answer
 * is read again with each call of `positions.notifyPositionChanged`, also of every frame of scrolling, so none of them
 * measures the page.
 */
interface ForPanels {
  /** Where the reader is in pages and chapters. */
  facts?(): Pick<ReadingBarState, 'page' | 'pages' | 'estimate' | 'chapterTitle' | 'actualColumns'>;
  /** Goes to a page as `facts` counts them, from 1. It may be beyond the last one. */
  goToPage?(page: number): void;
  readonly zoom?: Zoom;
  /** Opens the file's own place for finding something. All others are searched in the side panel. */
  readonly find?: () => void;
  /** Veils again all that was cleared, also in the store. Every file that can be fogged has it. */
  resetFog?(): void;
  /** The size of the running text in px, for which the panels leave room. */
  readonly textPx?: number;
  /** Present only while the file shows in a form that stands alone: changes to one with room for the side panel. */
  readonly makeRoom?: () => Promise<void>;
}

export interface Zoom {
  /** 1 fits the width. */
  readonly factor: number;
  zoomIn(): Promise<void> | void;
  zoomOut(): Promise<void> | void;
  fitWidth(): Promise<void> | void;
}

/**
 * A row that the contents tab shows of a file: a chapter, a note, an outline entry. The file puts its rows into the state
 * as soon as it knows them.
 */
export interface ContentsRow {
  readonly section: TocSection;
  readonly label: string;
  /** The whole text, where the label is an excerpt. */
  readonly title?: string;
  /** From 1. */
  readonly level: number;
  /** Data attributes. By `ch`, `p`, `aid` and `page` outside drivers know the row; `note` is shown below it. */
  readonly data: Readonly<Record<string, string>>;
  readonly go: () => void;
}

export interface OptionChange {
  readonly changed: readonly string[];
  /** Something was laid out anew. */
  readonly geometry: boolean;
  readonly ms: number;
  /** Why the choice is kept but shows nothing now, as a sentence. */
  readonly withoutEffect?: string;
  /** Why nothing was changed, as a sentence. */
  readonly refused?: string;
}

/** A text or a table, line by line. */
export interface TextFile extends Shown {
  readonly kind: 'text';
  readonly path: string;
  readonly meta: FileOpenMeta;
  /** The rows on the screen, as the main process knows them. */
  readonly rowsName: RowsName | undefined;
  /** The main process has told the rows in force: others than those on the screen take their place. */
  rowsAre(rows: Rows): void;
  /** A window has saved the file: the reader stays with the text, whose lines have moved, and so has their fog. */
  followLines(change: ContentReplaced): Promise<void>;
}

/** An EPUB or Word book, or a text that could only be read whole. */
export interface Book extends Shown {
  readonly kind: 'book';
  readonly reader: NarratedReader;
}

/** What reading aloud needs of a book's view. */
export interface NarratedReader {
  readonly doc: DocumentModel | null;
  readonly viewport: HTMLElement;
  /** The page within the viewport, or all of the text where the book scrolls. */
  readonly content: HTMLElement;
  /** What stands first on the page. */
  firstPlace(): BookPlace;
  reveal(place: BookPlace): boolean;
  /** Marks the paragraph of the sentence, or none, and answers the sentence itself. */
  setNarrationHighlight(sentence: BookRange | null): Range | null;
  /** Clears the fog over a part of a paragraph. */
  revealAt(chapter: number, paragraph: number, from: number, to: number): boolean;
  /** Null where a click does something else. */
  placeAtPoint(x: number, y: number): BookPlace | null;
}

export interface PdfFile extends Shown {
  readonly kind: 'pdf';
  readonly path: string;
}

export interface Picture extends Shown {
  readonly kind: 'image';
  readonly path: string;
}

/** Each kind adds its own record here. */
export type OpenFile = TextFile | Book | PdfFile | Picture;

/** What lies over the file, or stands alone: a comparison, editing, an extract. */
export interface Over {
  /** Editing, to which the menus and the style sheets have something to say: as the class `${kind}-domain` of the page. */
  readonly kind?: 'edit';
  readonly title: string;
  /** They come before all others, also while a person types. */
  readonly keys: readonly KeyRow[];
  /** Whether a command may run meanwhile; if not, it tells the person why. Without it all may. */
  allows?(action: string): boolean;
  /** Tells a sentence where the person looks now, for what has a line of its own. */
  say?(sentence: string): void;
  /** What it shows, where that isn't the file under it. */
  readonly paths?: readonly string[];
  /** A file that it shows has changed. Answers what that means here, for the bar that tells of it; null: nothing. */
  fileChanged?(path: string, reason: 'changed' | 'gone'): string | Promise<string | null>;
  /** Whether it is writing the file under it: what was told of that file's changes is settled then. */
  isSaving?(): boolean;
  /** Reads what it shows again, in place of the file under it. Done when it has been read. */
  refresh?(): Promise<void>;
  /** What Escape does when nothing lies above this. */
  leave?(): void;
  close(): void;
}

export interface Entry {
  readonly closed: AbortSignal;
  readonly options: OptionSet;
  /** The window has shown this very file until now. */
  readonly isSame: boolean;
  /** It was read again, and nothing else: the reader goes on as if nothing had happened. */
  readonly again: boolean;
}

/** Puts a file on the screen, at once: nothing waits between the end of the last file and the first frame of this one. */
export type Enter = (entry: Entry) => OpenFile;

/** The main process's answer, or what the page itself has of a file without a place on the disk. */
export type Opened = OpenSuccess | DroppedBook | DroppedText;

export interface DroppedBook extends Omit<BookOpen, 'path' | 'bytes'> {
  readonly path: null;
  /** Still packed. */
  readonly archive: Blob;
}

type DroppedText = Omit<WholeOpen, 'path'> & { readonly path: null };

/** How one kind of file is opened. */
export interface FileKind {
  takes(answer: Opened): boolean;
  /**
   * Fetches and reads what the main process's answer left out, while the last file still shows. A failure, told in a
   * sentence, leaves that one where it is. `given` is aborted when something else is chosen before that: what was
   * fetched is to be let go.
   */
  prepare(answer: Opened, given: AbortSignal): Enter | Promise<Enter>;
}
