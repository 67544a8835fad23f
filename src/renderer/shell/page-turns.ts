/** How a person turns pages, the same for every file that has them: a key, or one notch of the wheel. */

import { type KeyRow, key, type Press, withShift } from './keys/press.ts';

export interface PageTurns {
  next(): void;
  prev(): void;
  /** Turns to the end of the page before, for who reads on upwards; `prev`, when absent. */
  back?(): void;
  first(): void;
  last(): void;
  /** Whether the last turn has come to the screen. A held key waits for it, so that each page is seen. */
  readonly isSettled: boolean;
}

/** A notch sends several events. */
const WHEEL_LOCK_MS = 120;
const ARROW_PX = 60;
/** The step of the space bar, as a share of the view: the last lines stay, for the eye to go on from. */
const SPACE_SHARE = 0.9;

export function pageKeys(turns: PageTurns): readonly KeyRow[] {
  const unlessBehind =
    (turn: () => void) =>
    ({ repeat }: KeyboardEvent) => {
      if (!repeat || turns.isSettled) turn();
    };
  const back = unlessBehind(() => (turns.back ?? turns.prev)());
  return [
    { meant: withShift(key(' ')), act: back },
    { meant: key(' ', 'PageDown', 'ArrowRight', 'ArrowDown'), act: unlessBehind(() => turns.next()) },
    { meant: key('ArrowUp'), act: back },
    { meant: key('PageUp', 'ArrowLeft'), act: unlessBehind(() => turns.prev()) },
    { meant: key('Home'), act: () => turns.first() },
    { meant: key('End'), act: () => turns.last() },
  ];
}

/** −1, 0 or 1 each. */
export interface Direction {
  readonly across: number;
  readonly down: number;
}

const DIRECTIONS: Readonly<Record<string, Direction>> = {
  ArrowLeft: { across: -1, down: 0 },
  ArrowRight: { across: 1, down: 0 },
  ArrowUp: { across: 0, down: -1 },
  ArrowDown: { across: 0, down: 1 },
  ' ': { across: 0, down: 1 },
};

const directionOf = ({ key, shiftKey }: Press): Direction | undefined =>
  key === ' ' && shiftKey ? DIRECTIONS.ArrowUp : DIRECTIONS[key];

/**
 * What is larger than the view is read to its end by the same keys that turn pages: this row stands before theirs.
 * `hidden` tells how many px there are still to come in a direction.
 */
export function moveKey(host: HTMLElement, hidden: (towards: Direction) => number): KeyRow {
  const isHidden = (towards: Direction | undefined) => towards !== undefined && hidden(towards) > 1;
  return {
    meant: (press) => isHidden(directionOf(press)),
    act(press) {
      const towards = directionOf(press)!;
      const step = Math.min(hidden(towards), press.key === ' ' ? SPACE_SHARE * host.clientHeight : ARROW_PX);
      host.scrollBy(towards.across * step, towards.down * step);
    },
  };
}

/**
 * `isPaged` tells whether the wheel turns pages now; it scrolls the host otherwise. What fog takes of the wheel comes
 * first: its listeners are there already, or on an element inside.
 */
export function turnByWheel(
  host: HTMLElement,
  turns: Pick<PageTurns, 'next' | 'prev' | 'back'>,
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
      else (turns.back ?? turns.prev)();
    },
    { passive: false, signal: closed },
  );
}
