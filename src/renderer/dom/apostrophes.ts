/**
 * Sets the apostrophes in a Chinese paragraph as narrow as the letters beside them: its face has them as wide as a
 * character. The text stays what it is, and marks and fog lie over it as before.
 */

import { apostrophesIn } from '../../core/paper/passage.ts';
import { element } from './element.ts';

/** No written paragraph has more, and for each column the browser goes through all of them. */
const MOST = 1000;

/** To be called once a paragraph has its text and all that lies over it; `end` is an element in it that has its own. */
export function narrowApostrophes(paragraph: HTMLElement, end: Element | null = null): void {
  // All marks of an English one are narrow.
  if (paragraph.lang === 'en' || !paragraph.textContent.includes('’')) return;
  const pieces: Text[] = [];
  const nodes = document.createTreeWalker(paragraph, NodeFilter.SHOW_ELEMENT | NodeFilter.SHOW_TEXT);
  for (let node = nodes.nextNode(); node && node !== end; node = nodes.nextNode()) {
    if (node instanceof Text) pieces.push(node);
  }
  // A word goes on where a mark or fog ends in it.
  const places = apostrophesIn(pieces.map(({ data }) => data).join('')).slice(0, MOST);
  let next = 0;
  let from = 0;
  for (const piece of pieces) {
    const { data } = piece;
    const parts: (string | Element)[] = [];
    let at = 0;
    for (; next < places.length && places[next]! < from + data.length; next++) {
      const place = places[next]! - from;
      parts.push(data.slice(at, place), element('span', { className: 'apostrophe' }, data[place]!));
      at = place + 1;
    }
    if (at > 0) piece.replaceWith(...[...parts, data.slice(at)].filter((part) => part !== ''));
    from += data.length;
  }
}
