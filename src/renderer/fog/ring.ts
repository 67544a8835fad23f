// The one ring of the page that stands for the pointer while fog is on: it shows what will clear, or cover, and its
// dot marks the exact spot. It follows by translation alone and reads no layout, and it takes no part in hit testing:
// a caret under it is found as if it weren't there. Its looks stand in fog.css.

import { element } from '../dom/element.ts';

let ring: HTMLElement | null = null;

/** Centre and radius in viewport px; without a radius the ring hides. */
export function showFogRing(x: number, y: number, r: number, { cover = false } = {}): void {
  if (!(r > 0)) {
    hideFogRing();
    return;
  }
  ring = ring?.isConnected ? ring : document.body.appendChild(createRing());
  ring.dataset.mode = cover ? 'cover' : 'reveal';
  ring.style.width = ring.style.height = `${2 * r}px`;
  ring.style.transform = `translate(${x - r}px, ${y - r}px)`;
}

export function hideFogRing(): void {
  if (!ring) return;
  ring.style.transform = '';
  delete ring.dataset.mode;
}

function createRing(): HTMLElement {
  return element('div', { id: 'fog-ring', ariaHidden: 'true' }, element('i'));
}
