/** From the elements of a table to the places of its cells, and back. */

import type { CellPlace } from '../../table/selection.ts';

/** Null beside the cells. */
export function placeOfCell(target: EventTarget | null): CellPlace | null {
  const cell = target instanceof Element ? target.closest<HTMLElement>('#text-view .cell') : null;
  const row = cell?.closest<HTMLElement>('.line')?.dataset.lineNo;
  return cell && row !== undefined ? { row: Number(row), col: Number(cell.dataset.col) } : null;
}

/** Both are null while it is not in the page. */
export const rowAt = (host: HTMLElement, { row }: Pick<CellPlace, 'row'>): HTMLElement | null =>
  host.querySelector(`.line[data-line-no="${row}"]`);

export const cellAt = (host: HTMLElement, place: CellPlace): HTMLElement | null =>
  rowAt(host, place)?.querySelector<HTMLElement>(`.cell[data-col="${place.col}"]`) ?? null;
