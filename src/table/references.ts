/**
 * Which column of a folder's tables refers to which table. The values decide: the table whose keys hold the most of them is
 * meant. Names only say which columns are looked at.
 */

import { isDigits } from './numbers.ts';

const MIN_DOMAIN_SIZE_FOR_REF = 8;
/** Shares of a column's values that are keys of the other table. */
const REF_COVERAGE_STRONG = 0.9;
const REF_COVERAGE_SUSPECT = 0.5;
/** A table with so many times more keys than values, which fill so much of the numbers between them, holds anything. */
const REF_CATCH_ALL_RATIO = 10;
const REF_LOCAL_DENSITY = 0.6;

/** "insufficient": too few values to tell, or a table that holds any number. */
export type RefVerdict = 'confirmed' | 'suspect' | 'insufficient' | 'none';

export interface KeyedTable {
  readonly table: string;
  readonly keys: ReadonlySet<string>;
}

export interface GraphTable extends KeyedTable {
  readonly keyColumn?: string;
  readonly columns: readonly { readonly name: string; readonly values: readonly string[] }[];
}

export interface RefResolution {
  readonly verdict: RefVerdict;
  readonly target?: string;
  /** The share of the values that are keys of the target. */
  readonly coverage: number;
  readonly hit: number;
  readonly total: number;
  /** Values that are none, 20 at most. */
  readonly dangling: readonly string[];
  readonly runnerUp?: { readonly table: string; readonly coverage: number };
  /** The target holds a dense run of numbers, and so any small number by chance. */
  readonly catchAll: boolean;
}

export interface ReferenceEdge extends Omit<RefResolution, 'target'> {
  readonly fromTable: string;
  readonly fromColumn: string;
  readonly toTable: string;
}

export interface ReferenceGraph {
  readonly edges: readonly ReferenceEdge[];
  readonly suspects: readonly ReferenceEdge[];
}

const MOST_DANGLING = 20;

/** Words that merely end so. */
const NO_ID = new RegExp(
  `(?:^|[^a-z])(?:${[
    ...['acid', 'aid', 'android', 'arid', 'asteroid', 'avoid', 'bid', 'centroid', 'covid', 'fluid', 'grid'],
    ...['hybrid', 'humid', 'invalid', 'kid', 'lid', 'lipid', 'liquid', 'maid', 'mid', 'orchid', 'paid'],
    ...['plaid', 'prepaid', 'pyramid', 'raid', 'rapid', 'rid', 'said', 'solid', 'steroid', 'thyroid'],
    ...['unpaid', 'valid', 'vivid', 'void'],
  ].join('|')})s?$`,
  'i',
);
/** Where one word ends and the next begins: "isPaid", "GridID". */
const WORD_ENDS = /(?<=[a-z\d])(?=[A-Z])/g;

export const looksLikeForeignKey = (name: string) =>
  /ids?$/i.test(name.trim()) && !NO_ID.test(name.trim().replace(WORD_ENDS, ' '));

/** Whether "itemIds" speaks of "Items": values alone also lead to a table that merely has as many rows. */
export function sharesWord(column: string, table: string): boolean {
  const others = wordsOf(table);
  return wordsOf(column).some((word) =>
    others.some((other) => other.startsWith(word) || word.startsWith(other)),
  );
}

/** The words of a name, without plural endings, which change more than the last letter: "category", "categories". */
function wordsOf(name: string): readonly string[] {
  const words = name.replace(WORD_ENDS, ' ').toLowerCase().replace(/ids?$/, '');
  // Chinese words stand together.
  const found = words.match(/[a-z]{2,}|[^\x00-\x7f]+/g) ?? [];
  return found.map((word) => word.replace(/(?:ies|[esy])$/, ''));
}

/** −1 when no column names the rows. */
export function detectKeyColumn(
  { names }: { readonly names: readonly string[] },
  dataRows: readonly (readonly string[])[] = [],
  declared: string | null = null,
): number {
  const trimmed = names.map((name) => name.trim());
  const settled = declared === null ? -1 : trimmed.indexOf(declared.trim());
  if (settled >= 0) return settled;
  const id = trimmed.findIndex((name) => name.toLowerCase() === 'id');
  if (id >= 0 || dataRows.length < 2) return id;
  const reached = columnsReached(dataRows);
  return trimmed
    .slice(0, reached)
    .findIndex((name, col) => looksLikeForeignKey(name) && columnIsUnique(dataRows, col));
}

/** The share of the rows that a column which names them must tell apart. */
const UNIQUE_SHARE = 0.8;

