/**
 * A row of the comparison as an element: numbers, a sign, the text. The sign and the words say what the colours say, so
 * nobody has to tell red from green, and a screen reader hears each change once, as a sentence.
 */

import type { DiffJsonFold, DiffRow, DiffSide } from '../../bridge/families/diff.ts';
import { textUnits } from '../../core/diff/long-lines.ts';
import type { AlignStatus } from '../../core/diff/rows.ts';
import { describeChangedCells } from '../../table/diff/layout.ts';
import { element } from '../dom/element.ts';
import { appendCells, cellsOf, type DrawnColumns } from './cells.ts';
import { addFoldButton, foldSlot } from './json-nodes.ts';
import type { DiffLayout } from './layout.ts';
import type { ReadRow } from './row-cache.ts';
import { appendBothSides, appendLine, appendOwnSide, type FindMarks } from './words.ts';

/** What rows are drawn by; the same for all rows of one paint. */
export interface Drawing {
  readonly layout: DiffLayout;
  readonly marks: FindMarks;
  /** Characters that each side may have where old and new stand beside each other, unless the reader was led there. */
  readonly sideCharacters: number;
  /** The row to which the reader was led; −1 for none. */
  readonly soughtRow: number;
  /** Columns of text in a pane of the split layout; the whole of a longer line is its tooltip. */
  readonly paneCharacters: number;
  /** What is folded of a JSON comparison, by the node; null for any other. */
  readonly nodes: ReadonlyMap<string, DiffJsonFold> | null;
  readonly canFoldNodes: boolean;
  /** Null for anything but tables. */
  readonly columns: DrawnColumns | null;
}

/** UTF-16 units of a line that a screen reader reads at most. */
const MOST_HEARD = 200;

const SIGNS: Readonly<Record<AlignStatus, string>> = {
  equal: '\u00a0',
  added: '+',
  removed: '-',
  changed: '~',
};
const SPOKEN: Readonly<Record<AlignStatus, string>> = {
  equal: '',
  added: '新增行',
  removed: '删除行',
  changed: '修改行',
};

/** `view`: its place in the list. */
export function drawRow(read: ReadRow, aligned: number, view: number, drawing: Drawing): HTMLElement {
  const { row } = read;
  const line = element('div', { className: 'diff-line' });
  line.dataset.diffStatus = row.status;
  line.dataset.lineNo = String(view);
  const kind = row.aKind ?? row.bKind;
  if (kind) line.dataset.diffKind = kind;
  if (row.status !== 'equal') {
    line.append(element('span', { className: 'diff-sr' }, sentenceOf(read, drawing)));
  }
  if (drawing.nodes) line.append(foldSlot());
  const partsOf = drawing.layout === 'split' ? panesOf : columnOf;
  line.append(...partsOf(read, aligned, drawing));
  const { jsonNode } = row;
  if (drawing.nodes && drawing.canFoldNodes && jsonNode) {
    addFoldButton(line, jsonNode, drawing.nodes.get(jsonNode.key));
  }
  return line;
}

function columnOf(read: ReadRow, aligned: number, drawing: Drawing): HTMLElement[] {
  const { marks, soughtRow, columns } = drawing;
  const sideCharacters = aligned === soughtRow ? Number.POSITIVE_INFINITY : drawing.sideCharacters;
  const { row, a, b } = read;
  const body = element('span', { className: 'diff-line-body' });
  const hits = { a: marks.of(aligned, 'a'), b: marks.of(aligned, 'b') };
  if (columns) {
    appendCells(body, read, row.status === 'removed' ? 'a' : 'b', aligned, columns, drawing);
  } else if (row.status === 'changed')
    appendBothSides(body, read, hits, marks.current, sideCharacters, drawing.nodes !== null);
  else if (b) appendLine(body, b, hits.b, marks.current);
  else if (a) appendLine(body, a, hits.a, marks.current);
  return [numberOf(row, 'a'), numberOf(row, 'b'), signOf(row.status), body];
}

function panesOf(read: ReadRow, aligned: number, drawing: Drawing): HTMLElement[] {
  return [paneOf(read, 'a', aligned, drawing), signOf(read.row.status), paneOf(read, 'b', aligned, drawing)];
}

function paneOf(read: ReadRow, side: DiffSide, aligned: number, drawing: Drawing): HTMLElement {
  const { marks, paneCharacters, columns } = drawing;
  const { row } = read;
  const body = element('span', { className: 'diff-line-body' });
  const pane = element('span', { className: `diff-side diff-side-${side}` }, numberOf(row, side), body);
  const line = read[side];
  if (!line) {
    pane.classList.add('diff-side-empty');
    return pane;
  }
  if (columns) {
    appendCells(body, read, side, aligned, columns, drawing);
    return pane;
  }
  // A line that both sides have is counted on the new one. The old one shows the hits, and none of them as the current one.
  const isMirror = row.status === 'equal' && side === 'a' && marks.ofBothSides;
  const hits = isMirror && line.text !== read.b?.text ? [] : marks.of(aligned, isMirror ? 'b' : side);
  const current = isMirror ? -1 : marks.current;
  if (row.status === 'changed') appendOwnSide(body, read, side, hits, current, drawing.nodes !== null);
  else appendLine(body, line, hits, current);
  if (textUnits(line.text, paneCharacters) > paneCharacters) body.title = line.text;
  return pane;
}

function numberOf(row: DiffRow, side: DiffSide): HTMLElement {
  const number = (side === 'a' ? row.aLine : row.bLine) ?? '';
  return element(
    'span',
    {
      className: `diff-line-no diff-line-no-${side}`,
      title: side === 'a' ? '旧文件行号' : '新文件行号',
      ariaHidden: 'true',
    },
    String(number),
  );
}

export function signOf(status: AlignStatus): HTMLElement {
  return element('span', { className: 'diff-sign', ariaHidden: 'true' }, SIGNS[status]);
}

/** For screen readers, which get neither the numbers nor the sign. */
function sentenceOf(read: ReadRow, { columns }: Drawing): string {
  const { status, aLine, bLine } = read.row;
  const lines = [aLine === null ? '' : `旧第 ${aLine} 行`, bLine === null ? '' : `新第 ${bLine} 行`];
  const row = [SPOKEN[status], ...lines].filter(Boolean).join('，');
  const cells = columns ? describeChangedCells(cellsOf(read, columns)) : '';
  return cells ? `${row}；${cells}` : row;
}

/** All of a row for who was led there: old and new texts one after the other. */
export function spokenRow(read: ReadRow, drawing: Drawing): string {
  const texts = [read.a?.text, read.b?.text].map((text) => text?.slice(0, MOST_HEARD));
  const { status } = read.row;
  const text = status === 'changed' ? texts.join('，改为 ') : (texts[1] ?? texts[0]);
  return drawing.columns ? sentenceOf(read, drawing) : `${sentenceOf(read, drawing)}：${text}`;
}

/** Equal rows that were folded; pressed, they come back. */
export function drawRuler(start: number, count: number): HTMLElement {
  const text = element('span', { className: 'diff-line-body', ariaHidden: 'true' }, `⋯ ${count} 行相同 ⋯`);
  const ruler = element(
    'div',
    {
      className: 'diff-line diff-fold',
      role: 'button',
      tabIndex: 0,
      ariaLabel: `${count} 行内容相同，已折叠，点击展开`,
      title: `点击展开这 ${count} 行`,
    },
    text,
  );
  Object.assign(ruler.dataset, { diffStatus: 'fold', foldStart: String(start), foldCount: String(count) });
  return ruler;
}
