/**
 * The header under which two tables are compared. Only what both take for one is a header: any other line is data on both
 * sides, or a difference in it would show nowhere.
 */

import { syntheticColumnNames } from '../schema.ts';
import type { ComparedTable } from './table.ts';

export type TablePair = readonly [a: ComparedTable, b: ComparedTable];

export function underOneHeader([a, b]: TablePair): TablePair {
  const depth = Math.min(a.depth, b.depth);
  if (depth > 0)
    return [
      { ...a, depth },
      { ...b, depth },
    ];
  const names = syntheticColumnNames(Math.max(a.names.length, b.names.length));
  const withoutHeader = (table: ComparedTable) => ({ ...table, depth, names, synthetic: true });
  return [withoutHeader(a), withoutHeader(b)];
}

/** Rows may be wider than their header. What stands there belongs to columns without a name, as many on both sides. */
export function withColumnsBehind([a, b]: TablePair, widestA: number, widestB: number): TablePair {
  const more = Math.max(0, widestA - a.names.length, widestB - b.names.length);
  if (more === 0) return [a, b];
  const widened = (table: ComparedTable) => {
    const { names, synthetic } = table;
    const count = names.length + more;
    return { ...table, names: synthetic ? syntheticColumnNames(count) : [...names, ...Array(more).fill('')] };
  };
  return [widened(a), widened(b)];
}
