/** Reads and expands blocks of line-wise JSON, each as one piece of work, whoever else asks for it meanwhile. */

import { type JsonViewState, projectBlock, windowBlockRange } from '../../../core/json/folded-view.ts';
import type { JsonProjection } from '../../../core/json/view-lines.ts';
import type { TextSurface } from '../seams.ts';
import { inPieces, readRows } from './reading.ts';

export type BlockReader = (index: number) => Promise<JsonProjection>;

export function createBlockReader(view: TextSurface, json: JsonViewState, check: () => void): BlockReader {
  const underWay = new Map<number, Promise<JsonProjection>>();
  async function read(index: number): Promise<JsonProjection> {
    const { from, to } = windowBlockRange(json, index);
    const rows = await readRows(view, from, to + 1, check);
    return joined(await inPieces(rows, check, (piece) => projectBlock(json, piece)));
  }
  return (index) => {
    let block = underWay.get(index);
    if (!block) {
      block = read(index).finally(() => underWay.delete(index));
      underWay.set(index, block);
    }
    return block;
  };
}

/** Rows are expanded one by one, so the parts of a block join to the whole. */
function joined(parts: readonly JsonProjection[]): JsonProjection {
  if (parts.length === 1) return parts[0]!;
  return {
    lines: parts.flatMap((part) => part.lines),
    originalLineNumbers: parts.flatMap((part) => part.originalLineNumbers),
    depths: parts.flatMap((part) => part.depths),
    errors: parts.flatMap((part) => part.errors),
    notes: parts.flatMap((part) => part.notes),
    truncated: parts.some((part) => part.truncated),
  };
}
