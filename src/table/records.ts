/**
 * The records of a table as other programs read it: within quotes a line end is text, so one record may take several lines of
 * the file. Its cells stand over their columns only when these lines are read together.
 */

import { splitRow } from './cells.ts';
import { behindClosing, endsInQuotes } from './quotes.ts';

export interface TableRecord {
  /** The first line of the file that it takes, and the one behind it. */
  readonly line: number;
  readonly end: number;
  readonly cells: readonly string[];
}

/** A quote that stays open for longer is one that somebody forgot: the whole table would vanish in it. */
const MOST_LINES = 1000;

/** Each is read when it is asked for, and no line more than a few times, whatever quotes stand in it. */
export function* recordsOf(lines: readonly string[], delim: string, from = 0): Generator<TableRecord> {
  /** What begins within quotes before this line does so since somebody forgot one. */
  let openUntil = 0;
  for (let line = from; line < lines.length; ) {
    let end = line + 1;
    if (end > openUntil && endsInQuotes(lines[line]!, delim)) {
      const last = lastLineFrom(lines, delim, end);
      if (last.isClosed) end = last.line + 1;
      else openUntil = last.line;
    }
    const text = end === line + 1 ? lines[line]! : lines.slice(line, end).join('\n');
    yield { line, end, cells: splitRow(text, delim) };
    line = end;
  }
}

/** How far the record goes that is within quotes where the line `from` begins. Behind a quote that closes a cell stands no text. */
function lastLineFrom(lines: readonly string[], delim: string, from: number) {
  const most = Math.min(lines.length, from + MOST_LINES);
  for (let line = from; line < most; line++) {
    const text = lines[line]!;
    const closed = behindClosing(text, 0);
    if (closed < 0) continue;
    if (closed < text.length && !text.startsWith(delim, closed)) return { line, isClosed: false };
    if (!endsInQuotes(text, delim, true)) return { line, isClosed: true };
  }
  return { line: most, isClosed: false };
}

export function firstRecordsOf(
  lines: readonly string[],
  delim: string,
  most: number,
  from = 0,
): TableRecord[] {
  const records: TableRecord[] = [];
  for (const record of recordsOf(lines, delim, from)) if (records.push(record) >= most) break;
  return records;
}
