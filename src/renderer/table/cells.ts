/**
 * Draws the cells of a row and of the frozen header. Both take every width and every column left out from here, so that a
 * column and its head stand over each other. A cell holds its whole text; the style sheet cuts what is too long.
 */

import type { Rows } from '../../core/app/reading.ts';
import type { OptionSet } from '../../core/view/display-options.ts';
import { splitRow } from '../../table/cells.ts';
import { isNumberIn } from '../../table/column-type.ts';
import { type ColumnSpec, parseBy } from '../../table/grammar.ts';
import { isDigits } from '../../table/numbers.ts';
import { surelyFits } from '../../table/text-width.ts';
import { setChildren } from '../dom/children.ts';
import { element } from '../dom/element.ts';
import type { CellHighlighter } from '../text-view/seams.ts';
import { shouldCollapse, summarize } from './folded.ts';
import { columnKey, columnLabel, type OpenTable, specOf, widthOf } from './open-table.ts';
import { keptValues } from './rows-in-force.ts';

/** Thousands are made while a table scrolls, and a copy costs less than an element that is given its properties. */
const CELL = element('span', { className: 'cell', role: 'gridcell' });

/** Gives a row the cells that are drawn now, with room for the others. `fill` gets each new cell and its column. */
function setCells(
  body: HTMLElement,
  table: OpenTable,
  count: number,
  fill: (cell: HTMLElement, col: number) => void,
): void {
  const there = new Map<string | undefined, HTMLElement>();
  for (const cell of body.children as HTMLCollectionOf<HTMLElement>) there.set(cell.dataset.col, cell);
  const { window } = table.drawn;
  const frozen = Math.min(table.drawn.frozen, count);
  const shown: HTMLElement[] = [];
  let before = 0;
  const show = (col: number) => shown.push(there.get(String(col)) ?? newCell(col));
  const newCell = (col: number) => {
    const cell = CELL.cloneNode() as HTMLElement;
    cell.dataset.col = String(col);
    cell.style.setProperty('--cw', String(widthOf(table, col)));
    if (table.description.decimalMarks[col]) cell.classList.add('cell-amount');
    if (col < frozen) {
      cell.classList.add('cell-frozen');
      if (col === frozen - 1) cell.classList.add('cell-frozen-last');
      cell.style.setProperty('--fsum', String(before));
      cell.style.setProperty('--fcount', String(col));
      before += widthOf(table, col);
    }
    fill(cell, col);
    return cell;
  };
  for (let col = 0; col < frozen; col++) show(col);
  if (window?.padLeftCells) shown.push(spacer(window.padLeft, window.padLeftCells));
  // A row may have more cells than the table has columns.
  const end = window?.padRightCells ? Math.min(count, window.to) : count;
  for (let col = window?.from ?? frozen; col < end; col++) show(col);
  if (window?.padRightCells) shown.push(spacer(window.padRight, window.padRightCells));
  setChildren(body, shown);
}

function spacer(width: number, cells: number): HTMLElement {
  const room = element('span', { className: 'cell-spacer' });
  room.style.setProperty('--cw', String(width));
  room.style.setProperty('--skip', String(cells));
  return room;
}

// Rows

export interface RowLook {
  readonly options: OptionSet;
  readonly highlighter: CellHighlighter | null;
  readonly isDirty: ((column: number) => boolean) | null;
}

/** By the row's body: brings the columns that are drawn now. */
const followers = new WeakMap<Element, () => void>();

export function renderTableRow(body: HTMLElement, text: string, table: OpenTable, look: RowLook): void {
  const cells = splitRow(text, table.description.delim);
  body.role = 'row';
  const follow = () =>
    setCells(body, table, cells.length, (cell, col) => {
      if (look.isDirty?.(col)) cell.classList.add('cell-dirty');
      drawValue(cell, shownText(cells[col]), specOf(table, col), look);
      // Clips cost more than the cells themselves: only what may be too long has one.
      if (!surelyFits(cell.textContent!, widthOf(table, col))) cell.classList.add('cell-long');
      if (look.options.cellLint === 'on') markReference(cell, cells[col]!.trim(), table, col);
    });
  follow();
  followers.set(body, follow);
}

/** Returns say nothing, and the browser takes half a kilobyte to draw each. */
const shownText = (cell = '') => cell.replaceAll('\r', '');

/** Banks pad their texts: a number would stand away from its edge, and a short text seem to be cut off. */
const withoutPadding = (text: string) => text.trimEnd();

/** Other columns are drawn now: a row keeps the cells that it still shows. */
export function followColumns(rows: Element): void {
  for (const body of rows.querySelectorAll('.line-body')) followers.get(body)?.();
}

const NOT_READ = { ok: false } as const;

