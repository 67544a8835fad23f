/**
 * What the folder's people have settled about the columns of a table. The profile knows a column by its name, and what it
 * keeps under the name that the column had before its header was read as it is now still counts.
 */

import { type CsvProfile, type ResolvedColumn, resolveColumn } from './profile.ts';
import type { TableSchema } from './schema.ts';

/** A column without a name is known by its place. */
export const columnName = (name: string, col: number) => name || `#${col}`;

export interface SettledColumn extends ResolvedColumn {
  /** Under which the profile keeps what is settled from now on. */
  readonly key: string;
}

/** `names`: those of all columns that are asked about. */
export function settledColumns(
  profile: CsvProfile,
  rel: string,
  schema: TableSchema,
  names: readonly string[],
): readonly SettledColumn[] {
  const { rows } = schema;
  const [first, end] = linesOfNames(schema);
  const keys = end - first > 1 ? keysBeside(rows.slice(first, end), names) : names.map(columnName);
  const inUse = new Set(keys);
  return keys.map((key, col) => {
    const own = settingsUnder(profile, rel, key);
    if (isThere(own)) return { ...own, key };
    for (let line = 0; line < end; line++) {
      const before = columnName(rows[line]?.[col]?.trim() ?? '', col);
      if (inUse.has(before)) continue;
      const older = settingsUnder(profile, rel, before);
      if (isThere(older)) return { ...older, key };
    }
    return { ...own, key };
  });
}

/** The lines that the names take. Any line down to their last one may have been taken for them once. */
function linesOfNames({
  header,
  headerDepth,
  nameRowIndex,
}: TableSchema): readonly [first: number, end: number] {
  const next = header.find(({ line }) => line > nameRowIndex);
  return [nameRowIndex, next?.line ?? Math.max(1, headerDepth)];
}

/**
 * Names of several lines were once read line by line, which put those behind them over other columns. What is settled under
 * such a name belongs to the column it stood over, so the one that bears it now is known by its place.
 */
function keysBeside(lines: readonly (readonly string[])[], names: readonly string[]): string[] {
  /** −1 for several columns. */
  const stoodOver = new Map<string, number>();
  for (const cells of lines) {
    for (const [col, cell] of cells.entries()) {
      const name = cell.trim();
      stoodOver.set(name, (stoodOver.get(name) ?? col) === col ? col : -1);
    }
  }
  return names.map((name, col) => {
    const isAmbiguous = (stoodOver.get(name) ?? col) !== col;
    return columnName(isAmbiguous ? '' : name, col);
  });
}

function settingsUnder(profile: CsvProfile, rel: string, column: string): ResolvedColumn {
  const own = resolveColumn(profile, rel, column);
  return isThere(own) ? own : resolveColumn(profile, rel.slice(rel.lastIndexOf('/') + 1), column);
}

const isThere = ({ source, negated }: ResolvedColumn) => source !== null || negated;
