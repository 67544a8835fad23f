/** How a person turns pages, the same for every file that has them: a key, or one notch of the wheel. */

import { type KeyRow, key } from './keys/press.ts';

export interface PageTurns {
  next(): void;
  prev(): void;
  first(): void;
  last(): void;
  /** Whether the last turn has come to the screen. A held key waits for it, so that each page is seen. */
  readonly isSettled: boolean;
}

/** A notch sends several events. */
const WHEEL_LOCK_MS = 120;

export function pageKeys(turns: PageTurns): readonly KeyRow[] {
  const unlessBehind =
    (turn: () => void) =>
    ({ repeat }: KeyboardEvent) => {
      if (!repeat || turns.isSettled) turn();
    };
  return [
    { meant: key(' ', 'PageDown', 'ArrowRight', 'ArrowDown'), act: unlessBehind(() => turns.next()) },
    { meant: key('PageUp', 'ArrowLeft', 'ArrowUp'), act: unlessBehind(() => turns.prev()) },
    { meant: key('Home'), act: () => turns.first() },
    { meant: key('End'), act: () => turns.last() },
  ];
}

/**
 * `isPaged` tells whether the wheel turns pages now; it scrolls the host otherwise. What fog takes of the wheel comes
 * first: its listeners are there already, or on an element inside.
 */
export function turnByWheel(
  host: HTMLElement,
  turns: Pick<PageTurns, 'next' | 'prev'>,
  isPaged: (event: WheelEvent) => boolean,
  closed?: AbortSignal,
): void {
  let lockedUntil = 0;
  host.addEventListener(
    'wheel',
    (event) => {
      if (event.defaultPrevented || !isPaged(event)) return;
      event.preventDefault();
      if (performance.now() < lockedUntil) return;
      lockedUntil = performance.now() + WHEEL_LOCK_MS;
      if (event.deltaY > 0) turns.next();
      else turns.prev();
    },
    { passive: false, signal: closed },
  );
}
