/**
 * A row of compared tables, drawn in cells of fixed widths. Between them stand the file's own separators, so a row still
 * reads, and copies, as a line of its file. A changed cell shows its old and its new value as far as its width allows.
 */

import type { DiffSearchHit, DiffSide } from '../../bridge/families/diff.ts';
import { type HitRange, sliceHitRanges } from '../../core/diff/find.ts';
import { hitsInCells } from '../../table/diff/cell-hits.ts';
import { cellsOfLine } from '../../table/diff/cells.ts';
import { type CellLayoutEntry, type DiffCell, fitChangedCell, rowCells } from '../../table/diff/layout.ts';
import { element } from '../dom/element.ts';
import type { ColumnWindow, TableColumns } from './column-boxes.ts';
import type { DiffLayout } from './layout.ts';
import type { ReadRow } from './row-cache.ts';
import { appendMarked, type FindMarks } from './words.ts';

export interface DrawnColumns extends TableColumns {
  readonly window: ColumnWindow;
}

const known = new WeakMap<ReadRow, readonly DiffCell[]>();

/** One for each column. The main process has cut only changed rows. */
export function cellsOf(read: ReadRow, { layout, delims }: TableColumns): readonly DiffCell[] {
  const { aText, bText, aCells, bCells, changedCols } = read.row;
  const cells =
    known.get(read) ??
    rowCells(layout, {
      aCells: aCells ?? (aText === null ? null : cellsOfLine(aText, delims.a)),
      bCells: bCells ?? (bText === null ? null : cellsOfLine(bText, delims.b)),
      changedCols,
    });
  known.set(read, cells);
  return cells;
}

const onSide = (side: DiffSide, { aCol, bCol }: CellLayoutEntry) => (side === 'a' ? aCol : bCol);

/** The place of the column that has to be drawn for a hit to be seen; null for none. */
export function columnOfHit(
  { side, col, start, len }: DiffSearchHit,
  read: ReadRow,
  { layout, delims }: TableColumns,
): number | null {
  const placeOf = (inFile: number) => layout.findIndex((each) => onSide(side, each) === inFile);
  if (col !== null) return orNone(placeOf(col));
  const line = (side === 'a' ? read.row.aText : read.row.bText) ?? '';
  const { inCells, behind } = hitsInCells(line, delims[side], [{ start, len, index: 0 }]);
  const inCell = inCells.findIndex((ranges) => ranges.length > 0);
  if (inCell >= 0) return orNone(placeOf(inCell));
  // A separator is drawn before the column that follows it.
  const before = placeOf(behind.findIndex((ranges) => ranges.length > 0));
  return before < 0 ? null : Math.min(before + 1, layout.length - 1);
}

/** The places of the columns in which a row has changed; one that came or went as a whole is read from the first on. */
export function changedColumnsOf({ row }: ReadRow, { layout }: TableColumns): readonly number[] {
  if (row.status !== 'changed') return [0];
  const isChanged = ({ matchIndex, status }: CellLayoutEntry) =>
    row.changedCols.length > 0 ? row.changedCols.includes(matchIndex) : status !== 'common';
  return [...layout.keys()].filter((at) => isChanged(layout[at]!));
}

const orNone = (place: number) => (place < 0 ? null : place);

/** The hits in one text of a row, and which of them may be the current one. */
type Hits = readonly [hits: readonly HitRange[], current: number];
const NO_HITS: Hits = [[], -1];

/** The hits of a row as one side shows them, by the place of the column. */
interface RowHits {
  of(value: DiffSide, at: number): Hits;
  behind(at: number): Hits;
}

/** Changed rows are searched cell by cell, all others as a line. */
function hitsOfRow(
  read: ReadRow,
  side: DiffSide,
  aligned: number,
  columns: TableColumns,
  marks: FindMarks,
): RowHits {
  const { layout, delims } = columns;
  const { status, aText, bText } = read.row;
  const { current, ofBothSides } = marks;
  const cells = cellsOf(read, columns);
  if (status === 'changed') {
    return {
      of(value, at) {
        const { a, b, changed } = cells[at]!;
        const { aCol, bCol } = layout[at]!;
        if (value === 'b') return [marks.of(aligned, 'b', bCol), current];
        // A value that both sides have is counted on the new one.
        if (changed || !ofBothSides) return [marks.of(aligned, 'a', aCol), current];
        return a === b ? [marks.of(aligned, 'b', bCol), -1] : NO_HITS;
      },
      behind: () => NO_HITS,
    };
  }
  const counted = status === 'equal' && ofBothSides ? 'b' : side;
  const ofLine = marks.of(aligned, counted);
  if (ofLine.length === 0) return { of: () => NO_HITS, behind: () => NO_HITS };
  const { inCells, behind } = hitsInCells((counted === 'a' ? aText : bText) ?? '', delims[counted], ofLine);
  const shown = counted === side ? current : -1;
  return {
    of(_value, at) {
      const { a, b } = cells[at]!;
      return counted === side || a === b ? [inCells[onSide(counted, layout[at]!)] ?? [], shown] : NO_HITS;
    },
    behind: (at) => [behind[onSide(counted, layout[at]!)] ?? [], shown],
  };
}

