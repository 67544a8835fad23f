/**
 * Reads the lines a window asks for, as many as fit into one reply. A reply of hundreds of megabytes would hold up
 * every window and end the page that gets it.
 */

import type { LineIndex } from '../../bigfile/line-index.ts';
import { SlicedText } from '../../platform/sliced-text.ts';

/** Most bytes of the file that one reply is made from. */
const WINDOW_BYTES = 1024 * 1024;

/** A line that is longer by itself comes alone: whole up to here, else cut. */
const LONGEST_LINE_BYTES = 64 * 1024 * 1024;

/** Where lines are this long, they are looked at one by one. */
const LONG_STRETCH_BYTES = 8 * 1024 * 1024;

export interface WindowLines {
  readonly lines: readonly (string | SlicedText)[];
  /** Lines are missing that were asked for and are there, or the only one isn't whole. */
  readonly cut: boolean;
}

export async function readWindow(index: LineIndex, start: number, count: number): Promise<WindowLines> {
  await index.approach(start);
  const window = index.readLinesWithin(start, count, WINDOW_BYTES);
  return window.cut && window.lines.length === 1 ? readAlone(index, start, count) : window;
}

/** The same for lines that don't follow each other, in the order given and up to the first that doesn't exist. */
export async function readRows(index: LineIndex, rows: Uint32Array): Promise<WindowLines> {
  const lines: string[] = [];
  let length = 0;
  const step = rowsAtOnce(index);
  const isLong = (row: number) => index.stretchOf(row) > LONG_STRETCH_BYTES;
  for (let from = 0, to = 0; from < rows.length; from = to) {
    while (to < rows.length && to - from < step && !isLong(rows[to]!)) to++;
    let texts: readonly string[];
    if (to > from) texts = index.readLinesAt(rows.subarray(from, to));
    else {
      await index.approach(rows[to]!);
      const alone = index.readLinesWithin(rows[to++]!, 1, WINDOW_BYTES);
      if (alone.cut) length = Number.POSITIVE_INFINITY;
      texts = alone.lines;
    }
    for (const text of texts) {
      length += text.length;
      if (length > WINDOW_BYTES) {
        return lines.length > 0 ? { lines, cut: true } : readAlone(index, rows[0]!, rows.length);
      }
      lines.push(text);
    }
    if (texts.length < to - from) break;
  }
  return { lines, cut: false };
}

async function readAlone(index: LineIndex, line: number, wanted: number): Promise<WindowLines> {
  const long = await index.readLongLine(line, LONGEST_LINE_BYTES);
  if (!long) return { lines: [], cut: false };
  // It may take seconds, in which a person searches or scrolls elsewhere.
  const text = new SlicedText(long.slices, { canWait: true });
  return { lines: [text], cut: long.cut || wanted > 1 };
}

/** The index reads what lies between two rows along with them, up to this many lines. */
const LINES_BETWEEN = 64;

function rowsAtOnce({ size, lineCount }: LineIndex): number {
  const lineBytes = Math.max(1, size / Math.max(1, lineCount));
  return Math.max(1, Math.floor(WINDOW_BYTES / lineBytes / LINES_BETWEEN));
}
