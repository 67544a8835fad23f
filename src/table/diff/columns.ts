/** Which column of one table is which of another: by their names, and only where neither has any by their places. */

import { syntheticColumnNames } from '../schema.ts';

const COL_STATUS = Object.freeze({ COMMON: 'common', ADDED: 'added', REMOVED: 'removed' });
export type ColumnStatus = (typeof COL_STATUS)[keyof typeof COL_STATUS];

/** A column that both tables have. */
export interface MatchedColumn {
  readonly name: string;
  readonly aCol: number;
  readonly bCol: number;
}

export interface ColumnPair {
  readonly name: string;
  /** Null on the side that hasn't the column. */
  readonly aCol: number | null;
  readonly bCol: number | null;
  readonly status: ColumnStatus;
}

export interface ColumnAlignment {
  /** The columns that both tables have, in the order of B. */
  readonly matched: readonly MatchedColumn[];
  /** Every column once: those of B, then those that only A has. Its common ones are `matched`, in the same order. */
  readonly order: readonly ColumnPair[];
  /** The share of common columns among all. */
  readonly overlap: number;
}

/** The numbers of columns count for tables without names. */
export function alignColumns(
  namesA: readonly string[],
  namesB: readonly string[],
  countA = 0,
  countB = 0,
): ColumnAlignment {
  if (namesA.length === 0 && namesB.length === 0) {
    const { order, matched } = pairColumns(syntheticColumnNames(countA), syntheticColumnNames(countB));
    return { order, matched, overlap: matched.length > 0 ? 1 : 0 };
  }
  const { order, matched } = pairColumns(namesA, namesB);
  return { order, matched, overlap: order.length === 0 ? 0 : matched.length / order.length };
}

/** The second column of a name belongs to the second of that name. */
function pairColumns(
  namesA: readonly string[],
  namesB: readonly string[],
): Pick<ColumnAlignment, 'matched' | 'order'> {
  const left = new Map<string, number[]>();
  for (const [col, name] of namesA.entries()) {
    left.set(name.trim(), [...(left.get(name.trim()) ?? []), col]);
  }
  const inB = namesB.map((each, bCol): ColumnPair => {
    const name = each.trim();
    const aCol = left.get(name)?.shift() ?? null;
    return { name, aCol, bCol, status: aCol === null ? COL_STATUS.ADDED : COL_STATUS.COMMON };
  });
  const onlyInA = [...left]
    .flatMap(([name, cols]) => cols.map((aCol) => ({ name, aCol })))
    .sort((x, y) => x.aCol - y.aCol)
    .map(({ name, aCol }): ColumnPair => ({ name, aCol, bCol: null, status: COL_STATUS.REMOVED }));
  return {
    order: [...inB, ...onlyInA],
    matched: inB.flatMap(({ name, aCol, bCol }) => (aCol === null ? [] : { name, aCol, bCol: bCol! })),
  };
}
