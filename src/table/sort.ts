/**
 * Sorts rows by the texts of one column, as numbers where it is one of numbers. Rows with equal texts keep their order. In
 * either direction what is no number stands behind the numbers, and what is missing behind everything.
 */

import {
  compareAmounts,
  type DecimalMark,
  decimalMarkOf,
  isMissing,
  numbersOf,
  readAmount,
} from './numbers.ts';

export type SortDirection = 'none' | 'asc' | 'desc';

export function nextSortState(dir: SortDirection): SortDirection {
  return dir === 'asc' ? 'desc' : dir === 'desc' ? 'none' : 'asc';
}

/** Digits count by their value, letters whatever their case and accents. */
export const compareTexts = new Intl.Collator('zh-CN', { numeric: true, sensitivity: 'base' }).compare;

/** Greater than all other ranks, in either direction. No table holds a number as great. */
const OTHERS = Number.MAX_VALUE;
const MISSING = Number.POSITIVE_INFINITY;

/** `keys` are aligned with `rows`; `mark` is the one of the whole column, of which they may be a part. */
export function sortRows(
  rows: Uint32Array,
  keys: readonly string[],
  dir: SortDirection,
  mark = decimalMarkOf(keys),
): Uint32Array {
  if (dir === 'none') return rows;
  const sign = dir === 'asc' ? 1 : -1;
  const ranks = (ranksOfNumbers(keys, mark) ?? ranksOfTexts(keys)).map((rank, at) =>
    Number.isNaN(rank) ? (isMissing(keys[at]!) ? MISSING : OTHERS) : sign * rank,
  );
  // Without their rows, ranks are sorted in a tenth of the time.
  const inOrder = ranks.slice().sort();
  const taken = new Uint32Array(rows.length);
  const sorted = new Uint32Array(rows.length);
  for (const [at, rank] of ranks.entries()) {
    const first = firstPlaceOf(rank, inOrder);
    sorted[first + taken[first]!++] = rows[at]!;
  }
  return sorted;
}

function firstPlaceOf(rank: number, inOrder: Float64Array): number {
  let [from, to] = [0, inOrder.length];
  while (from < to) {
    const middle = (from + to) >> 1;
    if (inOrder[middle]! < rank) from = middle + 1;
    else to = middle;
  }
  return from;
}

/** NaN for what is no number; null for a column that isn't one of numbers. */
function ranksOfNumbers(keys: readonly string[], mark: DecimalMark): Float64Array | null {
  const numbers = numbersOf(keys, mark);
  if (!numbers?.some((number) => Math.abs(number) > Number.MAX_SAFE_INTEGER)) return numbers;
  // Doubles have too few digits for such ids.
  const amounts = keys.map((key) => readAmount(key, mark));
  const order = [...keys.keys()]
    .filter((at) => amounts[at])
    .sort((a, b) => compareAmounts(amounts[a]!, amounts[b]!));
  let rank = 0;
  for (const [place, at] of order.entries()) {
    if (place > 0 && compareAmounts(amounts[order[place - 1]!]!, amounts[at]!) !== 0) rank++;
    numbers[at] = rank;
  }
  return numbers;
}

/** Each different text is compared once with others, and its place among them counts from then on. */
function ranksOfTexts(keys: readonly string[]): Float64Array {
  const texts = keys.map((key) => key.trim());
  const ranks = new Map<string, number>([['', Number.NaN]]);
  const sorted = [...new Set(texts)].filter((text) => text !== '').sort(compareTexts);
  let rank = 0;
  for (const [at, text] of sorted.entries()) {
    if (at > 0 && compareTexts(sorted[at - 1]!, text) !== 0) rank++;
    ranks.set(text, rank);
  }
  return Float64Array.from(texts, (text) => ranks.get(text)!);
}
