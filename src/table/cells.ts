/** Cuts one line of a delimited table into its cells. A quoted line break is not supported: records never span lines. */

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
