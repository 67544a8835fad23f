/** A press on a picture of the book shows it as large as the window; any press or key goes back to the page. */

import { element } from '../dom/element.ts';
import { createPopover } from '../dom/popover.ts';
import type { ReaderView } from './reader-view.ts';

export function isPicture(target: EventTarget | null): target is HTMLImageElement {
  return target instanceof HTMLImageElement && target.matches('.fig-image[src]');
}

export function wireCloserLook(reader: ReaderView): void {
  const { content } = reader;
  const sheet = element('div', { id: 'closer-look', popover: 'manual' });
  document.body.append(sheet);
  const popover = createPopover(sheet);

  content.addEventListener('click', ({ target }) => {
    // Under fog the pointer clears it.
    if (!isPicture(target) || reader.fog.isOn) return;
    const picture = element('img', { alt: target.alt });
    popover.open(target, picture);
    void reader.addressOf(target).then((address) => {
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
