/**
 * Puts a paragraph's lines, raised characters, readings, formulas and pictures into its drawn text. They come between the
 * characters or around them and add none: places in the book are counted on what is there before.
 */

import type { LineBreak, ParagraphLook, TextPicture, TextSpan } from '../../core/book/document.ts';
import { element } from '../dom/element.ts';
import { formulaElement } from './formula.ts';

/** Its text in pieces: each a text node, or an element of marks or fog that holds nothing but text. */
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

class Setting {
  readonly #content = document.createDocumentFragment();
  readonly #open: { readonly element: HTMLElement; readonly end: number }[] = [];
  readonly #spans: TextSpan[];
  readonly #breaks: LineBreak[];
  readonly #pictures: TextPicture[];
  #at = 0;

  constructor(
    { spans = [], breaks = [], pictures = [] }: ParagraphLook,
    private readonly pictureOf: (picture: TextPicture) => HTMLElement,
  ) {
    // The next one last.
    this.#spans = spans.toReversed();
    this.#breaks = breaks.toReversed();
    this.#pictures = pictures.toReversed();
  }

  add(piece: Node): void {
    const text = piece.textContent ?? '';
    for (let from = 0; from < text.length; ) {
      this.#settle(piece);
      const to = Math.min(text.length, from + this.#next() - this.#at);
      this.#append(piece, text.slice(from, to));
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

  /** Like the piece, so that marks and fog reach over all that stands in them. */
  #append(piece: Node, child: Node | string): void {
    if (piece instanceof Text) {
      this.#parent.append(child);
      return;
    }
    const part = piece.cloneNode(false) as HTMLElement;
    part.append(child);
    this.#parent.append(part);
  }

  /** What ends, stands or begins before the next character. */
  #settle(piece: Node): void {
    while ((this.#open.at(-1)?.end ?? Number.POSITIVE_INFINITY) <= this.#at) this.#open.pop();
    while (this.#breaks.at(-1)?.at === this.#at) {
      const { lines, indent } = this.#breaks.pop()!;
      const room = element('span', { className: 'indent' });
      room.style.setProperty('--indent', String(indent));
      this.#parent.append(
        ...Array.from({ length: Math.min(lines, MOST_LINES) }, () => element('br')),
        ...(indent > 0 ? [room] : []),
      );
    }
    while (this.#pictures.at(-1)?.at === this.#at) this.#append(piece, this.pictureOf(this.#pictures.pop()!));
    while (this.#spans.at(-1)?.start === this.#at) {
      const span = this.#spans.pop()!;
      const made = spanElement(span, piece);
      this.#parent.append(made);
      this.#open.push({ element: made, end: span.end });
    }
  }

  #next(): number {
    return Math.min(
      this.#open.at(-1)?.end ?? Number.POSITIVE_INFINITY,
      this.#spans.at(-1)?.start ?? Number.POSITIVE_INFINITY,
      this.#breaks.at(-1)?.at ?? Number.POSITIVE_INFINITY,
      this.#pictures.at(-1)?.at ?? Number.POSITIVE_INFINITY,
    );
  }
}

function spanElement(span: TextSpan, piece: Node): HTMLElement {
  if (span.kind === 'hidden') return element('span', { hidden: true });
  // What marks and fog make of its characters, they make of the formula.
  if (span.kind === 'math') return formulaElement(span, piece instanceof Element ? piece.className : '');
  return document.createElement(span.kind);
}
