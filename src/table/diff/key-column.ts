/** Which column tells the rows of a table apart, and the rows of two tables put together by it. */

import { LINE_FEED_ENDS, type LineEnds, RETURN_ENDS } from '../../core/diff/passed-over.ts';
import { hashText } from '../../core/diff/text-hash.ts';
import { isBlankRow, splitColumn } from '../cells.ts';
import { columnIsUnique, detectKeyColumn, looksLikeForeignKey } from '../references.ts';
import { visualWidth } from '../text-width.ts';
import { cellsOfLine } from './cells.ts';
import { type ComparedTable, dataLines, dataRowCount } from './table.ts';

/** Keys of each side, beyond which large tables are compared by their lines. */
const MAX_TABLE_KEYS = 2_000_000;

export interface KeyChoice {
  /** −1 for none. */
  readonly col: number;
  readonly name: string | null;
}

const choiceOf = ({ names }: ComparedTable, col: number): KeyChoice => ({
  col,
  name: names[col]?.trim() || null,
});

/** Looks at the rows too: a column that is named like an id may tell them apart. */
export function chooseKey(table: ComparedTable, declared: string | null): KeyChoice {
  const { names, synthetic } = table;
  const named = detectKeyColumn({ names }, [], declared);
  if (named >= 0) return choiceOf(table, named);
  const likely = names.map((name) => looksLikeForeignKey(name));
  if (!likely.includes(true) && !synthetic) return choiceOf(table, -1);
  const rows = Array.from(dataLines(table), ({ text }) =>
    likely.map((isLikely, col) => (isLikely || col === 0 ? splitColumn(text, table.delim, col) : '')),
  );
  const found = detectKeyColumn({ names }, rows);
  return choiceOf(table, found < 0 && synthetic && columnIsUnique(rows, 0) ? 0 : found);
}

/** Chooses the key by the names alone, for tables that are too large to be read for it. */
export function chooseKeyByName(table: ComparedTable, declared: string | null): KeyChoice {
  const { names, synthetic } = table;
  if (declared !== null) {
    const named = names.findIndex((name) => name.trim() === declared.trim());
    return choiceOf(table, named);
  }
  const found = detectKeyColumn({ names });
  return choiceOf(table, found < 0 && synthetic && names.length > 0 ? 0 : found);
}

/** The rows of one side that hold something, in their order. */
export interface KeyedRows {
  /** Their lines in the file. */
  readonly lines: Int32Array;
  /** Two numbers a row: the same for rows that read the same. */
  readonly digests: Int32Array;
  /** The row of the other side with the same key, or for one without a key an equal one; −1 for none. */
  readonly partner: Int32Array;
  readonly blankRows: number;
  /** The most cells of a row. */
  readonly widest: number;
  /** The width of the widest key, in character cells. */
  readonly keyWidth: number;
  readonly lineEnds: LineEnds;
}

export interface PairedRows {
  readonly a: KeyedRows;
  readonly b: KeyedRows;
}

type RowText = (line: string, table: ComparedTable) => string;

export interface RowTexts {
  /** The same for rows that read the same; all others are compared cell by cell. */
  readonly whole: RowText;
  /** The same for equal rows. */
  readonly values: RowText;
}

/** Null when a key stands in more than one row of a side, or there are too many. */
export function pairByKey(
  [a, keyA]: readonly [ComparedTable, number],
  [b, keyB]: readonly [ComparedTable, number],
  texts: RowTexts,
): PairedRows | null {
  const rowOfKey = new Map<string, number>();
  const inA = readRows(a, keyA, texts, (key, row) => {
    if (rowOfKey.has(key)) return false;
    rowOfKey.set(ownCopy(key), row);
    return true;
  });
  if (!inA) return null;
  const onlyInB = new Set<string>();
  const inB = readRows(b, keyB, texts, (key, row) => {
    const partner = rowOfKey.get(key);
    if (partner === undefined) {
      if (onlyInB.has(key)) return false;
      onlyInB.add(ownCopy(key));
      return true;
    }
    if (inA.partner[partner]! >= 0) return false;
    inA.partner[partner] = row;
    return true;
  });
  if (!inB) return null;
  for (const [row, partner] of inA.partner.entries()) if (partner >= 0) inB.partner[partner] = row;
  return { a: inA, b: inB };
}

/** `take` refuses a key that it has seen. */
function readRows(
  table: ComparedTable,
  keyCol: number,
  texts: RowTexts,
  take: (key: string, row: number) => boolean,
): KeyedRows | null {
  const room = dataRowCount(table);
  const lines = new Int32Array(room);
  const digests = new Int32Array(2 * room);
  const nameOf = namesOfKeyless();
  let [rows, blankRows, widest, keyWidth, lineEnds] = [0, 0, 0, 0, 0];
  for (const { text, line, hasReturn } of dataLines(table)) {
    const key = splitColumn(text, table.delim, keyCol).trim();
    lineEnds |= hasReturn ? RETURN_ENDS : LINE_FEED_ENDS;
    if (key === '' && isBlankRow(cellsOfLine(text, table.delim))) {
      blankRows++;
      continue;
    }
    widest = Math.max(widest, cellCount(text, table.delim));
    // No character takes more than two cells.
    if (2 * key.length > keyWidth) keyWidth = Math.max(keyWidth, visualWidth(key));
    const name = key || nameOf(texts.values(text, table));
    if (rows === MAX_TABLE_KEYS || !take(name, rows)) return null;
    hashText(texts.whole(text, table), digests, 2 * rows);
    lines[rows++] = line;
  }
  return {
    lines: lines.subarray(0, rows),
    digests,
    partner: new Int32Array(rows).fill(-1),
    ...{ blankRows, widest, keyWidth, lineEnds },
  };
}

/** A row without a key is known by its values, and the second of two equal ones as the second. No key holds a line feed. */
function namesOfKeyless(): (values: string) => string {
  const counts = new Map<string, number>();
  return (values) => {
    const count = counts.get(values) ?? 0;
    counts.set(values, count + 1);
    return `\n${count}\n${values}`;
  };
}

function cellCount(line: string, delim: string): number {
  if (line.includes('"')) return cellsOfLine(line, delim).length;
  let count = 1;
  for (let at = line.indexOf(delim); at >= 0; at = line.indexOf(delim, at + delim.length)) count++;
  return count;
}

/** Engines keep the whole text that a longer part was cut from. */
const SHARED_LENGTH = 13;

function ownCopy(part: string): string {
  return part.length < SHARED_LENGTH ? part : (JSON.parse(JSON.stringify(part)) as string);
}
