/**
 * Puts a paragraph's lines, raised characters, readings, formulas, pictures and empty cells into its drawn text. They come
 * between the characters or around them and add none: places in the book are counted on what is there before. However much a
 * book wants of one paragraph, the page shows it at once.
 */

import type { EmptyCell, LineBreak, ParagraphLook, TextPicture, TextSpan } from '../../core/book/document.ts';
import { drawnLook } from '../../core/book/parts.ts';
import { element } from '../dom/element.ts';
import { formulaElement } from './formula.ts';

/**
 * Its text in pieces: each a text node, or an element of marks or fog that holds nothing but text. An empty one tells how
 * the pictures at its place look.
 */
export function setText(
  content: DocumentFragment,
  look: ParagraphLook,
  pictureOf: (picture: TextPicture) => HTMLElement,
): DocumentFragment {
  const setting = new Setting(look, pictureOf);
  for (const piece of [...content.childNodes]) setting.add(piece);
  return setting.finish();
}

/** However many lines a book leaves empty. */
const MOST_LINES = 10;
/** For each column, the browser goes through all nodes that a block has: many lines have several blocks. */
const BLOCK_NODES = 100;
/** What stands deeper in others is plain text. */
const MOST_DEPTH = 20;

interface OpenElement {
  readonly element: HTMLElement;
  readonly end: number;
}

class Setting {
  readonly #content = document.createDocumentFragment();
  readonly #open: OpenElement[] = [];
  readonly #spans: TextSpan[];
  readonly #breaks: LineBreak[];
  readonly #pictures: TextPicture[];
  readonly #emptyCells: EmptyCell[];
  #at = 0;
  /** So far, words are struck out. Each piece has a stroke of its own, which fog blurs with it. */
  #struckTo = 0;

  constructor(
    look: ParagraphLook,
    private readonly pictureOf: (picture: TextPicture) => HTMLElement,
  ) {
    const { spans = [], breaks = [], pictures = [], emptyCells = [] } = drawnLook(look);
    // The next one last.
    this.#spans = spans.toReversed();
    this.#breaks = breaks.toReversed();
    this.#pictures = pictures.toReversed();
    this.#emptyCells = emptyCells.toReversed();
  }

  add(piece: Node): void {
    const text = piece.textContent ?? '';
    if (text === '') this.#settle(piece);
    for (let from = 0; from < text.length; ) {
      this.#settle(piece);
      const to = Math.min(text.length, from + this.#next() - this.#at);
      const words = text.slice(from, to);
      this.#append(piece, this.#at < this.#struckTo ? element('s', {}, words) : words);
      this.#at += to - from;
      from = to;
    }
  }

  finish(): DocumentFragment {
    this.#settle(new Text());
    return this.#content;
  }

  get #parent(): Node & ParentNode {
    return this.#open.at(-1)?.element ?? this.#content;
  }

  /** Puts a child in a copy of the piece, so that marks and fog reach over all that stands in them. */
  #append(piece: Node, child: Node | string): void {
    if (piece instanceof Text) {
      this.#parent.append(child);
      return;
    }
    const part = piece.cloneNode(false) as HTMLElement;
    part.append(child);
    this.#parent.append(part);
  }

  #begin(made: HTMLElement, end: number): void {
    this.#parent.append(made);
    this.#open.push({ element: made, end });
  }

  /** What ends, stands or begins before the next character. */
  #settle(piece: Node): void {
    while (this.#breaks.at(-1)?.at === this.#at) this.#endLine(this.#breaks.pop()!);
    while ((this.#open.at(-1)?.end ?? Number.POSITIVE_INFINITY) <= this.#at) this.#open.pop();
    while (this.#pictures.at(-1)?.at === this.#at) this.#append(piece, this.pictureOf(this.#pictures.pop()!));
    while (this.#emptyCells.at(-1)?.at === this.#at) this.#append(piece, emptyCell(this.#emptyCells.pop()!));
    while (this.#spans.at(-1)?.start === this.#at) {
      const span = this.#spans.pop()!;
      if (span.kind === 's') this.#struckTo = span.end;
      else if (span.kind !== 'field' && this.#open.length < MOST_DEPTH)
        this.#begin(spanElement(span, piece), span.end);
    }
  }

  #endLine({ lines, indent }: LineBreak): void {
    this.#parent.append(...Array.from({ length: Math.min(lines, MOST_LINES) }, () => element('br')));
    if (this.#parent.childNodes.length >= BLOCK_NODES) this.#beginBlock();
    if (indent === 0) return;
    const room = element('span', { className: 'indent' });
    room.style.setProperty('--indent', String(indent));
    this.#parent.append(room);
  }

  /** The first lines have none: another paragraph may stand before them. */
  #beginBlock(): void {
    if (this.#open.at(-1)?.element.matches('.lines')) this.#open.pop();
    const end = this.#open.at(-1)?.end ?? Number.POSITIVE_INFINITY;
    this.#begin(element('span', { className: 'lines' }), end);
  }

  #next(): number {
    return Math.min(
      this.#open.at(-1)?.end ?? Number.POSITIVE_INFINITY,
      this.#spans.at(-1)?.start ?? Number.POSITIVE_INFINITY,
      this.#breaks.at(-1)?.at ?? Number.POSITIVE_INFINITY,
      this.#at < this.#struckTo ? this.#struckTo : Number.POSITIVE_INFINITY,
      this.#pictures.at(-1)?.at ?? Number.POSITIVE_INFINITY,
      this.#emptyCells.at(-1)?.at ?? Number.POSITIVE_INFINITY,
    );
  }
}

/** The style sheet draws what stands in it. */
const emptyCell = ({ hasDash }: EmptyCell) =>
  element('span', { className: hasDash ? 'empty-cell' : 'empty-cell blank' });

function spanElement(span: TextSpan, piece: Node): HTMLElement {
  if (span.kind === 'hidden') return element('span', { hidden: true });
  if (span.kind === 'gap') return element('span', { className: 'gap' });
  // What marks and fog make of its characters, they make of the formula.
  if (span.kind === 'math') return formulaElement(span, piece instanceof Element ? piece.className : '');
  return document.createElement(span.kind);
}
