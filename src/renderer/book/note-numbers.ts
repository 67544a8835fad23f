/** The numbers of notes in a drawn paragraph: raised, and each leading to its note. So do signs in their place. */

import type { DocumentModel, ParagraphPlace, Passage } from '../../core/book/document.ts';
import { noteReferences } from '../../core/book/footnotes.ts';
import { element } from '../dom/element.ts';

const NUMBER = 'note-number';
const SIGN = 'note-sign';

/** A sign has the words of its note with it. */
type Note = Passage | string;

const notes = new WeakMap<Element, Note>();

export function leadToNote(sign: HTMLElement, note: Note): void {
  sign.classList.add(SIGN);
  notes.set(sign, note);
}

/**
 * Raises the numbers of notes in a paragraph that has its text, whatever marks and fog have made of that. The text is gone
 * through once, however many there are.
 */
export function raiseNoteNumbers(drawn: HTMLElement, doc: DocumentModel, place: ParagraphPlace): void {
  const references = noteReferences(doc, place.chapter).get(place.paragraph);
  if (!references) return;
  let next = 0;
  let from = 0;
  for (const node of textNodesIn(drawn)) {
    const { data } = node;
    const to = from + data.length;
    const content = document.createDocumentFragment();
    /** So much of the text is in the new content. */
    let at = from;
    const textTo = (offset: number) => {
      const begins = at;
      at = Math.max(at, offset);
      return data.slice(begins - from, at - from);
    };
    for (; next < references.length; next++) {
      const { start, end, note, mark } = references[next]!;
      // Without text of its own, it stands with what is before it.
      if (mark ? start > to : start >= to) break;
      content.append(textTo(start), numberElement(note, textTo(Math.min(end, to)), mark));
      // Marks and fog may have parted its text.
      if (end > to) break;
    }
    if (content.firstChild) {
      content.append(textTo(to));
      node.replaceWith(content);
    }
    from = to;
  }
  // A figure without words has no text to stand with.
  for (const { note, mark } of references.slice(next)) if (mark) drawn.append(numberElement(note, '', mark));
}

/** The style sheet draws the mark: the text has no character for it. */
function numberElement(note: Passage, text: string, mark: string): HTMLElement {
  const number = element('span', { className: NUMBER }, text);
  if (mark) number.dataset.mark = mark;
  notes.set(number, note);
  return number;
}

function textNodesIn(drawn: HTMLElement): readonly Text[] {
  const found: Text[] = [];
  const walker = document.createTreeWalker(drawn, NodeFilter.SHOW_TEXT);
  while (walker.nextNode()) found.push(walker.currentNode as Text);
  return found;
}

/** The number that a press has met. */
export const numberAt = (target: EventTarget | null) =>
  target instanceof Element ? target.closest<HTMLElement>(`.${NUMBER}, .${SIGN}`) : null;

export const noteOf = (number: Element): Note | undefined => notes.get(number);
