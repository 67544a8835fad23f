/**
 * Cuts one line of a delimited table into its cells, and writes a changed cell with the quotes it needs. Records never span
 * lines.
 */

import { endsInQuotes, isWholeCell } from './quotes.ts';

const QUOTE = '"';

/**
 * The texts of a line's cells, never empty. A double quote anywhere opens or closes a quoted stretch, in which the
 * delimiter is text and two quotes are one; a stretch left open runs to the end of the line.
 */
export function splitRow(line: string, delim = ','): string[] {
  if (!line.includes(QUOTE)) return line.split(delim);
  const cells: string[] = [];
  let cell = '';
  let quoted = false;
  for (let i = 0; i < line.length; i++) {
    const char = line[i]!;
    if (char === QUOTE) {
      if (quoted && line[i + 1] === QUOTE) {
        cell += QUOTE;
        i++;
      } else quoted = !quoted;
    } else if (char === delim && !quoted) {
      cells.push(cell);
      cell = '';
    } else cell += char;
  }
  cells.push(cell);
  return cells;
}

/** The text of one cell, "" where the line has fewer. */
export function splitColumn(line: string, delim: string, col: number): string {
  if (line.includes(QUOTE)) return splitRow(line, delim)[col] ?? '';
  let start = 0;
  for (let skipped = 0; skipped < col; skipped++) {
    const end = line.indexOf(delim, start);
    if (end < 0) return '';
    start = end + delim.length;
  }
  const end = line.indexOf(delim, start);
  return end < 0 ? line.slice(start) : line.slice(start, end);
}

// Changing a cell

/** The cells of a line with their quotes, as they stand: joined with the delimiter they are the line again. */
export function splitPieces(line: string, delim: string): string[] {
  if (!line.includes(QUOTE)) return line.split(delim);
  const pieces: string[] = [];
  let quoted = false;
  let from = 0;
  for (let i = 0; i < line.length; i++) {
    if (line[i] === QUOTE) quoted = !quoted;
    else if (line[i] === delim && !quoted) {
      pieces.push(line.slice(from, i));
      from = i + 1;
    }
  }
  return [...pieces, line.slice(from)];
}

/** What is written for a value in place of a piece: in quotes where those stood, or where it needs them. */
export function pieceOf(value: string, old: string, delim: string): string {
  const needsQuotes = value.includes(QUOTE) || value.includes(delim) || old.includes(QUOTE);
  return value !== '' && needsQuotes ? `"${value.replaceAll(QUOTE, '""')}"` : value;
}

/** A cell whose value may change. */
export interface EditableCell {
  readonly piece: string;
  readonly delim: string;
  /** It begins within quotes that opened before it, maybe lines above. */
  readonly isInQuotes: boolean;
}

/** The cells of a line, which may begin within quotes itself. */
export function editableCells(line: string, delim: string, isInQuotes: boolean): EditableCell[] {
  let isOpen = isInQuotes;
  return splitPieces(line, delim).map((piece) => {
    const cell = { piece, delim, isInQuotes: isOpen };
    isOpen = endsInQuotes(piece, delim, isOpen);
    return cell;
  });
}

/** Why a cell can't have a value, as a sentence; null when it can, and then all other cells and lines stay as they are. */
export function refusalOf(value: string, { piece, delim, isInQuotes }: EditableCell): string | null {
  const hasQuotes = piece.includes(QUOTE);
  if (/[\r\n]/.test(value)) return '值里不能有换行 —— 那会把一行拆成两行';
  if (!hasQuotes && value.includes(delim)) return `值里不能有分隔符「${delim}」—— 那会多出一列`;
  if (!hasQuotes && !value.includes(QUOTE)) return null;
  if (isInQuotes) return '这一行接着上面的引号，增减引号会打乱后面的行';
  return isWholeCell(piece, delim) ? null : '这一格的引号没有闭合，无法单独修改';
}