/** How many columns enough rows have for one to name them: a line may name thousands that none has. */
function columnsReached(rows: readonly (readonly string[])[]): number {
  const lengths = Uint32Array.from(rows, ({ length }) => length).sort();
  return lengths[rows.length - Math.ceil(UNIQUE_SHARE * rows.length)]!;
}

/** Whether the column tells most rows apart. */
export function columnIsUnique(rows: readonly (readonly string[])[], col: number): boolean {
  const seen = new Set<string>();
  for (const row of rows) {
    const value = (row[col] ?? '').trim();
    if (value === '') continue;
    if (seen.has(value)) return false;
    seen.add(value);
  }
  return rows.length > 0 && seen.size >= Math.max(2, UNIQUE_SHARE * rows.length);
}

/** The ids in a column's cells. 0 means "none" in such tables. */
export function extractRefValues(values: readonly string[]): Set<string> {
  const parts = values.flatMap((value) => value.split(/[;|,#:&]/)).map((part) => part.trim());
  return new Set(parts.filter((part) => isDigits(part) && part !== '0'));
}

export function extractKeySet(values: readonly string[]): Set<string> {
  return new Set(values.map((value) => value.trim()).filter((value) => isDigits(value)));
}

export function isCatchAll(keys: ReadonlySet<string>, refValues: ReadonlySet<string>): boolean {
  if (keys.size === 0 || refValues.size === 0 || keys.size / refValues.size < REF_CATCH_ALL_RATIO)
    return false;
  let lowest = Number.POSITIVE_INFINITY;
  let highest = 0;
  for (const value of refValues) {
    lowest = Math.min(lowest, Number(value));
    highest = Math.max(highest, Number(value));
  }
  let between = 0;
  for (const key of keys) if (Number(key) >= lowest && Number(key) <= highest) between++;
  return between / (highest - lowest + 1) >= REF_LOCAL_DENSITY;
}

export function resolveTarget(
  refValues: ReadonlySet<string>,
  tables: readonly KeyedTable[],
  { selfTable }: { readonly selfTable?: string } = {},
): RefResolution {
  const total = refValues.size;
  const none: RefResolution = {
    verdict: 'none',
    coverage: 0,
    hit: 0,
    total,
    dangling: [],
    catchAll: false,
  };
  const values = [...refValues];
  const [best, second] = tables
    .filter(({ table }) => table !== selfTable)
    .map(({ table, keys }) => {
      const hit = values.filter((value) => keys.has(value)).length;
      return { table, keys, hit, coverage: hit / total, catchAll: hit > 0 && isCatchAll(keys, refValues) };
    })
    .filter(({ hit }) => hit > 0)
    // A small table that holds everything is the likelier one.
    .sort(
      (a, b) =>
        Number(a.catchAll) - Number(b.catchAll) || b.coverage - a.coverage || a.keys.size - b.keys.size,
    );
  if (!best) return none;
  const verdict = verdictOf(total, best.coverage, best.catchAll);
  const runnerUp = second && { table: second.table, coverage: round4(second.coverage) };
  if (verdict === 'none') return runnerUp ? { ...none, runnerUp } : none;
  return {
    verdict,
    target: best.table,
    coverage: round4(best.coverage),
    hit: best.hit,
    total,
    dangling: values.filter((value) => !best.keys.has(value)).slice(0, MOST_DANGLING),
    ...(runnerUp && { runnerUp }),
    catchAll: best.catchAll,
  };
}

function verdictOf(total: number, coverage: number, catchAll: boolean): RefVerdict {
  if (total < MIN_DOMAIN_SIZE_FOR_REF || catchAll) return 'insufficient';
  if (coverage >= REF_COVERAGE_STRONG) return 'confirmed';
  return coverage >= REF_COVERAGE_SUSPECT ? 'suspect' : 'none';
}

const round4 = (share: number) => Math.round(share * 1e4) / 1e4;

export function buildGraph(tables: readonly GraphTable[]): ReferenceGraph {
  const found = tables.flatMap(({ table, keyColumn, columns }) =>
    columns.flatMap(({ name, values }): ReferenceEdge[] => {
      if (name === '' || name === keyColumn || !looksLikeForeignKey(name)) return [];
      const { target, ...resolution } = resolveTarget(extractRefValues(values), tables, { selfTable: table });
      return target === undefined
        ? []
        : [{ fromTable: table, fromColumn: name, toTable: target, ...resolution }];
    }),
  );
  return {
    edges: found.filter(({ verdict }) => verdict === 'confirmed'),
    suspects: found.filter(({ verdict }) => verdict === 'suspect'),
  };
}
