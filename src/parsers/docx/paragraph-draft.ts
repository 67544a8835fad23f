/** A paragraph of a Word document while it is read. */

import type { LineBreak, ParagraphLook, TextSpan } from '../../core/book/document.ts';
import type { DocxBlock, DocxReference } from './block.ts';
import type { FormulaText } from './formulas.ts';

const LIST_MARK = '· ';

export class ParagraphDraft {
  /** As the paragraph's properties have them. */
  style = '';
  outline = '';
  isList = false;
  /** Stands in a further cell of a table's row. */
  joins = false;
  /** There are words in it, seen or not. */
  hasWords = false;
  hasFormula = false;
  #text = '';
  #endsBlank = false;
  readonly #spans: TextSpan[] = [];
  #base = { start: 0, spans: 0 };
  readonly #notes: (DocxReference & { end: number })[] = [];

  get length(): number {
    return this.#text.length;
  }

  /** Its text never begins with a blank, so it has none. */
  get isBlank(): boolean {
    return this.length === 0;
  }

  /** Blanks in a row are one, and none begins the paragraph. */
  add(text: string, raised?: TextSpan['kind']): void {
    const start = this.length;
    const single = text.replace(/[ \t]+/g, ' ');
    const added = start === 0 ? single.trimStart() : this.#endsBlank ? single.replace(/^ /, '') : single;
    if (!added) return;
    this.#text += added;
    this.#endsBlank = added.endsWith(' ');
    if (raised) this.#spans.push({ start, end: this.length, kind: raised });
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

  /** Puts another one behind it. */
  join(separator: string, other: ParagraphDraft): void {
    if (this.#text) this.#text += separator;
    const by = this.length;
    const placed = <Place extends { readonly start: number; readonly end: number }>(each: Place): Place => ({
      ...each,
      start: each.start + by,
      end: each.end + by,
    });
    this.#text += other.#text;
    this.#endsBlank = other.#endsBlank;
    for (const span of other.#spans) this.#spans.push(placed(span));
    for (const note of other.#notes) this.#notes.push(placed(note));
  }

  /** Becomes the next paragraph, which begins with what stands here: a text, or only notes. */
  goOn(separator: string): void {
    if (!this.isBlank) this.add(separator);
    this.style = '';
    this.outline = '';
    this.isList = false;
    this.joins = false;
  }

  block(level: number): DocxBlock {
    const mark = this.isList && level === 0 && !this.isBlank ? LIST_MARK : '';
    const text = `${mark}${this.#text.trimEnd()}`;
    const place = (at: number) => Math.min(mark.length + at, text.length);
    const notes = this.#notes.map((each) => ({ ...each, start: place(each.start), end: place(each.end) }));
    return { level, text, look: this.#look(text, mark.length), notes };
  }

  /** The draft's text stands in the whole one from `start` on. */
  #look(text: string, start: number): ParagraphLook | null {
    const breaks = Array.from(text.matchAll(/\n+/g), ({ 0: ends, index }): LineBreak => {
      return { at: index + ends.length, lines: ends.length, indent: 0 };
    });
    const spans = this.#spans
      .map((span) => ({ ...span, start: start + span.start, end: Math.min(start + span.end, text.length) }))
      .filter((span) => span.end > span.start);
    if (!this.joins && breaks.length === 0 && spans.length === 0) return null;
    return {
      ...(this.joins && { joins: 'cell' }),
      ...(breaks.length > 0 && { breaks }),
      ...(spans.length > 0 && { spans }),
    };
  }
}
