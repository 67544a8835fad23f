/**
 * Builds one row of the text view, from state that lives elsewhere: for every paint anew, except in tables. A row has the
 * same structure whatever the options: what they change in the look, the style sheet reads from the host's attributes. The
 * body's text equals the line's, character for character; in a row that shows only part of a long line, `data-from`
 * tells the offset at which it begins.
 */

import { isEnglish, isRagged } from '../../core/paper/passage.ts';
import { withoutReturns } from '../../core/text/line-ends.ts';
import { levelOf } from '../../core/text/log-levels.ts';
import { narrowApostrophes } from '../dom/apostrophes.ts';
import { drawRuns, isWhole } from './long-lines.ts';
import { appendMarked } from './marks.ts';
import type { FileLine, ScreenRow } from './numberings.ts';
import type { CellHighlighter, LineRun, TablePart, TextSurface } from './seams.ts';
import type { RowDraft } from './shown-rows.ts';

export function renderLine(view: TextSurface, lineText: string, row: ScreenRow): HTMLElement {
  const { parts, look, highlight, rows } = view;
  const { formatted } = rows;
  const text = withoutReturns(lineText);
  const fileLine = rows.lineOf(row);
  const shown = formatted ? formatted.numberOf(row) + 1 : fileLine === null ? '' : fileLine + 1;

  const element = document.createElement('div');
  element.className = 'line';
  element.dataset.line = String(shown);
  element.dataset.lineNo = String(row);
  if (!/\S/.test(text)) element.classList.add('blank');
  if (/^\s/.test(text)) element.classList.add('pre-indented');
  if (/^[ \t]+\S/.test(text)) element.classList.add('blanks-first');
  if (look.options.jsonLint === 'on' && fileLine !== null) {
    const lint = parts.json?.lintClassOf(fileLine);
    if (lint) element.classList.add(lint);
  }

  const number = document.createElement('span');
  number.className = 'line-no';
  number.textContent = String(shown);
  const body = document.createElement('span');
  body.className = 'line-body';
  if (look.options.accent === 'on') {
    const level = levelOf(text);
    if (level) body.classList.add(`lv-${level}`);
  }

  const table = shownTable(view);
  if (table) {
    drawTableRow(view, table, body, text, fileLine);
  } else if (formatted) {
    if (highlight.current?.row === row) element.classList.add('found');
    const gutter = formatted.draw({ element, body, text, row, append: markerOf(view, text, row, fileLine) });
    element.append(number, gutter, body);
    return element;
  } else {
    drawLine(view, body, text, row, fileLine);
  }
  element.append(number, body);
  return element;
}

/** The text, its marks and its fog; of a very long line, the part around the viewport. */
function drawLine(
  view: TextSurface,
  body: HTMLElement,
  text: string,
  row: ScreenRow,
  fileLine: FileLine | null,
): void {
  const { parts, look } = view;
  const { options } = look;
  const fog = options.fog === 'on' && fileLine !== null ? parts.fog : null;
  const drawPlain = markerOf(view, text, row, fileLine);
  const draw = (parent: HTMLElement, run: LineRun) => {
    const shown = text.slice(run.from, run.to);
    if (options.measure === 'comfortable' && isRagged(shown)) parent.classList.add('ragged');
    if (isWhole(run) && isEnglish(text)) parent.lang = 'en';
    if (fog) {
      fog.draw(parent, run, fileLine as FileLine, drawPlain);
      return;
    }
    drawPlain(parent, shown, run.from);
    if (isWhole(run)) narrowApostrophes(parent);
  };
  drawRuns(view, body, text, row, draw);
}

/** Appends a piece of a row's text with its marks. The current hit is marked also behind all that are marked. */
function markerOf(
  { highlight: { matcher, current: hit } }: TextSurface,
  text: string,
  row: ScreenRow,
  fileLine: FileLine | null,
): RowDraft['append'] {
  const isHere = hit !== null && fileLine === hit.line && (hit.row ?? row) === row;
  const known = matcher?.matchesOf(text) ?? [];
  const isBehind = isHere && hit.match !== undefined && hit.ordinal >= known.length;
  const matches = isBehind ? [...known, hit.match] : known;
  const current = isBehind ? known.length : isHere ? hit.ordinal : -1;
  return (parent, piece, from) => appendMarked(parent, piece, from, matches, current);
}

/** Null while the lines show as they stand. */
export function shownTable({ parts, look, rows }: TextSurface): TablePart | null {
  return look.options.schema === 'on' && !rows.formatted ? parts.table : null;
}

/** Sorted or filtered, a row is a header line by its place in the file, not by its place on the screen. */
function drawTableRow(
  view: TextSurface,
  table: TablePart,
  body: HTMLElement,
  text: string,
  fileLine: FileLine | null,
): void {
  if (fileLine !== null && fileLine < table.headerDepth) {
    body.classList.add('cell-header-row');
    if (fileLine === table.typeRowIndex) body.classList.add('cell-type-row');
    table.drawHeaderCells(body, text);
    return;
  }
  const edited = fileLine === null ? undefined : view.unsaved.dirty.get(fileLine);
  const isDirty = edited ? (column: number) => edited.has(column) : null;
  table.drawCells(body, text, cellHighlighter(view), isDirty);
}

/** Null without a search, so that cells are plain text: this runs for thousands of cells a paint. */
function cellHighlighter({ highlight }: TextSurface): CellHighlighter | null {
  const { matcher } = highlight;
  if (!matcher) return null;
  return {
    test: (text) => matcher.matchesOf(text).length > 0,
    render: (cell, text) => appendMarked(cell, text, 0, matcher.matchesOf(text), -1),
  };
}
