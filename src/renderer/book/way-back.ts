/** Remembers where a person was reading when the contents, a note or a search led away. */

import type { HeldPlace } from './flow.ts';

export class WayBack {
  private left: HeldPlace | null = null;
  private ledTo: HeldPlace | null = null;

  constructor(
    private readonly placeNow: () => HeldPlace,
    /** Somebody who was reading is led away, and not from one hit to the next. */
    private readonly onLeave: () => void,
  ) {}

  /** For another book. */
  forget(): void {
    this.left = null;
    this.ledTo = null;
  }

  lead<Result>(go: () => Result): Result {
    const from = this.placeNow();
    const isReading = !isSame(from, this.ledTo);
    const result = go();
    this.ledTo = this.placeNow();
    if (isReading && !isSame(from, this.ledTo)) {
      this.left = from;
      this.onLeave();
    }
    return result;
  }

  /** The place to go back to, if there is one; the next time it is the one that is left now. */
  take(): HeldPlace | null {
    const { left } = this;
    if (left) this.left = this.placeNow();
    this.ledTo = null;
    return left;
  }
}

function isSame(one: HeldPlace, other: HeldPlace | null): boolean {
  const keys = ['chapter', 'paragraph', 'offset', 'isAtHeading'] as const;
  return keys.every((key) => one[key] === other?.[key]);
}
