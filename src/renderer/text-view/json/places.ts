/**
 * Where each line of a formatted text stands in its source. Formatting changes white space only, so both are walked
 * side by side, one literal at a time.
 */

import type { SourceRow } from '../../../core/json/lint.ts';
import { piecesOfLine, stringEnd } from './pieces.ts';

export interface SourcePlaces {
  /** The file line on which a view line begins. */
  readonly fileLines: number[];
  /** The offset in the whole text at which a view line begins; ascending. */
  readonly offsets: number[];
}

interface Walker extends SourcePlaces {
  readonly rows: readonly SourceRow[];
  /** The place in the source: a row, an offset in it, and the offset of the row in the text. */
  row: number;
  at: number;
  rowStart: number;
}

const SPACE = 32;

const LINES_BETWEEN_BREATHS = 500;

/** `rows` are the source of `lines`, in standard JSON. Asks again and again whether to pause. */
export async function findPlaces(
  rows: readonly SourceRow[],
  lines: readonly string[],
  breathe: () => Promise<unknown> | null,
): Promise<SourcePlaces> {
  const walker: Walker = { fileLines: [], offsets: [], rows, row: 0, at: 0, rowStart: 0 };
  for (let line = 0; line < lines.length; line++) {
    if (line % LINES_BETWEEN_BREATHS === 0) await breathe();
    walkLine(walker, lines[line]!);
  }
  return { fileLines: walker.fileLines, offsets: walker.offsets };
}

function walkLine(walker: Walker, line: string): void {
  skipBlanks(walker);
  walker.fileLines.push(walker.rows[walker.row]!.line);
  walker.offsets.push(walker.rowStart + walker.at);
  for (const { text, className } of piecesOfLine(line)) {
    const written = text.trim();
    if (written === '') continue;
    skipBlanks(walker);
    if (className === 'json-collapsed') skipContainer(walker);
    else if (written === '{}' || written === '[]') skipContainer(walker);
    else walker.at += written.length;
  }
}

function skipBlanks(walker: Walker): void {
  for (;;) {
    const { text } = walker.rows[walker.row]!;
    while (text.charCodeAt(walker.at) <= SPACE) walker.at++;
    if (walker.at < text.length || walker.row === walker.rows.length - 1) return;
    walker.rowStart += text.length + 1;
    walker.row++;
    walker.at = 0;
  }
}

/** Past a container and all it holds, of which the line shows only a summary. */
function skipContainer(walker: Walker): void {
  let depth = 0;
  do {
    skipBlanks(walker);
    const { text } = walker.rows[walker.row]!;
    const char = text[walker.at];
    if (char === undefined) return;
    if (char === '"') walker.at = stringEnd(text, walker.at);
    else walker.at++;
    if (char === '{' || char === '[') depth++;
    else if (char === '}' || char === ']') depth--;
  } while (depth > 0);
}

/** The index of the last number that is not greater; 0 when all are. */
export function lastUpTo(ascending: readonly number[], value: number): number {
  let low = 0;
  let high = ascending.length - 1;
  while (low < high) {
    const middle = Math.ceil((low + high) / 2);
    if (ascending[middle]! <= value) low = middle;
    else high = middle - 1;
  }
  return low;
}
