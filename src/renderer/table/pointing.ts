/** What the pointer does over the cells: it selects them, marks its column, and turns the wheel sideways with Shift. */

import { extendTo, selectCell } from '../../table/selection.ts';
import { element } from '../dom/element.ts';
import { placeOfCell } from './cell-place.ts';
import type { CurrentTable, TablePage } from './current-table.ts';
import { columnCount, type OpenTable } from './open-table.ts';
import type { Selecting } from './selecting.ts';

export function wirePointing(page: TablePage, current: CurrentTable, selecting: Selecting): void {
  const { host } = page.text.textView;

  host.addEventListener('pointerdown', (press) => {
    const table = current.shown;
    if (!table || press.button !== 0) return;
    const number = press.target instanceof Element && press.target.closest<HTMLElement>('.line-no');
    if (number) {
      press.preventDefault();
      const row = Number(number.closest<HTMLElement>('.line')!.dataset.lineNo);
      selecting.select(extendTo(selectCell(row, 0), row, columnCount(table) - 1), { fill: true });
      return;
    }
    const place = placeOfCell(press.target);
    if (!place) return;
    selecting.select(extendTo(press.shiftKey ? selecting.selection : null, place.row, place.col));
    drag(table);
  });

  /** Until the button is let go, wherever that is. */
  function drag(table: OpenTable): void {
    const dragging = new AbortController();
    const { signal } = dragging;
    let hasMoved = false;
    const end = () => {
      dragging.abort();
      if (hasMoved && current.shown === table) selecting.select(selecting.selection, { fill: true });
    };
    document.addEventListener('pointerup', end, { signal });
    document.addEventListener(
      'pointermove',
      (move) => {
        const { selection } = selecting;
        if ((move.buttons & 1) === 0 || current.shown !== table || !selection) {
          dragging.abort();
          return;
        }
        const place = placeOfCell(document.elementFromPoint(move.clientX, move.clientY));
        const { focus } = selection;
        if (!place || (place.row === focus.row && place.col === focus.col)) return;
        hasMoved = true;
        selecting.select(extendTo(selection, place.row, place.col));
      },
      { signal },
    );
  }

  host.addEventListener(
    'wheel',
    (turn) => {
      if (!current.shown || !turn.shiftKey || turn.deltaY === 0) return;
      turn.preventDefault();
      host.scrollLeft += turn.deltaY;
    },
    { passive: false },
  );

  // The column under the pointer, in the rows and in the header.
  const rule = document.head.appendChild(element('style'));
  const setHotColumn = (target: EventTarget | null) => {
    const cell = current.shown && target instanceof Element ? target.closest<HTMLElement>('.cell') : null;
    const rows = ['#text-view', '#table-head'].map(
      (area) => `${area} .cell[data-col="${cell?.dataset.col}"]`,
    );
    const text = cell ? `${rows.join()} { background-image: linear-gradient(var(--cell-hot) 0 0); }` : '';
    if (rule.textContent !== text) rule.textContent = text;
  };
  for (const area of [host, current.layer.head]) {
    area.addEventListener('pointermove', ({ target }) => setHotColumn(target), { passive: true });
    area.addEventListener('pointerleave', () => setHotColumn(null), { passive: true });
  }
}
