/**
 * A press on a picture of the book, or on a formula that may not fit its column, shows it as large as the window; any press
 * or key goes back to the page.
 */

import { element } from '../dom/element.ts';
import { createPopover } from '../dom/popover.ts';
import { wholeFormula } from './formula.ts';
import type { ReaderView } from './reader-view.ts';

/** Also a picture that only its line makes small, such as that of a formula. */
const SHOWN = '.fig-image[src], .formula:is(.wide, .tall), .sign .glyph:not(.small) > img[src]';

/** Null where a press means something else. */
export function lookedAt(target: EventTarget | null): HTMLElement | null {
  return target instanceof HTMLElement && target.matches(SHOWN) ? target : null;
}

export function wireCloserLook(reader: ReaderView): void {
  const { content } = reader;
  const sheet = element('div', { id: 'closer-look', popover: 'manual' });
  document.body.append(sheet);
  const popover = createPopover(sheet);

  content.addEventListener('click', ({ target }) => {
    const shown = lookedAt(target);
    // Under fog the pointer clears it.
    if (!shown || reader.fog.isOn) return;
    if (!(shown instanceof HTMLImageElement)) {
      popover.open(shown, wholeFormula(shown));
      return;
    }
    const picture = element('img', { alt: shown.alt });
    popover.open(shown, picture);
    void reader.addressOf(shown).then((address) => {
      if (address) picture.src = address;
    });
  });
  sheet.addEventListener('click', popover.close);
  document.addEventListener(
    'keydown',
    (press) => {
      if (!popover.anchor || ['Control', 'Alt', 'Shift', 'Meta'].includes(press.key)) return;
      press.preventDefault();
      press.stopPropagation();
      popover.close();
    },
    { capture: true },
  );
}
