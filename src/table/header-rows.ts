/** The records of a header as the rows that stand over the columns. Spreadsheets write a name of several lines as it is. */

import { splitRow } from './cells.ts';
import type { TableRecord } from './records.ts';
import { visualWidth } from './text-width.ts';

export interface HeaderRow {
  /** The first line of the file that it takes. */
  readonly line: number;
  readonly cells: readonly string[];
}

export function headerRowsOf(
  records: readonly TableRecord[],
  lines: readonly string[],
  delim: string,
): HeaderRow[] {
  return records.flatMap(({ line, end, cells }) => {
    const own = lines.slice(line, end).map((text, at) => ({ line: line + at, cells: splitRow(text, delim) }));
    // Where only the first name breaks, all stand over their columns in the last line: people have settled things under these.
    const breaksLater = own.slice(0, -1).some(({ cells }) => cells.length > 1);
    return breaksLater ? [{ line, cells: cells.map(onOneLine) }] : own;
  });
}

/** Chinese has no blanks for a line break to stand for. */
const onOneLine = (name: string): string =>
  name.replace(/\s*\n\s*/g, (_, at: number, all: string) => {
    const [before, behind] = [all.slice(0, at).trimEnd().at(-1), all.slice(at).trimStart()[0]];
    return visualWidth(before) > 1 && visualWidth(behind) > 1 ? '' : ' ';
  });
