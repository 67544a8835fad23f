/**
 * The elements of a virtual list: a spacer that gives the scroll bar its length, and in it the window with the rows of
 * the moment. The window scrolls with the spacer, yet never out of sight: where scrolling outruns the rows, its nearest
 * end stays in the viewport until new rows come. So there is text on the screen whatever a person does to the bar.
 */

import type { DrawnRows } from '../../core/text/scroll-place.ts';

export interface Pane {
  readonly spacer: HTMLElement;
  readonly win: HTMLElement;
}

export function createPane(host: HTMLElement): Pane {
  const spacer = document.createElement('div');
  spacer.className = 'list-spacer';
  // It has no background. Painted over millions of pixels, it holds the page up for seconds when a line of megabytes takes
  // the place of many rows. Rows may reach below the last scroll position, which must not lengthen the bar.
  Object.assign(spacer.style, {
    position: 'relative',
    display: 'flow-root',
    width: '100%',
    overflowY: 'clip',
  });
  const win = document.createElement('div');
  win.className = 'list-window';
  Object.assign(win.style, { position: 'sticky', display: 'flow-root' });
  spacer.append(document.createElement('div'), win);
  // Scroll anchoring is off: the list keeps the reader's place itself, and the engine would correct it twice.
  Object.assign(host.style, { overflow: 'auto', overflowAnchor: 'none' });
  host.replaceChildren(spacer);
  return { spacer, win };
}

/**
 * Hangs the window with its top at a position of the spacer. An element before it takes the room: a margin would stick
 * to the window, and keep it from following the viewport up.
 */
export function hangWindow({ spacer, win }: Pane, top: number, height: number, viewport: number): void {
  const beyond = `${-Math.max(0, height - viewport)}px`;
  (spacer.firstElementChild as HTMLElement).style.height = `${Math.max(0, top)}px`;
  win.style.marginTop = top < 0 ? `${top}px` : '';
  win.style.top = beyond;
  win.style.bottom = beyond;
}

/** What is drawn, and where in the window: rows, and those parts of rows that carry `data-from`. */
export interface DrawnWindow extends DrawnRows {
  /** Their tops in px by name, in order. Empty where all rows have the same height: row numbers are enough then. */
  readonly landmarks: ReadonlyMap<string, number>;
}

export const NOTHING_DRAWN: DrawnWindow = { start: 0, edges: [0], landmarks: new Map() };

export function evenRows(start: number, count: number, lineHeight: number): DrawnWindow {
  const edges = Array.from({ length: count + 1 }, (_, index) => index * lineHeight);
  return { start, edges, landmarks: NOTHING_DRAWN.landmarks };
}

/** The rows as laid out. A margin between two rows belongs to the upper one. */
export function measureRows(win: HTMLElement, start: number): DrawnWindow {
  const box = win.getBoundingClientRect();
  const landmarks = new Map<string, number>();
  const edges = Array.from(win.children, (row, index) => {
    const top = index === 0 ? 0 : row.getBoundingClientRect().top - box.top;
    const name = String(start + index);
    landmarks.set(name, top);
    for (const part of row.querySelectorAll<HTMLElement>('[data-from]')) {
      landmarks.set(`${name}:${part.dataset.from}`, part.getBoundingClientRect().top - box.top);
    }
    return top;
  });
  return { start, edges: [...edges, box.height], landmarks };
}

/**
 * The viewport's top among newly drawn rows, such that the text in it stays where it was although other rows may have
 * taken another height. It holds on to what begins first in the viewport, else to what begins nearest to it.
 */
export function offsetAmong(
  next: DrawnWindow,
  previous: DrawnWindow,
  offset: number,
  viewport: number,
): number | null {
  const shared = [...previous.landmarks].filter(([name]) => next.landmarks.has(name));
  const below = shared.find(([, top]) => top >= offset);
  const above = shared.findLast(([, top]) => top < offset);
  const isBelowNearer =
    below && (below[1] < offset + viewport || !above || below[1] - offset < offset - above[1]);
  const held = isBelowNearer ? below : above;
  return held ? next.landmarks.get(held[0])! + offset - held[1] : null;
}
