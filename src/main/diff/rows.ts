/** The rows of a finished comparison as a page gets them: texts, numbers to show, cells, and what can be folded. */

import type { DiffRow, DiffSide } from '../../bridge/families/diff.ts';
import { cutText } from '../../core/diff/long-lines.ts';
import type { AlignedRow } from '../../core/diff/rows.ts';
import { readRuns } from '../../core/diff/runs.ts';
import { cellsOfLine, compareRowCells, type DiffCompare } from '../../table/diff/cells.ts';
import { MAX_LINES_PER_REQUEST } from '../files/session.ts';
import { nodeOpenedBy } from './json-nodes.ts';
import { LONGEST_TEXT, type ReadTexts } from './texts.ts';
import type { Both, DiffResult } from './work/job.ts';

/**
 * Turns a span of aligned rows into what a page shows. The rows are decoded from the runs of the
 * result, each side's lines are then fetched in one request, and the texts are dealt back out to
 * the rows in order. Changed rows of a table go through a second step that splits them into cells
 * and finds the columns that differ. Line numbers in the result count from zero and are what the
 * text readers are asked with, so both must belong to the same comparison.
 */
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

/**
 * NaN and negative counts read nothing, and fractions are dropped: 2.7 reads 2 rows.
 */
function rowsToRead(count: number): number {
  return Math.max(0, Math.min(MAX_LINES_PER_REQUEST, Math.trunc(count) || 0));
}

export async function readDiffRows(shown: ShownResult, start: number, count: number): Promise<DiffRow[]> {
  const rows = readRuns(shown.result.runs, start, rowsToRead(count));
  const least = shown.result.mode === 'table' ? TABLE_ROW_CHARS : ROW_CHARS;
  // Few rows share the budget, many fall back to the least: 10 rows get 100,000 characters each,
  // while 500 would get 2,000 and so get 4,000, or 100,000 in a table.
  return fillRows(shown, rows, Math.max(least, Math.floor(SIDE_CHARS / Math.max(1, rows.length))));
}

/** `most`: characters of each text. */
export async function fillRows(
  shown: ShownResult,
  rows: readonly AlignedRow[],
  most: number,
): Promise<DiffRow[]> {
  const { result, texts } = shown;
  const { mode, titles, table, json } = result;
  const [textsOfA, textsOfB] = [
    await texts[0](linesOf(rows, 'a'), most),
    await texts[1](linesOf(rows, 'b'), most),
  ];
  // Rows without a line on a side asked for no text there, so each counter moves only where its
  // side has a line. After a removed row, the next row still takes the next text of B.
  let [atA, atB] = [0, 0];
  const filled = rows.map(({ status, a, b }): DiffRow => {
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
    return row;
  });
  if (mode !== 'table') return filled;
  for (const [at, row] of filled.entries()) {
    // Only a changed row is sure to have a line on both sides, which the cells need.
    if (row.status === 'changed') filled[at] = { ...row, ...(await cellsOfRow(shown, rows[at]!, row, most)) };
  }
  return filled;
}

/** What has changed may stand behind that part of the line that is sent: a cell is cut only by itself. */
async function cellsOfRow(
  { result: { table }, texts, compare }: ShownResult,
  { a, b }: AlignedRow,
  { aText, bText, aCut, bCut }: DiffRow,
  most: number,
): Promise<Pick<DiffRow, 'aCells' | 'bCells' | 'changedCols'>> {
  const wholeLine = async (side: 0 | 1, line: number) => (await texts[side]([line], LONGEST_TEXT))[0]!.text;
  // A second read is worth it only where the first stopped short of the longest text allowed.
  const [lineA, lineB] = [
    aCut && most < LONGEST_TEXT ? await wholeLine(0, a!) : aText!,
    bCut && most < LONGEST_TEXT ? await wholeLine(1, b!) : bText!,
  ];
  const [inA, inB] = [cellsOfLine(lineA, table!.delims[0]), cellsOfLine(lineB, table!.delims[1])];
  const changedCols = compareRowCells(
    inA,
    inB,
    table!.columns.matched,
    compare,
    (_, at) => table!.marks[at]!,
  );
  // Cut after comparing, so a change behind the cut still marks its column.
  const sent = (cells: readonly string[]) => cells.map((cell) => cutText(cell, most));
  return { aCells: sent(inA), bCells: sent(inB), changedCols };
}

const linesOf = (rows: readonly AlignedRow[], side: DiffSide) => rows.flatMap((row) => row[side] ?? []);

function kindOf(titles: Uint8Array | undefined, line: number): DiffRow['aKind'] {
  if (!titles) return null;
  return titles[line] === 1 ? 'heading' : 'para';
}
