/**
 * Where the records of a table end, as other programs read it: within quotes a line end is text. A quote opens only at the
 * beginning of a cell, so the inch mark of 12" rack opens none.
 */

const QUOTE = '"';

/** Whether the next line of the table begins within quotes. */
export function endsInQuotes(line: string, delim: string, beginsInQuotes = false): boolean {
  if (!line.includes(QUOTE)) return beginsInQuotes;
  const opening = delim + QUOTE;
  let at = beginsInQuotes ? 0 : line.startsWith(QUOTE) ? 1 : behind(line, opening, 0);
  while (at >= 0) {
    at = behindClosing(line, at);
    if (at < 0) return true;
    at = behind(line, opening, at);
  }
  return false;
}

/** −1 where the text is not there. */
function behind(line: string, text: string, from: number): number {
  const at = line.indexOf(text, from);
  return at < 0 ? -1 : at + text.length;
}

/** The place behind the quote that closes what stands there, −1 for none; two quotes are one that is text. */
export function behindClosing(line: string, from: number): number {
  let at = behind(line, QUOTE, from);
  while (at >= 0 && line[at] === QUOTE) at = behind(line, QUOTE, at + 1);
  return at;
}

/**
 * The lines of a table that begin within quotes, as the numbers at which this changes: the first line that does, the first
 * behind it that doesn't, and so on.
 */
export type QuotedLines = readonly number[];

export function quotedLinesOf(lines: readonly string[], delim: string): QuotedLines {
  const changes: number[] = [];
  let isQuoted = false;
  for (const [line, text] of lines.entries()) {
    const isNextQuoted = endsInQuotes(text, delim, isQuoted);
    if (isNextQuoted !== isQuoted) changes.push(line + 1);
    isQuoted = isNextQuoted;
  }
  return changes;
}

export function beginsInQuotes(quoted: QuotedLines, line: number): boolean {
  let low = 0;
  let high = quoted.length;
  while (low < high) {
    const middle = (low + high) >>> 1;
    if (quoted[middle]! <= line) low = middle + 1;
    else high = middle;
  }
  return low % 2 === 1;
}
