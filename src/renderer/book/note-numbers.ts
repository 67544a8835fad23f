/** The numbers of notes in a drawn paragraph: raised, and each leading to its note. */

import type { DocumentModel, ParagraphPlace, Passage } from '../../core/book/document.ts';
import { noteReferences } from '../../core/book/footnotes.ts';
import { element } from '../dom/element.ts';
import { textPointAt } from '../fog/hit.ts';
import { piecesOf } from './places.ts';

const NUMBER = 'note-number';

const notes = new WeakMap<Element, Passage>();

/** Raises the numbers of notes in a paragraph that has its text, whatever marks and fog have made of that. */
export function raiseNoteNumbers(drawn: HTMLElement, doc: DocumentModel, place: ParagraphPlace): void {
  for (const { start, end, note, mark } of noteReferences(doc, place.chapter).get(place.paragraph) ?? []) {
    const numbers = piecesOf(drawn, start, end).map((piece) => {
      const number = element('span', { className: NUMBER });
      piece.replaceWith(number);
      number.append(piece);
      return number;
    });
    for (const number of mark ? [markAt(drawn, start, mark)] : numbers) notes.set(number, note);
  }
}

/** The style sheet draws it: the text has no character for it. */
function markAt(drawn: HTMLElement, offset: number, mark: string): HTMLElement {
  const number = element('span', { className: NUMBER });
  number.dataset.mark = mark;
  const [node, at] = textPointAt(drawn, offset);
  if (node instanceof Text) {
    node.splitText(at);
    node.after(number);
  } else drawn.append(number);
  return number;
}

/** The number that a press has met. */
export const numberAt = (target: EventTarget | null) =>
  target instanceof Element ? target.closest<HTMLElement>(`.${NUMBER}`) : null;

export const noteOf = (number: Element): Passage | undefined => notes.get(number);
