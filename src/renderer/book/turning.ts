/**
 * Turning pages with the mouse: a click beside the text, or one notch of the wheel. The zones at both edges lie over the
 * text and let the pointer through, so that text can be selected there and a note be pressed.
 */

import type { ReaderView } from './reader-view.ts';

/** Of the page's width, at each edge. */
const ZONE_SHARE = 0.22;
/** A notch sends several events. */
const WHEEL_LOCK_MS = 120;
/** A press that moves further is no click. */
const CLICK_REACH_PX = 4;

type Turn = 'prev' | 'next';

export function wirePageTurns(host: HTMLElement, reader: ReaderView): void {
  const { viewport } = reader;
  const turn = { prev: () => void reader.prevPage(), next: () => void reader.nextPage() };
  let lockedUntil = 0;
  let press: { readonly x: number; readonly y: number; readonly isFree: boolean } | null = null;

  function zoneAt({ clientX, target }: MouseEvent): Turn | null {
    if (!reader.isPaged || (target instanceof Element && target.closest('mark'))) return null;
    const { left, width } = viewport.getBoundingClientRect();
    const share = (clientX - left) / width;
    return share < ZONE_SHARE ? 'prev' : share > 1 - ZONE_SHARE ? 'next' : null;
  }

  viewport.addEventListener('pointermove', (event) => {
    viewport.classList.toggle('at-edge', zoneAt(event) !== null);
  });
  viewport.addEventListener('pointerdown', ({ clientX: x, clientY: y }) => {
    // The click that ends a selection does only that.
    press = { x, y, isFree: document.getSelection()?.isCollapsed !== false };
  });
  viewport.addEventListener('mousedown', (event) => {
    // Two quick clicks turn two pages; they select no word that happens to be near.
    const isBesideText = event.target instanceof Element && !event.target.closest('p');
    if (event.detail > 1 && isBesideText && zoneAt(event)) event.preventDefault();
  });
  viewport.addEventListener('click', (event) => {
    const zone = zoneAt(event);
    const isClick =
      press?.isFree &&
      Math.hypot(event.clientX - press.x, event.clientY - press.y) < CLICK_REACH_PX &&
      document.getSelection()?.isCollapsed !== false;
    if (zone && isClick && !reader.fog.takesClick()) turn[zone]();
  });
  for (const zone of ['prev', 'next'] as const) {
    host.querySelector(`#tap-${zone}`)!.addEventListener('click', turn[zone]);
  }

  // What fog takes of the wheel doesn't come so far.
  host.addEventListener(
    'wheel',
    ({ deltaY }) => {
      if (!reader.isPaged || performance.now() < lockedUntil) return;
      lockedUntil = performance.now() + WHEEL_LOCK_MS;
      turn[deltaY > 0 ? 'next' : 'prev']();
    },
    { passive: true },
  );
}
