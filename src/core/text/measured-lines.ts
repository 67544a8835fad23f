/** What is known of how high lines are: those that have been laid out, each counted once however often it is drawn. */

import { mergeRange, NO_RANGES, type RangeList } from '../fog/ranges.ts';
import type { DrawnRows } from './scroll-place.ts';

export interface MeasuredLines {
  readonly ranges: RangeList;
  readonly count: number;
  /** Of all of them together, in px. */
  readonly height: number;
}

export const NOTHING_MEASURED: MeasuredLines = { ranges: NO_RANGES, count: 0, height: 0 };

export function withDrawn(measured: MeasuredLines, { start, edges }: DrawnRows): MeasuredLines {
  const end = start + edges.length - 1;
  const { ranges, added } = mergeRange(measured.ranges, start, end);
  if (added === 0) return measured;
  let height = edges.at(-1)! - edges[0]!;
  for (const [from, to] of measured.ranges) {
    const [low, high] = [Math.max(from, start), Math.min(to, end)];
    if (low < high) height -= edges[high - start]! - edges[low - start]!;
  }
  return { ranges, count: measured.count + added, height: measured.height + height };
}
