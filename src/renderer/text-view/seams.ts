/**
 * Where other features join the text view. Each fills one slot of `TextParts`; an empty slot costs nothing, and no
 * part knows another. What they work on, and what every module of the text view gets, is the `TextSurface`.
 */

import type { KoviReader } from '../../bridge/api.ts';
import type { Rows } from '../../core/app/reading.ts';
import type { PageStatus } from '../../core/text/page-count.ts';
import type { MarkingPointer } from '../dom/marking.ts';
import type { VirtualList } from '../virtual-list/virtual-list.ts';
import type { Highlight } from './highlight.ts';
import type { LineCount } from './line-count.ts';
import type { Look } from './look.ts';
import type { FileLine, ScreenRow } from './numberings.ts';
import type { Lines } from './served-lines.ts';
import type { ShownRows } from './shown-rows.ts';
import type { SoughtLine } from './sought-line.ts';
import type { LongLineStore, ReadingStore, WrappedStore } from './stores.ts';

/** What the text view itself asks of the bridge. */
export type LineApi = Pick<
  KoviReader['bigfile'],
  'readLines' | 'lineCount' | 'search' | 'filter' | 'toFilteredIndex'
>;

/** Each part of the state has one writer: the module that brings it. All others read it, or ask for a change. */
export interface TextSurface {
  /** The scrolling element; its style sheet reads the options from its data attributes. */
  readonly host: HTMLElement;
  readonly api: LineApi;
  readonly list: VirtualList<string>;
  /** The file last opened, another record with each open; it stays when the window shows something else. */
  readonly file: { readonly path: string | null; readonly bytes: number };
  readonly rows: ShownRows;
  readonly count: LineCount;
  readonly look: Look;
  readonly highlight: Highlight;
  readonly sought: SoughtLine;
  /** The page at which the reader is. */
  readonly pages: { readonly status: PageStatus };
  readonly unsaved: UnsavedLines;
  readonly longLines: LongLineStore;
  readonly wrapped: WrappedStore;
  readonly reading: ReadingStore;
  readonly parts: TextParts;
  /** The one way to other rows. With a place they are painted at once, in one step; without, by who calls. */
  readonly show: (rows: ShownRows, place?: RowsPlace) => void;
  /** Tells the page what is shown now. */
  readonly emit: () => void;
  /** A sentence for the reader. */
  readonly notify: (sentence: string) => void;
  /** A line may show another text than before: whoever draws lines paints anew. */
  readonly textsChanged: () => void;
  /** The main process serves these rows, not those that were asked about. */
  readonly refused: (rows: Rows) => void;
}

export interface RowsPlace {
  /** How many rows there are, and the one at the top. */
  readonly total: number;
  readonly row: ScreenRow;
  /** How many lines of a table's header are among them, at the top. The table hears of it before they are painted. */
  readonly headerLines?: number | undefined;
}

export interface UnsavedLines {
  /** Unsaved texts as whole lines; laid over the text wherever it is shown or copied. */
  readonly pending: Pick<ReadonlyMap<FileLine, string>, 'get'> | null;
  /** Cells of a table: by line, whether a column is one. */
  readonly dirty: ReadonlyMap<FileLine, { has(column: number): boolean }>;
}

export interface TextParts {
  json: JsonPart | null;
  fog: FogPart | null;
  table: TablePart | null;
  markdown: DocumentPart | null;
}

/** What JSON knows of the open file, whichever mode is shown. */
export interface JsonPart {
  /** Another file or another encoding: nothing known of the old text holds. */
  reset(): void;
  /** The exact line count has come: a shape detected without it is void. */
  forgetShape(): void;
  lintClassOf(line: FileLine): 'json-error' | 'json-note' | null;
}

/** A stretch of a line: long lines are drawn in part. Offsets are UTF-16 units of the line's text. */
export interface LineRun {
  readonly text: string;
  readonly from: number;
  readonly to: number;
}

export interface FogPart {
  /** Draws a run under fog; `clear` draws what is open, with its search marks, from an offset of the line on. */
  draw(
    body: HTMLElement,
    run: LineRun,
    line: FileLine,
    clear: (parent: Node, text: string, from: number) => void,
  ): void;
  /** Clears a match, widened to the grain. False when it was clear already, or its line is not at hand. */
  revealAt(line: FileLine, from?: number, to?: number): boolean;
  /** Another file: progress, pointer and gestures of the old one end here. */
  reset(): void;
  /** Options have changed and are not painted yet. */
  optionsChanged(): void;
  scrolled(): void;
  dispose(): void;
}

/** The header lines and cells of a table file. */
export interface TablePart {
  /** Lines at the top of the file that form the header. */
  readonly headerDepth: number;
  /** The header line that names the columns' types. */
  readonly typeRowIndex: number | null;
  drawHeaderCells(body: HTMLElement, text: string): void;
  /** Without a highlighter no cell has a match; without a predicate none is dirty. */
  drawCells(
    body: HTMLElement,
    text: string,
    highlighter: CellHighlighter | null,
    isDirty: ((column: number) => boolean) | null,
  ): void;
  /** The frozen header follows the rows sideways. */
  scrolled(): void;
  /** The look has changed and the rows are not painted yet: the header may take another height. */
  lookChanged(): void;
  /** The rows are others now, of which so many at the top are lines of the header: none in a sorted table. */
  headerLinesAre(count: number): void;
}

export interface CellHighlighter {
  test(text: string): boolean;
  render(cell: HTMLElement, text: string): void;
}

/** A rendered document that is shown in place of the rows. */
export interface DocumentPart {
  /** Scrolls it. */
  readonly host: HTMLElement;
  /** Marks its text. */
  readonly pointer: MarkingPointer;
  readonly active: boolean;
  readonly currentLine: number;
  /** The source line of the first paragraph that begins in the view, or of the one that fills it. */
  readonly firstLineInView: number;
  readonly lineCount: number;
  readonly progress: number;
  gotoLine(line: number): void;
  /** What shows the line. */
  blockOf(line: number): HTMLElement | undefined;
  /** Where the paragraph at a point of the window begins; null beside the text. */
  lineAtPoint(x: number, y: number): number | null;
  restoreProgress(ratio: number): void;
  setFontSize(px: number): void;
  hide(): void;
  dispose(): void;
}

/** What the minimap reads: the texts the rows are drawn from, and a number that changes when they do. */
export interface MinimapText {
  readonly textVersion: number;
  fetchLinesFor(start: ScreenRow, count: number): Lines;
}
