/**
 * Turning pages with the mouse: a click beside the text, or one notch of the wheel. The zones at both edges lie over the
 * text and let the pointer through, so that text can be selected there and a note be pressed.
 */

import { type PageTurns, turnByWheel } from '../shell/page-turns.ts';
import { CLICK_REACH_PX } from './clicks.ts';
import { lookedAt } from './closer-look.ts';
import { numberAt } from './note-numbers.ts';
import type { ReaderView } from './reader-view.ts';

/** The zone at each edge that turns the page, as a share of the page's width. */
const ZONE_SHARE = 0.22;

type Turn = 'prev' | 'next';

export function wirePageTurns(host: HTMLElement, reader: ReaderView): PageTurns {
  const { viewport } = reader;
  const turns: PageTurns = {
    prev: () => void reader.prevPage(),
    next: () => void reader.nextPage(),
    first: () => void reader.gotoPage(1),
    last: () => void reader.gotoPage(reader.pages),
    isSettled: true,
  };
  let press: { readonly x: number; readonly y: number; readonly isFree: boolean } | null = null;

  /** A press there means what stands there. */
  const isPressable = (target: EventTarget | null) =>
    (target instanceof Element && target.closest('mark') !== null) ||
    numberAt(target) !== null ||
    (lookedAt(target) !== null && !reader.fog.isOn);

  function zoneAt({ clientX, target }: MouseEvent): Turn | null {
    if (!reader.isPaged || isPressable(target)) return null;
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
    if (zone && isClick && !reader.fog.takesClick()) turns[zone]();
  });
  for (const zone of ['prev', 'next'] as const) {
    host.querySelector(`#tap-${zone}`)!.addEventListener('click', turns[zone]);
  }

  turnByWheel(host, turns, () => reader.isPaged);
  return turns;
}
