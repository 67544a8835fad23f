/** The rows of a finished comparison as a page gets them: texts, numbers to show, cells, and what can be folded. */

import type { DiffRow, DiffSide } from '../../bridge/families/diff.ts';
import type { AlignedRow } from '../../core/diff/rows.ts';
import { readRuns } from '../../core/diff/runs.ts';
import type { DiffCompare } from '../../table/diff/budget.ts';
import { cellsOfLine, compareRowCells } from '../../table/diff/cells.ts';
import { MAX_LINES_PER_REQUEST } from '../files/session.ts';
import { nodeOpenedBy } from './json-nodes.ts';
import type { ReadTexts } from './texts.ts';
import type { Both, DiffResult } from './work/job.ts';

export interface ShownResult {
  readonly result: DiffResult;
  readonly texts: Both<ReadTexts>;
  readonly compare: DiffCompare;
}

/** Characters of one side in a reply, shared by its rows. */
const SIDE_CHARS = 1_000_000;
/** What each row may have in any case: those of tables are cut into cells, and so are needed whole. */
const ROW_CHARS = 4_000;
const TABLE_ROW_CHARS = 100_000;

function rowsToRead(count: number): number {
  return Math.max(0, Math.min(MAX_LINES_PER_REQUEST, Math.trunc(count) || 0));
}

export async function readDiffRows(shown: ShownResult, start: number, count: number): Promise<DiffRow[]> {
  const rows = readRuns(shown.result.runs, start, rowsToRead(count));
  const least = shown.result.mode === 'table' ? TABLE_ROW_CHARS : ROW_CHARS;
  return fillRows(shown, rows, Math.max(least, Math.floor(SIDE_CHARS / Math.max(1, rows.length))));
}

/** `most`: characters of each text. */
export async function fillRows(
  { result, texts, compare }: ShownResult,
  rows: readonly AlignedRow[],
  most: number,
): Promise<DiffRow[]> {
  const { mode, titles, table, json } = result;
  const [textsOfA, textsOfB] = [
    await texts[0](linesOf(rows, 'a'), most),
    await texts[1](linesOf(rows, 'b'), most),
  ];
  let [atA, atB] = [0, 0];
  return rows.map(({ status, a, b }): DiffRow => {
    const inA = a === null ? null : textsOfA[atA++]!;
    const inB = b === null ? null : textsOfB[atB++]!;
    const depth = mode === 'table' ? table!.depth : 0;
    const row = {
      status,
      a: a === null ? null : a - depth,
      b: b === null ? null : b - depth,
      aLine: a === null ? null : a + 1,
      bLine: b === null ? null : b + 1,
      aText: inA?.text ?? null,
      bText: inB?.text ?? null,
      ...(inA?.cut && { aCut: true as const }),
      ...(inB?.cut && { bCut: true as const }),
      aKind: a === null ? null : kindOf(titles?.[0], a),
      bKind: b === null ? null : kindOf(titles?.[1], b),
      aCells: null,
      bCells: null,
      changedCols: [],
    };
    if (json) {
      const jsonNode = nodeOpenedBy(json, { a, b });
      return jsonNode ? { ...row, jsonNode } : row;
    }
    if (mode !== 'table' || status !== 'changed') return row;
    const aCells = cellsOfLine(inA!.text, table!.delims[0]);
    const bCells = cellsOfLine(inB!.text, table!.delims[1]);
    const changedCols = compareRowCells(aCells, bCells, table!.columns.matched, compare);
    return { ...row, aCells, bCells, changedCols };
  });
}

const linesOf = (rows: readonly AlignedRow[], side: DiffSide) => rows.flatMap((row) => row[side] ?? []);

function kindOf(titles: Uint8Array | undefined, line: number): DiffRow['aKind'] {
  if (!titles) return null;
  return titles[line] === 1 ? 'heading' : 'para';
}
