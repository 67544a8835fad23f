/**
 * The lines of a header as rows of cells. Spreadsheets write a name of several lines as it is, so one row may take several
 * lines of the file: its cells stand over their columns only when these are read together.
 */

import { splitPieces, splitRow } from './cells.ts';
import { behindClosing, endsInQuotes } from './quotes.ts';
import { visualWidth } from './text-width.ts';

export interface HeaderRow {
  /** The first line of the file that it takes. */
  readonly line: number;
  readonly cells: readonly string[];
}

export function headerRowsOf(lines: readonly string[], delim: string): HeaderRow[] {
  const rows: HeaderRow[] = [];
  for (let line = 0; line < lines.length; ) {
    const wholeEnd = endOfRow(lines, line, delim);
    // Where only the first name breaks, all stand over their columns in the last line: people have settled things under these.
    const breaksLater = lines.slice(line, wholeEnd - 1).some((text) => splitRow(text, delim).length > 1);
    const end = breaksLater ? wholeEnd : line + 1;
    rows.push({ line, cells: splitRow(lines.slice(line, end).join('\n'), delim).map(onOneLine) });
    line = end;
  }
  return rows;
}

/** The lines that only go on with the row above them. */
export function continuedLinesOf(lines: readonly string[], delim: string): ReadonlySet<number> {
  const continued = new Set<number>();
  for (let line = 0; line < lines.length; line++) {
    for (const end = endOfRow(lines, line, delim); line + 1 < end; line++) continued.add(line + 1);
  }
  return continued;
}

/** The line behind the row that begins at `from`. A quote that nothing closes as it should is one that somebody forgot. */
function endOfRow(lines: readonly string[], from: number, delim: string): number {
  let isOpen = endsInQuotes(lines[from]!, delim);
  let end = from + 1;
  for (; isOpen && end < lines.length; end++) isOpen = endsInQuotes(lines[end]!, delim, true);
  const pieces = end > from + 1 ? splitPieces(lines.slice(from, end).join('\n'), delim) : [];
  const isWhole = pieces.every((piece) => !piece.includes('\n') || behindClosing(piece, 1) === piece.length);
  return isWhole && !isOpen ? end : from + 1;
}

/** Chinese has no blanks for a line break to stand for. */
const onOneLine = (name: string): string =>
  name.replace(/\s*\n\s*/g, (_, at: number, all: string) => {
    const [before, behind] = [all.slice(0, at).trimEnd().at(-1), all.slice(at).trimStart()[0]];
    return visualWidth(before) > 1 && visualWidth(behind) > 1 ? '' : ' ';
  });
