/** A paragraph of a Word document while it is read. */

import type { LineBreak, ParagraphLook, TextSpan, TextSpanKind } from '../../core/book/document.ts';
import { type BlankCell, type CellStart, emptyCellAt } from '../table-row.ts';
import type { DocxBlock, DocxReference } from './block.ts';
import type { FormulaText } from './formulas.ts';

const LIST_MARK = '· ';

export class ParagraphDraft {
  /** As the paragraph's properties have them. */
  style = '';
  outline = '';
  isList = false;
  /** Word has a number for it, or none; its style says so where this doesn't. */
  isCounted: boolean | undefined;
  isInTable = false;
  /** There are words in it, seen or not. */
  hasWords = false;
  hasFormula = false;
  #text = '';
  /** Its last character. */
  #end = '';
  /** Where the text begins that was read last: that of other paragraphs may stand before it. */
  #last = 0;
  #joins: ParagraphLook['joins'];
  #beginsLine = false;
  readonly #spans: TextSpan[] = [];
  readonly #emptyCells: { readonly at: number; readonly cell: BlankCell }[] = [];
  /** Places behind a blank that ends a line. */
  readonly #lines: number[] = [];
  #base = { start: 0, spans: 0 };
  readonly #notes: (DocxReference & { end: number })[] = [];

  get length(): number {
    return this.#text.length;
  }

  get end(): string {
    return this.#end;
  }

  /** Its text never begins with a blank, so it has none. */
  get isBlank(): boolean {
    return this.length === 0;
  }

  /** What is seen of the paragraph that was read last. */
  get seen(): string {
    return this.#text.slice(this.#last).trim();
  }

  /** Blanks in a row are one, and none begins the paragraph. The outermost kind comes first. */
  add(text: string, kinds: readonly TextSpanKind[] = []): void {
    const start = this.length;
    const single = text.replace(/[ \t]+/g, ' ');
    const added = start === 0 ? single.trimStart() : this.#end === ' ' ? single.replace(/^ /, '') : single;
    if (!added) return;
    this.#text += added;
    this.#end = added.at(-1)!;
    for (const kind of kinds) this.#spans.push({ start, end: this.length, kind });
  }

  addFormula(formula: FormulaText): void {
    const spans = formula.writeTo((piece) => {
      this.add(piece);
      return this.length;
    });
    for (const span of spans) this.#spans.push(span);
  }

  /** What follows will have a reading above it. */
  beginBase(): void {
    this.#base = { start: this.length, spans: this.#spans.length };
  }

  endBase(reading: string): void {
    const { start, spans } = this.#base;
    const end = this.length;
    this.add(reading);
    // An outer span stands before those in it.
    this.#spans.splice(spans, 0, { start, end: this.length, kind: 'ruby' });
    this.#spans.push({ start: end, end: this.length, kind: 'rt' });
  }

  refer(note: string): void {
    this.#notes.push({ start: this.length, end: this.length, note });
  }

  /** The text up to here is the mark of the last note. */
  endMark(): void {
    const last = this.#notes.at(-1);
    if (last) last.end = this.length;
  }

  /** What was read last is the first text of a cell, or stands below all before it. */
  begin({ isFurther, emptyCells }: CellStart): void {
    const at = this.#last;
    if (at > 0) this.#part(at, isFurther);
    else if (isFurther) this.#joins = 'cell';
    else this.#beginsLine = true;
    for (const cell of emptyCells) this.#emptyCells.push({ at, cell });
  }

  /** Nothing of it is seen: what follows in its row stays in the line. */
  joinLine(): void {
    this.#joins ??= 'line';
  }

  /** The blank before this place stands between two cells, or ends a line. */
  #part(at: number, isInRow: boolean): void {
    if (this.#text[at - 1] !== ' ') return;
    if (isInRow) this.#spans.push({ start: at - 1, end: at, kind: 'gap' });
    else this.#lines.push(at);
  }

  /** Puts another one behind it. */
  join(separator: string, other: ParagraphDraft): void {
    if (this.#text) this.#text += separator;
    const by = this.length;
    const placed = <Place extends { readonly start: number; readonly end: number }>(each: Place): Place => ({
      ...each,
      start: each.start + by,
      end: each.end + by,
    });
    if (by === 0) this.#joins = other.#joins ?? this.#joins;
    else if (other.#joins === 'cell' || other.#beginsLine) this.#part(by, !other.#beginsLine);
    this.#text += other.#text;
    this.#end = other.#end;
    for (const span of other.#spans) this.#spans.push(placed(span));
    for (const note of other.#notes) this.#notes.push(placed(note));
    for (const { at, cell } of other.#emptyCells) this.#emptyCells.push({ at: at + by, cell });
    for (const at of other.#lines) this.#lines.push(at + by);
  }

  /** Becomes the next paragraph, which begins with what stands here: a text, or only notes. */
  goOn(separator: string): void {
    if (!this.isBlank) this.add(separator);
    this.#last = this.length;
    this.style = '';
    this.outline = '';
    this.isList = false;
    this.isCounted = undefined;
  }

  block(level: number): DocxBlock {
    const mark = this.isList && level === 0 && !this.isBlank ? LIST_MARK : '';
    const text = `${mark}${this.#text.trimEnd()}`;
    const place = (at: number) => Math.min(mark.length + at, text.length);
    const notes = this.#notes.map((each) => ({ ...each, start: place(each.start), end: place(each.end) }));
    return { level, text, look: this.#look(text, mark.length), isInTable: this.isInTable, notes };
  }

  /** The draft's text stands in the whole one from `start` on. */
  #look(text: string, start: number): ParagraphLook | null {
    const ends = Array.from(text.matchAll(/\n+/g), ({ 0: ends, index }): LineBreak => {
      return { at: index + ends.length, lines: ends.length, indent: 0 };
    });
    const lines = this.#lines.map((at): LineBreak => ({ at: start + at, lines: 1, indent: 0 }));
    const breaks = [...ends, ...lines].sort((a, b) => a.at - b.at);
    // An outer span stands before those in it, and stays there.
    const spans = this.#spans
      .map((span) => ({ ...span, start: start + span.start, end: Math.min(start + span.end, text.length) }))
      .filter((span) => span.end > span.start)
      .sort((a, b) => a.start - b.start);
    // The first ones stand before the dot of a list.
    const emptyCells = this.#emptyCells.map(({ at, cell }) => emptyCellAt(at && start + at, cell));
    const look = {
      ...(this.#joins && { joins: this.#joins }),
      ...(breaks.length > 0 && { breaks }),
      ...(spans.length > 0 && { spans }),
      ...(emptyCells.length > 0 && { emptyCells }),
    };
    return Object.keys(look).length > 0 ? look : null;
  }
}
