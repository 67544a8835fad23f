/**
 * Sorts rows by the texts of one column, as numbers where most of them are. Rows with equal texts keep their order, and
 * empty cells stand at the end in either direction.
 */

export type SortDirection = 'none' | 'asc' | 'desc';

/** The share of numbers from which a column is one of numbers. */
const NUMERIC_COLUMN_RATIO = 0.8;

const NUMERAL = /^[+-]?(\d+\.?\d*|\.\d+)(e[+-]?\d+)?$/i;

export const isNumeral = (text: string) => NUMERAL.test(text);

export function nextSortState(dir: SortDirection): SortDirection {
  return dir === 'asc' ? 'desc' : dir === 'desc' ? 'none' : 'asc';
}

export function looksNumeric(keys: readonly string[], isNumber = isNumeral): boolean {
  let filled = 0;
  let numeric = 0;
  for (const key of keys) {
    const text = key.trim();
    if (text === '') continue;
    filled++;
    if (isNumber(text)) numeric++;
  }
  return filled > 0 && numeric / filled >= NUMERIC_COLUMN_RATIO;
}

/** A number as people write it: 「¥1,204.50」, 「+5.9%」. */
const AMOUNT = /^[+−-]?[¥￥$€£]?\s?(?:\d{1,3}(?:,\d{3})+|\d+)(?:\.\d+)?\s?[%％‰]?$/;

/** Whether a column's values stand under each other by their last digits. */
export const areAmounts = (values: readonly string[]): boolean =>
  looksNumeric(values, (text) => isNumeral(text) || AMOUNT.test(text));

/** Digits count by their value, letters whatever their case and accents. */
export const compareTexts = new Intl.Collator('zh-CN', { numeric: true, sensitivity: 'base' }).compare;

/** `keys` are aligned with `rows`. */
export function sortRows(rows: Uint32Array, keys: readonly string[], dir: SortDirection): Uint32Array {
  if (dir === 'none') return rows;
  const ranks = looksNumeric(keys) ? numbersOf(keys) : ranksOf(keys);
  const sign = dir === 'asc' ? 1 : -1;
  const order = Uint32Array.from(rows.keys()).sort((a, b) => {
    const [first, second] = [ranks[a]!, ranks[b]!];
    if (first === second) return a - b;
    // No number has no rank.
    if (Number.isNaN(first)) return Number.isNaN(second) ? a - b : 1;
    return Number.isNaN(second) ? -1 : sign * (first - second);
  });
  return order.map((at) => rows[at]!);
}

function numbersOf(keys: readonly string[]): Float64Array {
  return Float64Array.from(keys, (key) => {
    const number = key.trim() === '' ? Number.NaN : Number(key);
    return Number.isFinite(number) ? number : Number.NaN;
  });
}

/** Each different text is compared once with others, and its place among them counts from then on. */
function ranksOf(keys: readonly string[]): Float64Array {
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