/** The cells of one side. */
export function appendCells(
  body: HTMLElement,
  read: ReadRow,
  side: DiffSide,
  aligned: number,
  columns: DrawnColumns,
  { marks, layout }: { readonly marks: FindMarks; readonly layout: DiffLayout },
): void {
  const { widths, delims, window } = columns;
  const { from, to, padLeft, padRight } = window;
  const cells = cellsOf(read, columns);
  const hits = hitsOfRow(read, side, aligned, columns, marks);

  body.classList.add('diff-cells');
  if (padLeft > 0) body.append(roomOf(padLeft));
  for (let at = from; at < to; at++) {
    if (at > from) body.append(separatorOf(delims[side], hits.behind(at - 1)));
    const cell = cells[at]!;
    const width = widths[at]!;
    const box = cellBox(at, width);
    if (cell[side] === null) fillAbsent(box, cell.name, side);
    else if (!cell.changed) fillSame(box, cell, side, width, hits.of(side, at));
    else {
      box.dataset.cellDiff = 'changed';
      box.title = `${cell.name}：旧 ${cell.a ?? ''} → 新 ${cell.b ?? ''}`;
      if (layout === 'split') fillOwn(box, cell[side] ?? '', width, hits.of(side, at));
      else fillBoth(box, cell, width, hits.of('a', at), hits.of('b', at));
    }
    body.append(box);
  }
  if (padRight > 0) body.append(separatorOf(delims[side]), roomOf(padRight));
}

// Also for the names of the columns

export function cellBox(at: number, width: number): HTMLElement {
  const box = element('span', { className: 'diff-cell' });
  box.dataset.col = String(at);
  if (width > 0) box.style.width = `${width}ch`;
  return box;
}

export function separatorOf(text: string, [hits, current] = NO_HITS): HTMLElement {
  const separator = element('span', { className: 'diff-cell-sep', ariaHidden: 'true' });
  appendMarked(separator, text, hits, current);
  return separator;
}

export function fillAbsent(box: HTMLElement, name: string, side: DiffSide): void {
  box.classList.add('diff-cell-absent');
  box.title = `「${name}」只在${side === 'a' ? '新' : '旧'}文件里有`;
  box.append(inner('·'));
}

export function inner(...content: readonly (string | Node)[]): HTMLElement {
  return element('span', { className: 'diff-cell-inner' }, ...content);
}

// The values

const CUT_NOTE = '（取值过长，格内已截断）';

/** What is drawn of a value may end with "…", in which no hit lies. */
function appendValue(parent: HTMLElement, text: string, isCut: boolean, [hits, current]: Hits): void {
  const length = isCut ? text.length - 1 : text.length;
  appendMarked(parent, text, sliceHitRanges(hits, 0, length), current);
}

/** The cell with the hit at which the reader is shows all of its text. */
const isSought = ([hits, current]: Hits) => hits.some(({ index }) => index === current);

/** Emoji take more room than is counted for them; in some fonts "…" does, too. */
const EMOJI = /[\ud800-\udfff]/;

/** Answers whether the value was cut. */
function fillFitting(box: HTMLElement, value: string, width: number, hits: Hits): boolean {
  const isWhole = width <= 0 || isSought(hits);
  const { newText, newCut } = isWhole
    ? { newText: value, newCut: false }
    : fitChangedCell({ b: value, width });
  const content = inner();
  appendValue(content, newText, newCut, hits);
  box.append(content);
  if (isWhole) box.classList.add('diff-cell-whole');
  else if (newCut || EMOJI.test(newText)) box.classList.add('diff-cell-tight');
  return newCut;
}

function fillSame(box: HTMLElement, cell: DiffCell, side: DiffSide, width: number, hits: Hits): void {
  const value = cell[side] ?? '';
  if (fillFitting(box, value, width, hits)) box.title = `${cell.name}：${value}`;
}

function fillOwn(box: HTMLElement, value: string, width: number, hits: Hits): void {
  if (fillFitting(box, value, width, hits)) box.title += CUT_NOTE;
}

function fillBoth(box: HTMLElement, cell: DiffCell, width: number, hitsA: Hits, hitsB: Hits): void {
  const { name, a, b } = cell;
  const room = isSought(hitsA) || isSought(hitsB) ? 0 : width;
  const { withName, oldText, oldMax, newText, newCut } = fitChangedCell({ name, a, b, width: room });
  if (oldText === '') {
    fillOwn(box, b ?? '', width, hitsB);
    return;
  }
  box.classList.add(room > 0 ? 'diff-cell-tight' : 'diff-cell-whole');
  const old = element('span', { className: 'diff-cell-old' });
  if (oldMax > 0) old.style.maxWidth = `${oldMax}ch`;
  appendValue(old, oldText, oldText !== a, hitsA);
  const now = element('span', { className: 'diff-cell-new' });
  appendValue(now, newText, newCut, hitsB);
  const arrow = element('span', { className: 'diff-cell-arrow', title: '这一格由左边改为右边' }, '→');
  if (withName) box.append(element('span', { className: 'diff-cell-name' }, `〔${name}〕`));
  box.append(old, arrow, now);
}

/** Stands for the columns that aren't drawn. */
function roomOf(width: number): HTMLElement {
  const room = element('span', { className: 'diff-cell-pad', ariaHidden: 'true' });
  room.style.width = `${width.toFixed(2)}ch`;
  return room;
}
