/** The names of the columns over the rows of compared tables, in the same boxes; what came and what went has a sign. */

import type { DiffSide } from '../../bridge/families/diff.ts';
import type { CellLayoutEntry } from '../../table/diff/layout.ts';
import { element } from '../dom/element.ts';
import { cellBox, fillAbsent, inner, separatorOf } from './cells.ts';
import type { TableColumns } from './column-boxes.ts';
import type { DiffLayout } from './layout.ts';
import { signOf } from './row.ts';

/** Null hides it: only tables have columns. */
export function showTableHead(head: HTMLElement, columns: TableColumns | null, layout: DiffLayout): void {
  // The line is built anew on each call; with null it is emptied as well as hidden.
  head.classList.toggle('on', columns !== null);
  head.replaceChildren(...(columns ? [lineOf(columns, layout)] : []));
}

function lineOf(columns: TableColumns, layout: DiffLayout): HTMLElement {
  // An empty box in the place of the line numbers, so that the names start where the cells do.
  const room = (side: DiffSide) =>
    element('span', { className: side === 'a' ? 'diff-head-no' : 'diff-head-no diff-head-no-b' });
  const pane = (side: DiffSide) =>
    element('span', { className: 'diff-side' }, room(side), namesOf(columns, side));
  // Split, each pane has its own number box and the full list of columns; in one, both number
  // boxes stand before a single list.
  const parts =
    layout === 'split'
      ? [pane('a'), signOf('equal'), pane('b')]
      : [room('a'), room('b'), signOf('equal'), namesOf(columns, null)];
  return element('div', { className: 'diff-head-line' }, ...parts);
}

/** `side`: null for both in one. */
function namesOf({ layout, widths }: TableColumns, side: DiffSide | null): HTMLElement {
  const body = element('span', { className: 'diff-head-body' });
  for (const [at, column] of layout.entries()) {
    // Before each column but the first: three columns have two separators.
    if (at > 0) body.append(separatorOf(''));
    const box = cellBox(at, widths[at]!);
    box.classList.add('diff-head-cell', 'diff-cell-tight');
    fillName(box, column, side);
    body.append(box);
  }
  return body;
}

const SIGNS = { added: ['+', '新增列'], removed: ['−', '删除列'] } as const;

function fillName(box: HTMLElement, column: CellLayoutEntry, side: DiffSide | null): void {
  const { status } = column;
  const name = column.name || '（未命名列）';
  // An index below 0 means that this side's table lacks the column. An added one is thus marked
  // absent in pane a and gets its plus sign in pane b. In the unified layout side is null and no
  // name is absent.
  if (side && (side === 'a' ? column.aCol : column.bCol) < 0) {
    fillAbsent(box, name, side);
  } else if (status === 'common') {
    box.title = `列：${name}`;
    box.append(inner(name));
  } else {
    // SIGNS has no entry for common columns, which the branch above must take first.
    const [sign, label] = SIGNS[status];
    box.dataset.colStatus = status;
    box.title = `${label}：${name}`;
    box.append(inner(element('span', { className: 'diff-head-mark' }, sign), name));
  }
}
