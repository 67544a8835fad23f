/**
 * Reads the lines a window asks for, as many as fit into one reply. A reply of hundreds of megabytes would hold up
 * every window and end the page that gets it.
 */

import type { BoundedLines, LineIndex } from '../../bigfile/line-index.ts';

/** Most bytes of the file that one reply is made from. */
const WINDOW_BYTES = 4 * 1024 * 1024;

/** A line that is longer by itself comes alone: whole up to here, else cut. */
const LONGEST_LINE_BYTES = 64 * 1024 * 1024;

/** `cut`: lines are missing that were asked for and are there, or the only one isn't whole. */
export function readWindow(index: LineIndex, start: number, count: number): BoundedLines {
  const window = index.readLinesWithin(start, count, WINDOW_BYTES);
  return window.cut && window.lines.length === 1 ? readAlone(index, start, count) : window;
}

/** The same for lines that don't follow each other, in the order given and up to the first that doesn't exist. */
export function readRows(index: LineIndex, rows: Uint32Array): BoundedLines {
  const lines: string[] = [];
  let length = 0;
  const step = rowsAtOnce(index);
  for (let from = 0; from < rows.length; from += step) {
    const batch = rows.subarray(from, from + step);
    const texts = index.readLinesAt(batch);
    for (const text of texts) {
      length += text.length;
      if (length > WINDOW_BYTES) {
        return lines.length > 0 ? { lines, cut: true } : readAlone(index, rows[0]!, rows.length);
      }
      lines.push(text);
    }
    if (texts.length < batch.length) break;
  }
  return { lines, cut: false };
}

function readAlone(index: LineIndex, line: number, wanted: number): BoundedLines {
  const { lines, cut } = index.readLinesWithin(line, 1, LONGEST_LINE_BYTES);
  return { lines, cut: cut || wanted > 1 };
}

/** The index reads what lies between two rows along with them, up to this many lines. */
const LINES_BETWEEN = 64;

function rowsAtOnce({ size, lineCount }: LineIndex): number {
  const lineBytes = Math.max(1, size / Math.max(1, lineCount));
  return Math.max(1, Math.floor(WINDOW_BYTES / lineBytes / LINES_BETWEEN));
}
