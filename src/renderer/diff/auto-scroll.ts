/**
 * Scrolls the split layout towards the pointer after a press of the middle button, as the browser does in everything that
 * scrolls by itself. The panes don't: they are moved by the bar below them.
 */

import { autoscrollVelocity } from '../../core/diff/auto-scroll.ts';
import { element } from '../dom/element.ts';

/** After a pause, such as a hidden window, one frame must not make up for all of it. */
const LONGEST_STEP_MS = 64;

const hasMore = (size: number, shown: number) => size > shown + 1;

/** Returns what ends the scrolling. `closed` ends all of it. */
export function wireAutoScroll(
  host: HTMLElement,
  bar: HTMLElement,
  isSplit: () => boolean,
  closed: AbortSignal,
): () => void {
  const mark = element('div', { id: 'diff-autoscroll', ariaHidden: 'true' });
  let scrolling: AbortController | null = null;

  function stop(): void {
    scrolling?.abort();
    scrolling = null;
    mark.remove();
  }

  function start(x: number, y: number): void {
    scrolling = new AbortController();
    const { signal } = scrolling;
    const pointer = { x, y };
    /** What is less than a pixel adds up. */
    const owed = { x: 0, y: 0 };
    let last = performance.now();
    Object.assign(mark.style, { left: `${x}px`, top: `${y}px` });
    document.body.append(mark);
    addEventListener('pointermove', (move) => Object.assign(pointer, { x: move.clientX, y: move.clientY }), {
      signal,
      passive: true,
    });
    const step = () => {
      if (signal.aborted) return;
      const now = performance.now();
      const elapsed = Math.min(LONGEST_STEP_MS, now - last);
      last = now;
      const { vx, vy } = autoscrollVelocity(pointer.x - x, pointer.y - y);
      owed.x += vx * elapsed;
      owed.y += vy * elapsed;
      bar.scrollLeft += Math.trunc(owed.x);
      host.scrollTop += Math.trunc(owed.y);
      owed.x %= 1;
      owed.y %= 1;
      requestAnimationFrame(step);
    };
    requestAnimationFrame(step);
  }

  // Before any element hears of it: the browser would begin to scroll in its own way.
  const early = { signal: closed, capture: true };
  addEventListener(
    'mousedown',
    (press) => {
      const isInside = press.button === 1 && isSplit() && host.contains(press.target as Node);
      if (isInside) press.preventDefault();
      if (scrolling) stop();
      else if (
        isInside &&
        (hasMore(host.scrollHeight, host.clientHeight) || hasMore(bar.scrollWidth, bar.clientWidth))
      ) {
        start(press.clientX, press.clientY);
      }
    },
    early,
  );
  addEventListener(
    'keydown',
    (press) => {
      if (!scrolling || press.key !== 'Escape') return;
      press.preventDefault();
      press.stopImmediatePropagation();
      stop();
    },
    early,
  );
  addEventListener('blur', stop, { signal: closed });
  closed.addEventListener('abort', stop);
  return stop;
}
