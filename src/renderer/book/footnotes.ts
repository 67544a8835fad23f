/** A press on the number of a note shows the note beside it: nobody leaves the page to read one. */

import type { Chapter } from '../../core/book/document.ts';
import { noteReferences } from '../../core/book/footnotes.ts';
import { placeBeside } from '../dom/beside.ts';
import { element } from '../dom/element.ts';
import { createPopover } from '../dom/popover.ts';
import { piecesOf } from './places.ts';

const NUMBER = 'note-number';

/** Raises the numbers of notes in a paragraph that has its text, whatever marks and fog have made of that. */
export function raiseNoteNumbers(drawn: HTMLElement, chapter: Chapter, paragraph: number): void {
  for (const { start, end, note } of noteReferences(chapter).get(paragraph) ?? []) {
    for (const piece of piecesOf(drawn, start, end)) {
      const number = element('span', { className: NUMBER });
      number.dataset.note = chapter.paragraphs[note];
      piece.replaceWith(number);
      number.append(piece);
    }
  }
}

export function isNoteNumber(target: EventTarget | null): boolean {
  return numberAt(target) !== null;
}

const numberAt = (target: EventTarget | null) =>
  target instanceof Element ? target.closest<HTMLElement>(`.${NUMBER}`) : null;

export function wireFootnotes(content: HTMLElement): void {
  const sheet = element('div', { id: 'footnote', className: 'ui', popover: 'manual', role: 'note' });
  document.body.append(sheet);
  const popover = createPopover(sheet);

  content.addEventListener('click', ({ target }) => {
    const number = numberAt(target);
    if (!number || document.getSelection()?.isCollapsed === false) return;
    if (popover.anchor === number) {
      popover.close();
      return;
    }
    popover.open(number, number.dataset.note!);
    placeBeside(sheet, number.getBoundingClientRect());
  });
  // The page may turn under it.
  const leave = ({ target }: Event) => {
    if (!sheet.contains(target as Node)) popover.close();
  };
  for (const type of ['wheel', 'keydown']) document.addEventListener(type, leave, { passive: true });
}
