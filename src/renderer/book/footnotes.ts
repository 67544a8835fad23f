/** A press on the number of a note shows the note beside it: nobody leaves the page to read one. */

import type { Passage } from '../../core/book/document.ts';
import { narrowApostrophes } from '../dom/apostrophes.ts';
import { placeBeside } from '../dom/beside.ts';
import { element } from '../dom/element.ts';
import { createPopover } from '../dom/popover.ts';
import { noteOf, numberAt } from './note-numbers.ts';
import { glyphElement } from './paragraphs.ts';
import type { ReaderView } from './reader-view.ts';
import { setText } from './set-text.ts';

export function wireFootnotes(reader: ReaderView): void {
  const sheet = element('div', { id: 'footnote', className: 'ui', popover: 'manual', role: 'note' });
  document.body.append(sheet);
  const popover = createPopover(sheet);
  // The page may turn under it: for a new size of the window, or after the voice.
  const leaving = new IntersectionObserver(
    (changes) => {
      const { target, isIntersecting } = changes.at(-1)!;
      // Drawn anew, its paragraph has another number in its place.
      if (target.isConnected && !isIntersecting) popover.close();
    },
    { root: reader.viewport },
  );

  /** The paragraphs of a note as the book sets them, with their pictures. */
  function paragraphsOf({ chapter, from, to }: Passage): readonly HTMLElement[] {
    const { paragraphs, assets, looks } = reader.doc!.chapters[chapter]!;
    return paragraphs.slice(from, to).map((text, index) => {
      const made = element('div', { dir: 'auto' });
      const asset = assets?.[from + index];
      if (asset) made.append(glyphElement({ at: 0, asset, alt: text, isSmall: false }));
      const content = document.createDocumentFragment();
      content.append(text);
      made.append(setText(content, looks?.[from + index] ?? {}, glyphElement));
      narrowApostrophes(made);
      return made;
    });
  }

  reader.content.addEventListener('click', ({ target }) => {
    const number = numberAt(target);
    const note = number && noteOf(number);
    if (!note || document.getSelection()?.isCollapsed === false) return;
    if (popover.anchor === number) {
      popover.close();
      return;
    }
    popover.open(
      number,
      ...(typeof note === 'string' ? [element('div', { dir: 'auto' }, note)] : paragraphsOf(note)),
    );
    // Where a line begins with it, its first box may be empty and stand on the page before.
    placeBeside(sheet, () => [...number.getClientRects()].at(-1));
    leaving.disconnect();
    leaving.observe(number);
    for (const picture of sheet.querySelectorAll('img')) {
      void reader.addressOf(picture).then((address) => {
        if (address) picture.src = address;
      });
    }
  });
  // The page may turn under it.
  const leave = ({ target }: Event) => {
    if (!sheet.contains(target as Node)) popover.close();
  };
  for (const type of ['wheel', 'keydown']) document.addEventListener(type, leave, { passive: true });
}
