/** Remembers where a person was reading when the contents, a note or a search led away. */

import type { BookPlace } from '../../core/book/document.ts';

export class WayBack {
  private left: BookPlace | null = null;
  private ledTo: BookPlace | null = null;

  constructor(
    private readonly placeNow: () => BookPlace,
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
  take(): BookPlace | null {
    const { left } = this;
    if (left) this.left = this.placeNow();
    this.ledTo = null;
    return left;
  }
}

function isSame(one: BookPlace, other: BookPlace | null): boolean {
  return one.chapter === other?.chapter && one.paragraph === other.paragraph && one.offset === other.offset;
}
