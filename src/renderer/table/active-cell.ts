/**
 * Tells a screen reader which cell the keys have come to. The keyboard stays with the text, which names the cell; the cells
 * themselves come and go as the table scrolls.
 */

import type { CellPlace } from '../../table/selection.ts';
import { cellAt } from './cell-place.ts';

const ACTIVE = 'active-cell';

export class ActiveCell {
  readonly #host: HTMLElement;
  #place: CellPlace | null = null;
  #cell: HTMLElement | null = null;

  constructor(host: HTMLElement) {
    this.#host = host;
  }

  name(place: CellPlace | null): void {
    this.#place = place;
    this.follow();
  }

  /** After every paint. */
  follow(): void {
    const cell = this.#place && cellAt(this.#host, this.#place);
    if (cell === this.#cell) return;
    this.#cell?.removeAttribute('id');
    this.#cell = cell;
    if (!cell || !this.#place) {
      this.#host.removeAttribute('aria-activedescendant');
      return;
    }
    cell.id = ACTIVE;
    // Only the cells that show are in the page, so a screen reader can't count them.
    cell.ariaColIndex = String(this.#place.col + 1);
    cell.parentElement!.ariaRowIndex = String(this.#place.row + 1);
    this.#host.setAttribute('aria-activedescendant', ACTIVE);
  }
}