function drawValue(
  cell: HTMLElement,
  raw: string,
  spec: ColumnSpec | null,
  { options, highlighter }: RowLook,
): void {
  const folds = options.cellStructure !== 'off' && options.cellStructure !== undefined;
  const lints = options.cellLint === 'on';
  const parsed = spec && (folds || lints) ? parseBy(spec, raw) : NOT_READ;
  const isMatch = highlighter?.test(raw) ?? false;
  if (spec && folds && parsed.ok && shouldCollapse(raw, spec, parsed.v)) {
    cell.classList.add('cell-collapsed');
    if (options.cellStructure === 'expand') cell.classList.add('cell-expandable');
    if (isMatch) cell.classList.add('cell-hit-inside');
    cell.dataset.raw = raw;
    cell.textContent = summarize(spec, parsed.v, raw);
    return;
  }
  if (lints && spec && !parsed.ok && raw.trim() !== '' && !isNumberIn(spec, raw))
    cell.classList.add('cell-invalid');
  if (isMatch) highlighter!.render(cell, withoutPadding(raw));
  else cell.textContent = withoutPadding(raw);
}

function markReference(cell: HTMLElement, value: string, table: OpenTable, col: number): void {
  const reference = table.references.get(columnKey(table, col));
  if (!reference || !isDigits(value)) return;
  cell.classList.add('cell-ref');
  if (reference.dangling.includes(value)) cell.classList.add('cell-dangling');
}

// The header

const SPOKEN_ORDER = { asc: 'ascending', desc: 'descending', none: 'none' } as const;

/** The grid of the cells takes these rows for its own. */
export const HEADER_ROWS = 'table-head-rows';

const SORT_MARKS = { asc: '▲', desc: '▼', none: '⇅' } as const;

export function renderTableHeader(
  head: HTMLElement,
  table: OpenTable,
  inForce: Rows | null,
  gutterDigits: string,
): void {
  const { headerRows, nameRowIndex, typeRowIndex, names } = table.description;
  const classes: Readonly<Record<number, string>> = {
    [nameRowIndex]: 'col-name',
    ...(typeRowIndex !== null && { [typeRowIndex]: 'type-txt' }),
  };
  const rows = headerRows.flatMap((cells, row) => {
    if (cells.length === 0) return [];
    const body = element('span', { className: 'line-body', role: 'row' });
    setCells(body, table, Math.max(cells.length, names.length), (cell, col) => {
      const text = withoutPadding(shownText(cells[col]));
      cell.role = 'columnheader';
      cell.classList.add('cell-long');
      const className = classes[row];
      cell.append(className ? element('span', { className, textContent: text }) : text);
      if (row === nameRowIndex) addControls(cell, inForce, col, columnLabel(table, col));
    });
    const line = element(
      'div',
      { className: 'line thead-line' },
      element('span', { className: 'line-no' }),
      body,
    );
    line.dataset.headerRow = String(row);
    line.classList.toggle('cell-name-row', row === nameRowIndex);
    line.classList.toggle('cell-type-row', row === typeRowIndex);
    return line;
  });
  head.style.setProperty('--gutter-digits', gutterDigits);
  head.replaceChildren(
    element('div', { id: HEADER_ROWS, className: 'thead-inner', role: 'rowgroup' }, ...rows),
  );
}

function addControls(cell: HTMLElement, inForce: Rows | null, col: number, label: string): void {
  const sort = inForce?.sort;
  const dir = sort?.col === col ? sort.dir : 'none';
  const isFiltered = keptValues(inForce, col) !== null;
  const controls = [
    element('span', {
      className: 'col-sort',
      ariaLabel: `按「${label}」排序`,
      textContent: SORT_MARKS[dir],
      title: dir === 'none' ? '按此列排序' : '再点一次换方向 / 回到原序',
    }),
    element('span', {
      className: 'col-filter',
      ariaLabel: `筛选「${label}」`,
      textContent: isFiltered ? '▣' : '▢',
      title: isFiltered ? '已筛选，点击修改' : '按此列筛选',
    }),
    element('span', { className: 'col-grip', title: '拖动调整列宽 · 双击自适应' }),
  ];
  // Real buttons would have to be freed of the window's look, and cost more with every column that scrolls in.
  const name = cell.querySelector<HTMLElement>('.col-name, .type-txt')!;
  name.ariaLabel = label;
  for (const button of [name, controls[0]!, controls[1]!])
    Object.assign(button, { role: 'button', tabIndex: -1 });
  // All that is within it would be read with every cell below.
  cell.ariaLabel = label;
  cell.ariaSort = SPOKEN_ORDER[dir];
  for (const control of controls) control.dataset.col = String(col);
  controls[0]!.dataset.dir = dir;
  controls[1]!.dataset.on = isFiltered ? '1' : '0';
  cell.classList.add('col-head');
  cell.classList.toggle('col-sorted', dir !== 'none');
  cell.classList.toggle('col-filtered', isFiltered);
  cell.append(...controls);
}
