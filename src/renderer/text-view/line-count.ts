/** How many lines the file has, and the room that their numbers take. */

import { gutterDigits } from '../../core/text/gutter.ts';
import type { TextSurface } from './seams.ts';

export class LineCount {
  #lines = 0;
  #isExact = false;

  /** Of the file itself, also while a filter shows fewer; an estimate until `isExact`. */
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

  /** They are counted. */
  settle(lines: number): void {
    this.#lines = lines;
    this.#isExact = true;
  }
}

/** Sets the width of the line numbers first, so that the paint that follows is laid out only once. */
export function setTotal(view: TextSurface, total: number, keepPosition = true): void {
  syncGutterWidth(view, total);
  view.list.setTotalLines(total, { keepPosition });
}

export function syncGutterWidth({ host, list, count, rows }: TextSurface, viewTotal = list.totalLines): void {
  const numbers = { totalLines: viewTotal, sourceLines: count.lines, filtered: rows.chosen !== null };
  const digits = String(gutterDigits(numbers));
  if (host.style.getPropertyValue('--gutter-digits') !== digits) {
    host.style.setProperty('--gutter-digits', digits);
  }
}
