/**
 * Reads columns of a table's data lines for sorting, filtering and counting. Lines are read by the window, and others
 * are served between two windows.
 */

import { yieldToLoop } from '../../bigfile/scan/pass.ts';
import { splitColumn } from '../../table/cells.ts';
import { readWindow } from './line-window.ts';
import type { BigFileSession } from './session.ts';

export interface TableShape {
  readonly delim: string;
  /** Lines at the top that are no data. */
  readonly headerDepth?: number;
}

const LINES_AT_ONCE = 4000;

/** Rows are original line numbers; the texts of each column are aligned with them. */
export interface ColumnTexts {
  readonly rows: readonly number[];
  readonly keysOf: ReadonlyMap<number, readonly string[]>;
}

export async function readColumns(
  { index }: BigFileSession,
  { delim, headerDepth = 0 }: TableShape,
  columns: Iterable<number>,
  isOvertaken: () => boolean,
): Promise<ColumnTexts> {
  const rows: number[] = [];
  const keysOf = new Map<number, string[]>();
  for (const column of columns) keysOf.set(column, []);
  while (!isOvertaken()) {
    const { lines } = await readWindow(index, headerDepth + rows.length, LINES_AT_ONCE);
    if (lines.length === 0) break;
    for (const line of lines) {
      rows.push(headerDepth + rows.length);
      for (const [column, keys] of keysOf) keys.push(splitColumn(String(line), delim, column));
    }
    await yieldToLoop();
  }
  return { rows, keysOf };
}
