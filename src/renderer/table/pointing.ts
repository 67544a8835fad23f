/** What the pointer does over the cells: it selects them, marks its column, and turns the wheel sideways with Shift. */

import { extendTo, selectCell } from '../../table/selection.ts';
import { element } from '../dom/element.ts';
import { placeOfCell } from './cell-place.ts';
import type { CurrentTable, TablePage } from './current-table.ts';
import { columnCount, type OpenTable } from './open-table.ts';
import type { Selecting } from './selecting.ts';

/** How often a table moves on under a pointer that is held beyond its edge: as far as the pointer is away. */
const DRAG_STEP_MS = 50;

/** The point of the cells' area that is nearest to one of the window. */
function nearestCellPoint(host: HTMLElement, { x, y }: { readonly x: number; readonly y: number }) {
  const { left, top } = host.getBoundingClientRect();
  const gutter = host.querySelector<HTMLElement>('.line-no')?.offsetWidth ?? 0;
  return {
    x: Math.max(left + gutter + 1, Math.min(left + host.clientWidth - 1, x)),
    y: Math.max(top + 1, Math.min(top + host.clientHeight - 1, y)),
  };
}

export function wirePointing(page: TablePage, current: CurrentTable, selecting: Selecting): void {
  const { textView } = page.text;
  const { host } = textView;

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
    const { shiftKey } = press;
    selecting.select(extendTo(shiftKey ? selecting.selection : null, place.row, place.col), {
      fill: shiftKey,
    });
    drag(table);
  });

  /** Until the button is let go, wherever that is. Beyond an edge of the table, its rows and columns come along. */
  function drag(table: OpenTable): void {
    const dragging = new AbortController();
    const { signal } = dragging;
    let hasMoved = false;
    let pointer = { x: 0, y: 0 };

    function extend({ x, y }: typeof pointer): void {
      const { selection } = selecting;
      const place = placeOfCell(document.elementFromPoint(x, y));
      if (!selection || !place) return;
      const { focus } = selection;
      if (place.row === focus.row && place.col === focus.col) return;
      hasMoved = true;
      selecting.select(extendTo(selection, place.row, place.col));
    }
    function bringAlong(): void {
      const nearest = nearestCellPoint(host, pointer);
      const [right, down] = [pointer.x - nearest.x, pointer.y - nearest.y];
      if (!hasMoved || (right === 0 && down === 0)) return;
      if (down !== 0) textView.scrollBy(down);
      host.scrollLeft += right;
      extend(nearest);
    }
    const steps = setInterval(bringAlong, DRAG_STEP_MS);
    signal.addEventListener('abort', () => clearInterval(steps));

    document.addEventListener(
      'pointerup',
      () => {
        dragging.abort();
        if (hasMoved && current.shown === table) selecting.select(selecting.selection, { fill: true });
      },
      { signal },
    );
    document.addEventListener(
      'pointermove',
      (move) => {
        if ((move.buttons & 1) === 0 || current.shown !== table) dragging.abort();
        else {
          pointer = { x: move.clientX, y: move.clientY };
          extend(pointer);
        }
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
