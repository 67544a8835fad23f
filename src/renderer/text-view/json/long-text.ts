/**
 * Tells from the bytes of a file that its JSON comes to too many lines. To read it as text and parse it to its end would take
 * long, only to say the same.
 */

import type { FileBytes } from '../../../bridge/families/files.ts';
import { fitsViewLineBudget } from '../../../core/json/json-limits.ts';
import { LineCounter } from '../../../core/json/line-counter.ts';
import type { EncodingId } from '../../../core/text/encodings.ts';
import { shapeOfStart } from './shape.ts';

/** Answers what `read` makes of the bytes of a file. */
export type ReadBytes = <Result>(
  path: string,
  read: (bytes: FileBytes) => Promise<Result>,
) => Promise<Result>;

export interface JsonSource {
  readonly name: string;
  readonly encoding: EncodingId;
  /** The whole text stands in one row. Each of several rows may be a value of its own. */
  readonly isOneRow: boolean;
}

/** Counting them takes the page a few milliseconds. */
const PIECE_BYTES = 1 << 18;

/** False also where only reading all of it can tell. `check` fails once nobody waits for the answer. */
export async function hasTooManyLines(
  bytes: FileBytes,
  { name, encoding, isOneRow }: JsonSource,
  check: () => void,
): Promise<boolean> {
  const decoder = new TextDecoder(encoding.replace('-bom', ''));
  const counter = new LineCounter();
  let isOneValue = isOneRow;
  for (let at = 0; at < bytes.size; at += PIECE_BYTES) {
    const piece = await bytes.slice(at, at + PIECE_BYTES).arrayBuffer();
    check();
    const rows = decoder.decode(piece, { stream: true }).split('\n');
    if (at === 0 && shapeOfStart(rows, { name, byteSize: bytes.size }).shape !== 'whole') return false;
    for (const [n, row] of rows.entries()) {
      const hasEnded = counter.lines > 0 && !counter.isOpen;
      if (n > 0 && hasEnded) return false;
      isOneValue ||= n > 0 && counter.isOpen;
      counter.add(row);
    }
    if (isOneValue && !fitsViewLineBudget(counter.lines)) return true;
  }
  return false;
}
