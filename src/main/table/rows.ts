/** The rows of a table in the order and choice that a person has set, and the values of a column to choose from. */

import { closeSync } from 'node:fs';
import { walkLines } from '../../bigfile/line-walker.ts';
import { openToRead } from '../../bigfile/opened-file.ts';
import type { ChangedLine } from '../../bridge/families/table.ts';
import { withoutReturns } from '../../core/text/line-ends.ts';
import { splitColumn } from '../../table/cells.ts';
import { buildFacet, type ColumnFacet, positionsKept } from '../../table/facet.ts';
import { decimalMarkOf } from '../../table/numbers.ts';
import { sortRows } from '../../table/sort.ts';
import type { ShownTable } from './read.ts';

export interface TableShape {
  readonly delim: string;
  /** Lines at the top that are no data. */
  readonly headerDepth: number;
  /** Lines that a window shows otherwise than they stand in the file: their unsaved values count. */
  readonly changed?: readonly ChangedLine[] | undefined;
}

export interface RowOrder {
  readonly sort: { readonly col: number; readonly dir: 'asc' | 'desc' } | null;
  /** By column, the values to keep. */
  readonly filters: ReadonlyMap<number, ReadonlySet<string>>;
}

/** The lines of the file, from 0, that are left: first the filters, then the sort. */
export function rowsOf(table: ShownTable & TableShape, { sort, filters }: RowOrder): Uint32Array {
  const { count, keysOf } = readColumns(table, [...filters.keys(), ...(sort ? [sort.col] : [])]);
  const kept = keptBy(count, keysOf, filters);
  const keys = sort && keysOf.get(sort.col)!;
  const order = keys
    ? sortRows(
        kept,
        Array.from(kept, (at) => keys[at]!),
        sort.dir,
        decimalMarkOf(keys, table.delim),
      )
    : kept;
  return order.map((at) => at + table.headerDepth);
}

/** The values of a column in the rows that the filters of the other columns keep. */
export function facetOf(table: ShownTable & TableShape, col: number, { filters }: RowOrder): ColumnFacet {
  const others = new Map([...filters].filter(([each]) => each !== col));
  const { count, keysOf } = readColumns(table, [...others.keys(), col]);
  const keys = keysOf.get(col)!;
  return buildFacet(
    Array.from(keptBy(count, keysOf, others), (at) => keys[at]!),
    decimalMarkOf(keys, table.delim),
  );
}

type Keys = ReadonlyMap<number, readonly string[]>;

function keptBy(count: number, keysOf: Keys, filters: RowOrder['filters']): Uint32Array {
  return positionsKept(
    count,
    [...filters].map(([col, keep]) => ({ keys: keysOf.get(col)!, keep })),
  );
}

/** The texts of some columns, line by line, and how many lines of data there are. */
function readColumns(
  { path, size, encoding, delim, headerDepth, changed = [] }: ShownTable & TableShape,
  columns: number[],
) {
  const unsaved = new Map(changed.map(({ row, line }) => [row, line]));
  const keysOf = new Map<number, string[]>(columns.map((col) => [col, []]));
  let count = 0;
  const fd = openToRead(path);
  try {
    const visit = (text: string, line: number) => {
      if (line < headerDepth) return;
      const row = unsaved.get(line) ?? withoutReturns(text);
      for (const [col, keys] of keysOf) keys.push(splitColumn(row, delim, col));
      count++;
    };
    walkLines({ fd, size }, visit, { encoding });
  } finally {
    closeSync(fd);
  }
  return { count, keysOf };
}
