/** What lists, quotations, tables and rules around a paragraph say about how it is set. */

import type { LineBreak, ParagraphKind, ParagraphLook } from '../../core/book/document.ts';
import { textUnits } from '../../core/diff/long-lines.ts';
import { attrOf, type Tag } from '../markup.ts';
import { numeral } from '../numerals.ts';
import { emptyCellAt, type RowTable, TableRow } from '../table-row.ts';
import { RowSpans } from './row-spans.ts';

const TAGS = new Set(['nav', 'ol', 'ul', 'li', 'table', 'tr']);

interface List {
  /** The number of its next step; null in a list without numbers. */
  next: number | null;
  readonly type: string;
}

/** A number or a sign that the text has itself. */
const OWN_MARKER = /^[\s(（[【]*(?:[\d０-９一二三四五六七八九十]+\s*[.．、)）\]】:：]|[①-⒛•·●○■□◆◇▪※*–—-])/;

/**
 * Letters, of which a Chinese character takes the room of two. Where the lines of a paragraph are longer on average, it is
 * prose; a single line of many poems is longer.
 */
const LONGEST_VERSE = 80;

/** Whatever a book lays out as a table is read as one. */
const TABLE: RowTable = { hasDashes: true };

export class Surroundings {
  readonly #lists: List[] = [];
  #navs = 0;
  /** The number that waits for the next paragraph. */
  #marker = '';
  /** A rule came after the last paragraph. */
  #isApart = false;
  #isFirst = true;
  /** The last paragraph is a stanza. */
  #isStanza = false;
  #isInRow = false;
  #row = new TableRow(TABLE);
  #spans = new RowSpans();

  /** What is read stands in a row of a table. */
  get isInRow(): boolean {
    return this.#isInRow;
  }

  take({ name, closing, selfClosing, attributes }: Tag): void {
    // An empty cell may end in its own tag.
    if ((name === 'td' || name === 'th') && !closing) this.#beginCell(attributes);
    if (selfClosing || !TAGS.has(name)) return;
    if (name === 'table' || name === 'tr') this.#isInRow = name === 'tr' && !closing;
    if (name === 'nav') this.#navs = Math.max(0, this.#navs + (closing ? -1 : 1));
    else if (name === 'ol' || name === 'ul') {
      if (closing) this.#lists.pop();
      else this.#lists.push(listOf(name, attributes));
    } else if (name === 'li') this.#marker = closing ? '' : this.#nextMarker(attributes);
    else if (name === 'table') this.#spans = new RowSpans();
    else if (name === 'tr') {
      this.#row = new TableRow(TABLE);
      if (!closing) this.#spans.beginRow();
    }
  }

  #beginCell(attributes: string): void {
    for (let above = this.#spans.beginCell(attributes); above > 0; above--) {
      this.#row.beginCell();
      this.#row.fillCell();
    }
    this.#row.beginCell();
  }

  /** Links there are rows of the contents. */
  get isInNav(): boolean {
    return this.#navs > 0;
  }

  takeRule(): void {
    this.#isApart = !this.#isFirst;
  }

  /** For the next paragraph; null for a plain one. `breaks`: where it breaks its lines itself. */
  lookOf(kind: ParagraphKind, text: string, breaks: readonly LineBreak[] = []): ParagraphLook | null {
    const isStanza = kind === 'p' && !this.#isInRow && breaks.length > 0 && isVerse(text, breaks);
    const isApart = (this.#isApart && kind !== 'h2' && kind !== 'h3') || (isStanza && this.#isStanza);
    const marker = this.#marker && !hasOwnMarker(text, this.#marker) ? this.#marker : '';
    const { isFurther = false, emptyCells = [] } = this.#row.beginText() ?? {};
    this.#marker = '';
    this.#isApart = false;
    this.#isStanza = isStanza;
    this.#isFirst = false;
    if (!isApart && !marker && !isFurther && emptyCells.length === 0) return null;
    return {
      ...(isFurther && { joins: 'cell' as const }),
      ...(marker && { marker }),
      ...(isApart && { isApart }),
      ...(emptyCells.length > 0 && { emptyCells: emptyCells.map((cell) => emptyCellAt(0, cell)) }),
    };
  }

  #nextMarker(attributes: string): string {
    const list = this.#lists.at(-1);
    if (!list || list.next === null || this.#navs > 0) return '';
    const number = numberOf(attributes, 'value') ?? list.next;
    list.next = number + 1;
    return `${numeral(number, list.type)}.`;
  }
}

function isVerse(text: string, breaks: readonly LineBreak[]): boolean {
  const most = LONGEST_VERSE * (breaks.length + 1);
  return textUnits(text, most) <= most;
}

function hasOwnMarker(text: string, marker: string): boolean {
  return OWN_MARKER.test(text) || text.startsWith(`${marker.slice(0, -1)} `);
}

function listOf(name: string, attributes: string): List {
  return {
    next: name === 'ol' ? (numberOf(attributes, 'start') ?? 1) : null,
    type: attrOf(attributes, 'type') ?? '1',
  };
}

function numberOf(attributes: string, name: string): number | null {
  const value = attrOf(attributes, name)?.trim() ?? '';
  return /^-?\d{1,9}$/.test(value) ? Number(value) : null;
}
