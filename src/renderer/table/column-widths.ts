/** The right edge of a column's head: dragged it sets the column's width, a double click fits it to what shows. */

import type { CurrentTable, TablePage } from './current-table.ts';
import { setColumnWidth, widthOf } from './open-table.ts';

/**
 * Both listeners sit on the head and find the grip from each event's target, so no single grip has
 * to be wired. The table is read from `current.shown` at the moment of the event.
 */
export function wireColumnWidths({ text, showStatus }: TablePage, current: CurrentTable): void {
  const { textView } = text;
  const { layer } = current;
  const { head } = layer;
  const gripOf = ({ target }: Event) =>
    target instanceof Element ? target.closest<HTMLElement>('.col-grip') : null;

  head.addEventListener('pointerdown', (press) => {
    const grip = gripOf(press);
    const table = current.shown;
    // Pointer travel comes in pixels and widths count in characters, so without this measure no
    // drag can start.
    const character = textView.chPixels();
    if (!grip || !table || character === null || press.button !== 0) return;
    press.preventDefault();
    press.stopPropagation();
    const col = Number(grip.dataset.col);
    const startWidth = widthOf(table, col);
    // One signal carries both window listeners, so `end` removes them together, whichever of them
    // calls it.
    const dragging = new AbortController();
    const { signal } = dragging;
    const end = () => {
      dragging.abort();
      document.body.classList.remove('col-resizing');
    };
    document.body.classList.add('col-resizing');
    addEventListener('pointerup', end, { signal });
    // Each move counts from the press, not from the move before, so rounding can't add up. With a
    // start width of 12 and 8 pixels to a character, 40 pixels to the right give 12 + 40 / 8 = 17.
    addEventListener(
      'pointermove',
      (move) => {
        // The button may have been let go outside the window.
        if ((move.buttons & 1) === 0 || current.shown !== table) end();
        else if (setColumnWidth(table, col, startWidth + (move.clientX - press.clientX) / character)) {
          layer.refresh();
        }
      },
      { signal },
    );
  });

  head.addEventListener('dblclick', (event) => {
    const grip = gripOf(event);
    const table = current.shown;
    if (!grip || !table) return;
    event.preventDefault();
    event.stopPropagation();
    const col = Number(grip.dataset.col);
    const cells = textView.host.querySelectorAll<HTMLElement>(`.cell[data-col="${col}"]`);
    // The leading 0 matters when no cell of the column is in the document: `Math.max()` of nothing
    // would be -Infinity. Without content to measure, the width stays as it is.
    const width = textView.cwFromPixels(Math.max(0, ...[...cells].map(widthOfContent)));
    if (width === null || width <= 0 || !setColumnWidth(table, col, Math.ceil(width))) return;
    layer.refresh();
    showStatus(`第 ${col + 1} 列已按内容自适应`);
  });
}

/** What the cell would need, not what it has. */
function widthOfContent(cell: HTMLElement): number {
  const text = document.createRange();
  text.selectNodeContents(cell);
  // The range measures the content alone; `offsetWidth - clientWidth` adds the borders. Content of
  // 50 pixels with 1 of border and 8 of padding needs 59.
  return text.getBoundingClientRect().width + cell.offsetWidth - cell.clientWidth + paddingOf(cell);
}

function paddingOf(cell: HTMLElement): number {
  const { paddingLeft, paddingRight } = getComputedStyle(cell);
  return Number.parseFloat(paddingLeft) + Number.parseFloat(paddingRight);
}
