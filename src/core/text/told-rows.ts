/**
 * How many rows of a wrapped text lie above a place, so that no number contradicts those that were told before. Lines that
 * nobody has seen are only guessed, and whatever is found out about them would move the numbers of all pages behind them. So a
 * place keeps the number that was told of it, and the guessed lines between two such places take the rows that are left for
 * them, until somebody has read so far that they can't.
 */

import type { RowsAbove } from './measured-lines.ts';

export interface TextPlace {
  readonly line: number;
  /** Rows of the line that are above the place. */
  readonly above: number;
}

interface ToldPlace extends TextPlace {
  /** Above it, as was told. */
  readonly rows: number;
}

interface ReadersPlace extends ToldPlace {
  /** He has come there over lines that nobody has seen, so its number follows from the others. */
  readonly isLed: boolean;
}

const BEGINNING: ToldPlace = { line: 0, above: 0, rows: 0 };

const isBefore = (a: TextPlace, b: TextPlace) => a.line < b.line || (a.line === b.line && a.above < b.above);

export class ToldRows {
  /** From the beginning of the text to its end. */
  readonly #told: ToldPlace[] = [];
  #here: ReadersPlace | null = null;

  /** `rowsAbove`: a line, as far as is known at that moment. */
  constructor(
    readonly perPage: number,
    private readonly rowsAbove: (line: number) => RowsAbove,
  ) {}

  /** The reader is there now, with so many rows above him. `counted`: these, where he has turned pages. */
  goTo(place: TextPlace, counted: number | null): number {
    const here = this.#here;
    const isThere = here?.line === place.line && here.above === place.above;
    let isLed = here?.isLed ?? true;
    if (here && !isThere) {
      isLed = this.#between(here, place).guessed !== 0;
      this.#leave(this.#isNear(here, place));
    }
    const known = this.above(place);
    // The last page is seldom full. Taken for a whole one, it would add to the text whenever somebody turns back from it.
    const rows = counted === null ? known : Math.min(counted, Math.max(known, counted - this.perPage / 4));
    this.#here = { ...place, rows, isLed: isLed && counted === null };
    return rows;
  }

  /** The text is set otherwise from now on. */
  leave(): void {
    this.#leave(false);
    this.#here = null;
  }

  above(place: TextPlace): number {
    const next = this.#indexOf(place);
    const [before, after] = [this.#told[next - 1] ?? BEGINNING, this.#told[next]];
    // Whoever is led back to a line sees its beginning.
    if (place.above === 0 && after?.line === place.line && this.#isNear(place, after)) return after.rows;
    const way = this.#between(before, place);
    if (!after) return before.rows + way.rows;
    const whole = this.#between(before, after);
    const missing = after.rows - before.rows - whole.rows;
    const share = whole.guessed > 0 ? way.guessed / whole.guessed : way.rows / whole.rows || 0;
    return before.rows + way.rows + missing * share;
  }

  /** `isNear`: he reads on, and isn't led elsewhere. */
  #leave(isNear: boolean): void {
    const here = this.#here;
    if (!here) return;
    const told = this.#told;
    const at = this.#indexOf(here);
    let [from, to] = [at, at];
    while (from > 0 && this.#isOver(told[from - 1]!, here, isNear)) from--;
    while (to < told.length && this.#isOver(told[to]!, here, isNear)) to++;
    // One a page is enough then: all that lies between them was seen.
    const isKnown = from === to && [told[at - 1], told[at]].some((each) => each && this.#isNear(each, here));
    if (!isNear || !isKnown) told.splice(from, to - from, here);
  }

  /** What was told of another place holds no longer. */
  #isOver(told: ToldPlace, here: ReadersPlace, isNear: boolean): boolean {
    // A line has one number for whoever is led back to it.
    if (!isNear && told.line === here.line && this.#isNear(told, here)) return true;
    if (here.isLed) return false;
    const [before, after] = isBefore(told, here) ? [told, here] : [here, told];
    const { rows, guessed, doubt } = this.#between(before, after);
    // The first guesses may be far from the truth, and the numbers above were made of them as well.
    const first = Math.min(this.rowsAbove(before.line).guessed, 3 * guessed);
    return Math.abs(after.rows - before.rows - rows) > first + doubt + this.perPage / 2;
  }

  #isNear(a: TextPlace, b: TextPlace): boolean {
    return Math.abs(this.#between(a, b).rows) < this.perPage / 2;
  }

  /**
   * `doubt`: by how much the rows may be wrong. Few guesses are wrong by more than half, and a page that is turned ends with a
   * whole line, up to a row too soon.
   */
  #between(from: TextPlace, to: TextPlace) {
    const [start, end] = [this.rowsAbove(from.line), this.rowsAbove(to.line)];
    const rows = end.rows + to.above - start.rows - from.above;
    const guessed = end.guessed - start.guessed;
    return { rows, guessed, doubt: guessed / 2 + rows / this.perPage };
  }

  /** Of the first one that isn't before the place. */
  #indexOf(place: TextPlace): number {
    let [low, high] = [0, this.#told.length];
    while (low < high) {
      const middle = (low + high) >> 1;
      if (isBefore(this.#told[middle]!, place)) low = middle + 1;
      else high = middle;
    }
    return low;
  }
}
