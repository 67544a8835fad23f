/** How many lines the file has: an estimate until they are counted. */

export class LineCount {
  #lines = 0;
  #isExact = false;

  /** The lines of the file itself, also while a filter shows fewer; an estimate until `isExact`. */
  get lines(): number {
    return this.#lines;
  }

  get isExact(): boolean {
    return this.#isExact;
  }

  /** For a file that was just opened. */
  estimate(lines: number): void {
    this.#lines = lines;
    this.#isExact = false;
  }

  /** Something nearer to the truth was met: an estimate stays one. */
  correct(lines: number): void {
    this.#lines = lines;
  }

  /** The lines are counted. */
  settle(lines: number): void {
    this.#lines = lines;
    this.#isExact = true;
  }
}
