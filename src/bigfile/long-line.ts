/**
 * Reads a line of any length in slices, so that others are served in between: the line index itself reads what it is
 * asked for in one go.
 */

import { setImmediate as nextTurn } from 'node:timers/promises';
import type { EncodingId } from '../core/text/encodings.ts';
import { partDecoder } from './decoder.ts';
import { markLength } from './line-walker.ts';
import { type FileSource, LINE_FEED, readAsync } from './reads.ts';

/** Takes some milliseconds to decode. */
const SLICE_BYTES = 256 * 1024;
export interface LongLine {
  /** One text. To join its slices would take as long as to read them. */
  readonly slices: readonly string[];
  /** The line is longer than this. */
  readonly cut: boolean;
}

/** `start`: the file offset of the line's first byte. `source` fails once the file is closed. */
export async function readLongLine(
  source: () => FileSource,
  start: number,
  maxBytes: number,
  encoding: EncodingId,
): Promise<LongLine> {
  const decoder = partDecoder(encoding);
  const { size } = source();
  const limit = Math.min(size, start + maxBytes);
  const slice = Buffer.allocUnsafeSlow(SLICE_BYTES);
  const slices: string[] = [];
  for (let at = start; at < limit; ) {
    const { bytesRead } = await readAsync(source().fd, slice, 0, Math.min(SLICE_BYTES, limit - at), at);
    // Closed meanwhile, its descriptor may be another file's by now.
    source();
    if (bytesRead === 0) break;
    const lineFeed = slice.subarray(0, bytesRead).indexOf(LINE_FEED);
    const to = lineFeed < 0 ? bytesRead : lineFeed + 1;
    const from = markLength({ bytes: slice, from: 0, to, start: at, line: 0 }, encoding);
    const part = decoder.write(slice.subarray(from, to));
    // What an unfinished character becomes depends on the line feed after it.
    if (lineFeed >= 0) {
      slices.push((part + decoder.end()).slice(0, -1));
      return { slices, cut: false };
    }
    slices.push(part);
    at += bytesRead;
    await nextTurn();
  }
  slices.push(limit === size ? decoder.end() : '');
  return { slices, cut: limit < size };
}
