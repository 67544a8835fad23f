/**
 * Offsets as line and column. Only the line feed ends a line: in text with CR LF ends the carriage return is the last
 * column of its line. Lines and columns count from 1, offsets from 0, all in UTF-16 code units.
 */

export interface LineCol {
  readonly line: number;
  readonly col: number;
}

/** One position, found by reading the text before it. */
export function lineColOf(text: string, pos: number): LineCol {
  let line = 1;
  let start = 0;
  for (let next = text.indexOf('\n'); next !== -1 && next < pos; next = text.indexOf('\n', start)) {
    line++;
    start = next + 1;
  }
  return { line, col: pos - start + 1 };
}

/** The offset of every line start, for texts of which many positions are asked. */
export function lineStartsOf(text: string): readonly number[] {
  const starts = [0];
  for (let next = text.indexOf('\n'); next !== -1; next = text.indexOf('\n', next + 1)) starts.push(next + 1);
  return starts;
}

/** The same answer as `lineColOf`, by binary search. */
export function lineColAt(starts: readonly number[], pos: number): LineCol {
  let low = 0;
  let high = starts.length - 1;
  while (low < high) {
    const middle = (low + high + 1) >> 1;
    if (starts[middle]! <= pos) low = middle;
    else high = middle - 1;
  }
  return { line: low + 1, col: pos - starts[low]! + 1 };
}
