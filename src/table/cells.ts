/**
 * Cuts one line of a delimited table into its cells, and writes a changed cell with the quotes it needs. Records never span
 * lines.
 */

import { breaksLine } from '../core/text/line-ends.ts';
import { behindClosing, endsInQuotes } from './quotes.ts';

const QUOTE = '"';

/**
 * The texts of a line's cells, never empty, without the quotes around them: within these the delimiter is text and two quotes
 * are one. Those left open run to the end of the line; a quote elsewhere, such as an inch mark, is text.
 */
export function splitRow(line: string, delim = ','): string[] {
  if (!line.includes(QUOTE)) return line.split(delim);
  return splitPieces(line, delim).map(textOf);
}

function textOf(piece: string): string {
  if (!piece.startsWith(QUOTE)) return piece;
  const end = behindClosing(piece, 1);
  const quoted = end < 0 ? piece.slice(1) : piece.slice(1, end - 1);
  return quoted.replaceAll('""', QUOTE) + (end < 0 ? '' : piece.slice(end));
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

export const isBlankRow = (cells: readonly string[]) => cells.every((cell) => cell.trim() === '');

// Changing a cell

/** The cells of a line with their quotes, as they stand: joined with the delimiter they are the line again. */
export function splitPieces(line: string, delim: string): string[] {
  if (!line.includes(QUOTE)) return line.split(delim);
  const pieces: string[] = [];
  for (let from = 0; ; ) {
    const quoteEnd = line.startsWith(QUOTE, from) ? behindClosing(line, from + 1) : from;
    const end = quoteEnd < 0 ? -1 : line.indexOf(delim, quoteEnd);
    pieces.push(line.slice(from, end < 0 ? undefined : end));
    if (end < 0) return pieces;
    from = end + delim.length;
  }
}

/**
 * What is written for a value in place of a piece: in quotes where those stood, or where it needs them. A piece that says the
 * same stays as it is.
 */
export function pieceOf(value: string, old: string, delim: string): string {
  if (value === textOf(old)) return old;
  // A file that has an inch mark without them is written by a program that may know of none.
  const needsQuotes = value.startsWith(QUOTE) || (value.includes(QUOTE) && !old.includes(QUOTE));
  const isQuoted = needsQuotes || value.includes(delim) || old.startsWith(QUOTE);
  return value !== '' && isQuoted ? `"${value.replaceAll(QUOTE, '""')}"` : value;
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
  if (breaksLine(pieceOf(value, piece, delim), piece)) return '值里不能有换行 —— 那会把一行拆成两行';
  if (!piece.startsWith(QUOTE) && value.includes(delim)) return `值里不能有分隔符「${delim}」—— 那会多出一列`;
  if (!piece.includes(QUOTE) && !value.includes(QUOTE)) return null;
  if (isInQuotes) return '这一行接着上面的引号，增减引号会打乱后面的行';
  return endsInQuotes(piece, delim) ? '这一格的引号没有闭合，无法单独修改' : null;
}
